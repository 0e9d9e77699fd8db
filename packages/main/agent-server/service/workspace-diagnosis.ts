import { resolve } from 'node:path';
import type { CheckTarget } from '../../agent-config/repair/config-check.ts';
import type { ConfigRecovery } from '../../agent-config/repair/config-recovery.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { ServerLauncher } from './server-launcher.ts';

type Running = Map<string, Promise<boolean>>;
type Restart = () => Promise<unknown>;

/** Checks and repairs the configuration of a workspace while the server runs. */
export class WorkspaceDiagnosis {
  /** By folder. */
  private readonly diagnoseInFlight: Running = new Map();
  /** By file. A broken global file affects all workspaces, but needs only one question and one restart. */
  private readonly repairInFlight: Running = new Map();
  /** How many calls in progress the user waits for. */
  private asked = 0;

  constructor(
    private readonly launcher: Pick<ServerLauncher, 'checkTarget'>,
    private readonly recovery: Pick<ConfigRecovery, 'diagnoseConfig' | 'autoFixAndContinue'>,
    private readonly log: Logger,
  ) {}

  /**
   * Returns whether something was repaired and `restart` was called. Never rejects.
   * @param asked The user waits for the result, so a question that was refused before is repeated.
   */
  async validateAndAutoFix(folder: string, restart: Restart, asked = false): Promise<boolean> {
    if (!folder) return false;
    const path = resolve(folder);
    if (asked) this.asked += 1;
    try {
      // A prompt and the list of sessions often meet the same fault. A second restart would end the repeated prompt.
      return await joinOrRun(this.diagnoseInFlight, path, () => this.diagnose(path, restart));
    } finally {
      if (asked) this.asked -= 1;
    }
  }

  private async diagnose(folder: string, restart: Restart): Promise<boolean> {
    try {
      const target = await this.launcher.checkTarget(folder);
      if (!target) return false;
      const diagnosis = await this.recovery.diagnoseConfig(target);
      if (!diagnosis.isConfigIssue) return false;
      return await joinOrRun(this.repairInFlight, diagnosis.error.filePath, () => this.repair(target, restart));
    } catch (error) {
      this.log.warn(`[HaldenService] validateAndAutoFixWorkspace failed for ${folder}:`, error);
      return false;
    }
  }

  private async repair(target: CheckTarget, restart: Restart): Promise<boolean> {
    this.log.warn(`[HaldenService] workspace ${target.workspace} config invalid, running autoFix`);
    const usable = await this.recovery.autoFixAndContinue(target, { mayRepeat: () => this.asked > 0 });
    if (usable) await restart();
    return usable;
  }
}

function joinOrRun(running: Running, key: string, run: () => Promise<boolean>): Promise<boolean> {
  const result = running.get(key) ?? run().finally(() => running.delete(key));
  running.set(key, result);
  return result;
}
