import { constants, copyFileSync, lstatSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { RemovedConfigEntry } from '@velmor/shared/actions/halden';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { isMissing } from '../../core/storage/json-document.ts';
import { isTaken, refuseAgentLink } from '../files/agent-folder.ts';
import { CONFIG_NAME, jsonWithLineBreak, readEditableConfig, writeIfChanged } from '../files/config-file.ts';
import type { ConfigInjector } from '../writer/config-injector.ts';
import { formatFieldErrors, type ZarnConfigError } from './config-error-parser.ts';
import type { PendingEntryFiles, PendingType } from './pending-config-entries.ts';
import { type SurgicalAction, surgicalDeletePath } from './surgical-delete.ts';

const BROKEN_PREFIX = `${CONFIG_NAME}.broken-`;
const BROKEN_LIFETIME_MS = 604_800_000;

export interface RemovedEntry extends RemovedConfigEntry {
  type: PendingType;
  value: unknown;
}

/** The file operations of a repair. They are synchronous, follow no link in a workspace, and never throw. */
export class ConfigRepair {
  constructor(
    private readonly injector: Pick<ConfigInjector, 'buildConfig'>,
    private readonly pending: Pick<PendingEntryFiles, 'savePendingByType'>,
    private readonly log: Logger,
  ) {}

  /** Removes the rejected entries after all of them were stored in the pending files. */
  autoFixWithPending(error: ZarnConfigError): SurgicalAction[] {
    const folder = dirname(error.filePath);
    return this.surgicalRecoverFile(error, (actions) =>
      removedEntries(error, actions).every(({ type, name, value, message }) =>
        this.pending.savePendingByType(folder, type, name, value, type === 'other' ? error.rawMessage : message),
      ),
    );
  }

  /** Removes the rejected entries from the error's file, which loses its comments. Empty when nothing was changed. */
  surgicalRecoverFile(error: ZarnConfigError, mayWrite = (_actions: SurgicalAction[]) => true): SurgicalAction[] {
    const { filePath, isSyntaxError, fieldPaths } = error;
    if (isSyntaxError || fieldPaths.length === 0) return [];
    try {
      const config = readEditableConfig(refuseAgentLink(filePath));
      if (!config) return [];
      const template = this.injector.buildConfig();
      const actions = fieldPaths.flatMap((path) => surgicalDeletePath(config, path, template) ?? []);
      if (actions.length === 0 || !mayWrite(actions)) return [];
      writeIfChanged(filePath, jsonWithLineBreak(config));
      const summary = actions.map(({ kind, path }) => `${kind} ${path}`).join(', ');
      this.log.info(`[ConfigInjector] Surgical fix on ${filePath}: ${summary}`);
      return actions;
    } catch (failure) {
      this.log.warn(`[ConfigInjector] Surgical fix write failed: ${messageOf(failure)}`);
      return [];
    }
  }

  /**
   * Sets the file aside and has a new one written. When no copy of it can be kept, nothing is written.
   * @param rebuild Writes the file anew and tells whether that worked.
   */
  fullResetConfigFile(file: string, isGlobal: boolean, rebuild: () => boolean): boolean {
    try {
      const copy = isTaken(refuseAgentLink(file)) ? this.preserve(file) : null;
      if (!rebuild()) {
        if (copy && !isTaken(file)) renameSync(copy, file);
        throw new Error(`${file} could not be rebuilt`);
      }
      this.log.info(`[ConfigInjector] Full reset ${isGlobal ? 'global' : 'workspace'} config: ${file}`);
      return true;
    } catch (error) {
      this.log.warn(`[ConfigInjector] Full reset failed: ${messageOf(error)}`);
      return false;
    }
  }

  /** Deletes the broken files that were set aside more than a week ago. */
  cleanupBrokenFiles(folder: string): void {
    for (const name of this.attemptCleanup(() => readdirSync(folder)) ?? []) {
      if (!name.startsWith(BROKEN_PREFIX)) continue;
      this.attemptCleanup(() => {
        const file = refuseAgentLink(join(folder, name));
        // A renamed file keeps its old modification time, so the name contains the time when it was moved.
        const since = Math.max(lstatSync(file).mtimeMs, Number(name.slice(BROKEN_PREFIX.length)) || 0);
        if (Date.now() - since <= BROKEN_LIFETIME_MS) return;
        rmSync(file);
        this.log.info(`[ConfigInjector] Cleaned up old broken file: ${name}`);
      });
    }
  }

  private preserve(file: string): string {
    const copy = `${file}.broken-${Date.now()}`;
    try {
      renameSync(file, copy);
    } catch (error) {
      this.log.warn(`[ConfigInjector] Could not preserve broken config: ${messageOf(error)}`);
      // Windows renames no file that an editor holds open. Emptied, it gives the rebuild nothing to merge.
      copyFileSync(file, copy, constants.COPYFILE_EXCL);
      writeFileSync(file, '{}\n');
    }
    this.log.info(`[ConfigInjector] Preserved broken config to ${copy}`);
    return copy;
  }

  private attemptCleanup<Result>(step: () => Result): Result | null {
    try {
      return step();
    } catch (error) {
      if (!isMissing(error)) this.log.debug(`[ConfigInjector] Clean-up of broken files skipped: ${messageOf(error)}`);
      return null;
    }
  }
}

/** What a surgical fix has removed. An MCP server or agent has its own name and messages, anything else its path. */
export function removedEntries(error: ZarnConfigError, actions: SurgicalAction[]): RemovedEntry[] {
  return actions.flatMap((action): RemovedEntry[] => {
    if (action.kind === 'reset-to-template') return [];
    const { kind, path, removedEntry: value } = action;
    const [type, name] = path.split('.');
    if (kind === 'tightened' || (type !== 'mcp' && type !== 'agent') || !name)
      return [{ type: 'other', name: path, path, message: '', value }];
    return [{ type, name, path, message: formatFieldErrors(error, type, name), value }];
  });
}
