import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { ConfigRecoveredAction } from '@velmor/shared/actions/halden';
import type { Logger } from '../../core/base/host-logger.ts';
import { AGENT_FOLDER } from '../files/agent-folder.ts';
import { CONFIG_NAME } from '../files/config-file.ts';
import { type CheckTarget, runZarnDebugConfig } from './config-check.ts';
import { parseZarnConfigError, type ZarnConfigError } from './config-error-parser.ts';
import type { ConfigRepair } from './config-repair.ts';
import { type RecoveryMessages, UNANSWERED, withoutValues } from './recovery-messages.ts';

const MAX_ATTEMPTS = 2;

/** `rawStderr` is there when the check failed in a way that names no broken file. */
export type ConfigDiagnosis =
  { isConfigIssue: false; rawStderr?: string } | { isConfigIssue: true; error: ZarnConfigError };

type RecoveryOutcome = { applied: false } | { applied: true; action: ConfigRecoveredAction };

export interface FixOptions {
  /** Withdraws a question when the start that it is about is no longer wanted. */
  signal?: AbortSignal;
  /** Whether a question that the user has refused may be repeated. True unless given. */
  mayRepeat?(): boolean;
}

export interface ConfigRecoveryNeeds {
  /** The folder of the global configuration. */
  configDir: string;
  repair: ConfigRepair;
  messages: RecoveryMessages;
  /** Each function moves the file away, writes a new one, and returns whether that worked. */
  configuration: { resetGlobalConfig(): boolean; resetWorkspaceConfig(workspace: string): boolean };
  log: Logger;
}

/**
 * Finds out which parts of its configuration the agent rejects, and repairs them automatically or as the user chooses.
 */
export class ConfigRecovery {
  private readonly globalFile: string;
  private turns: Promise<unknown> = Promise.resolve();
  private workspaceInRepair: string | null = null;
  /** Increases with every repair, so that the next in line sees whether the one before has mended its file. */
  private repairs = 0;
  /** The version of each file whose repair the user has refused. */
  private readonly refused = new Map<string, string>();

  constructor(private readonly needs: ConfigRecoveryNeeds) {
    this.globalFile = join(needs.configDir, CONFIG_NAME);
  }

  async diagnoseConfig(target: CheckTarget): Promise<ConfigDiagnosis> {
    const { configDir, repair, log } = this.needs;
    const agentFolder = join(target.workspace, AGENT_FOLDER);
    repair.cleanupBrokenFiles(configDir);
    repair.cleanupBrokenFiles(agentFolder);

    const output = await runZarnDebugConfig(target);
    if (output === null) return { isConfigIssue: false };
    const error = parseZarnConfigError(output, this.globalFile, join(agentFolder, CONFIG_NAME));
    if (!error) {
      log.warn(`[HaldenService] diagnoseConfig: unparseable error:\n${output}`);
      return { isConfigIssue: false, rawStderr: output };
    }
    log.warn(
      `[HaldenService] diagnoseConfig: ${this.isGlobal(error) ? 'global' : 'workspace'} config issue,`,
      `syntax=${error.isSyntaxError}, fields=${error.fieldPaths.map((path) => path.join('.')).join(', ') || 'none'}`,
    );
    return { isConfigIssue: true, error };
  }

  /**
   * Tells whether the configuration was repaired and can be used now. One that was healthy all along is not what the
   * caller failed on. Repairs run one after another: the pages show one question at a time, and a file that one repair
   * has mended must not look unrepairable to the next.
   */
  autoFixAndContinue(target: CheckTarget, options: FixOptions = {}): Promise<boolean> {
    const { repairs } = this;
    const result = this.turns.then(async () => {
      this.workspaceInRepair = target.workspace;
      const outcome = await this.autoFix(target, options).finally(() => (this.workspaceInRepair = null));
      if (outcome === 'repaired') this.repairs += 1;
      return outcome === 'repaired' || (outcome === 'healthy' && this.repairs !== repairs);
    });
    // The failure is the caller's; the next in line only waits for the end.
    this.turns = result.catch(() => {});
    return result;
  }

  /** Also while the user is asked how to repair the file, which must stay as it is until the answer. */
  isRepairing(workspace: string): boolean {
    return this.workspaceInRepair === workspace;
  }

  private async autoFix(target: CheckTarget, options: FixOptions): Promise<'healthy' | 'repaired' | 'unusable'> {
    const { repair, messages, log } = this.needs;
    const diagnosis = await this.diagnoseConfig(target);
    if (!diagnosis.isConfigIssue) return diagnosis.rawStderr === undefined ? 'healthy' : 'unusable';
    const { error } = diagnosis;

    const actions = repair.autoFixWithPending(error);
    if (actions.length > 0) {
      const paths = actions.map(({ path }) => path).join(', ');
      log.info(`[HaldenService] autoFix attempt 1: applied ${actions.length} actions (${paths})`);
      messages.notifyConfigAutoFixed(target.workspace, error, actions);
      return 'repaired';
    }
    const wasRefused = this.refused.get(error.filePath) === versionOf(error.filePath);
    if (wasRefused && options.mayRepeat?.() === false) return 'unusable';
    const reason = error.isSyntaxError ? 'syntax error' : 'surgical produced no actions';
    log.warn(`[HaldenService] autoFix: ${reason}, falling back to modal`);
    log.warn('[HaldenService] autoFix exhausted, falling back to interactive modal');
    return (await this.interactiveRecoverLoop(target, diagnosis, options.signal)) ? 'repaired' : 'unusable';
  }

  /** Tells whether the configuration can be used, also after the choice of the last attempt. */
  private async interactiveRecoverLoop(target: CheckTarget, first: ConfigDiagnosis, signal?: AbortSignal) {
    const { messages, log } = this.needs;
    const { workspace: workspacePath } = target;
    let diagnosis = first;
    for (let attempt = 1; attempt <= MAX_ATTEMPTS && diagnosis.isConfigIssue; attempt++) {
      const { error } = diagnosis;

      const occasion = { workspacePath, attempt, maxAttempts: MAX_ATTEMPTS, isGlobal: this.isGlobal(error) };
      const choice = await messages.askUserForRecovery(error, occasion, signal);
      log.info(`[HaldenService] interactiveRecoverLoop attempt ${attempt}: user chose "${choice}"`);
      if (choice === UNANSWERED) return false;
      if (choice === 'cancel') {
        this.refused.set(error.filePath, versionOf(error.filePath));
        return false;
      }
      const outcome = this.applyRecovery(choice, error, workspacePath);
      if (outcome.applied) {
        this.repairs += 1;
        messages.notifyConfigRecovery(workspacePath, outcome.action);
      } else log.warn(`[HaldenService] applyRecovery could not apply "${choice}", continuing loop`);
      diagnosis = await this.diagnoseConfig(target);
    }
    if (!diagnosis.isConfigIssue) return diagnosis.rawStderr === undefined;
    log.warn(`[HaldenService] interactiveRecoverLoop: exhausted ${MAX_ATTEMPTS} attempts`);
    return false;
  }

  private applyRecovery(choice: string, error: ZarnConfigError, workspace: string): RecoveryOutcome {
    const { repair, configuration } = this.needs;
    const file = error.filePath;
    if (choice === 'retry') return { applied: false };
    if (choice === 'surgical') {
      const detail = withoutValues(repair.surgicalRecoverFile(error));
      return detail.length > 0 ? { applied: true, action: { kind: 'surgical', file, detail } } : { applied: false };
    }
    const done = this.isGlobal(error)
      ? configuration.resetGlobalConfig()
      : configuration.resetWorkspaceConfig(workspace);
    return done ? { applied: true, action: { kind: 'full-reset', file, detail: 'reset-success' } } : { applied: false };
  }

  private isGlobal({ filePath }: ZarnConfigError): boolean {
    return filePath === this.globalFile;
  }
}

/** Changes whenever the file is written. */
function versionOf(file: string): string {
  const stats = statSync(file, { throwIfNoEntry: false });
  return stats ? `${stats.ino} ${stats.mtimeMs} ${stats.size}` : '';
}
