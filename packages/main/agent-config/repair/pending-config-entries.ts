import { join } from 'node:path';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { refuseAgentLink } from '../files/agent-folder.ts';
import {
  jsonWithLineBreak,
  readConfigFile,
  readEditableConfig,
  setBrokenFileAside,
  writeIfChanged,
} from '../files/config-file.ts';

export type PendingType = 'mcp' | 'agent' | 'other';

/** By name: the removed entry's own fields (or `_value` for what is no object), with `_error` and `_removedAt`. */
export type PendingConfigEntries = Record<string, unknown>;

/** An entry may hold the keys of an MCP server. */
const OWNER_ONLY = 0o600;
const LOGGED_ERROR_LENGTH = 200;

export function pendingFilePath(folder: string, type: PendingType): string {
  return join(folder, `zarn-pending-${type}.json`);
}

/**
 * The entries that an automatic repair took out of a configuration file, kept in that file's folder until the user
 * restores or drops them. Nothing here throws.
 */
export class PendingEntryFiles {
  constructor(private readonly log: Logger) {}

  listPendingByType(folder: string, type: PendingType): PendingConfigEntries {
    try {
      return readEditableConfig(refuseAgentLink(pendingFilePath(folder, type))) ?? {};
    } catch (error) {
      this.log.warn(`[ConfigInjector] listPendingByType(${type}) failed: ${messageOf(error)}`);
      return {};
    }
  }

  /** Returns whether the entry was stored. It replaces an earlier one with the same name. */
  savePendingByType(folder: string, type: PendingType, name: string, value: unknown, reason: string): boolean {
    if (!name) return false;
    try {
      const file = refuseAgentLink(pendingFilePath(folder, type));
      const stored = readConfigFile(file);
      if (stored === 'broken') setBrokenFileAside(file, this.log);
      const fields = isRecord(value) ? value : { _value: value };
      const entry = { ...fields, _error: reason, _removedAt: new Date().toISOString() };
      replaceFile(file, jsonWithLineBreak({ ...fieldsOf(stored), [name]: entry }), OWNER_ONLY);
      const shownReason = reason.slice(0, LOGGED_ERROR_LENGTH);
      this.log.info(`[ConfigInjector] Saved pending ${type} entry: ${name} (error: ${shownReason})`);
      return true;
    } catch (error) {
      this.log.warn(`[ConfigInjector] savePendingByType(${type}) failed: ${messageOf(error)}`);
      return false;
    }
  }

  removePendingByType(folder: string, type: PendingType, name: string): void {
    try {
      const entries = this.listPendingByType(folder, type);
      if (!Object.hasOwn(entries, name)) return;
      delete entries[name];
      writeIfChanged(pendingFilePath(folder, type), jsonWithLineBreak(entries));
      this.log.info(`[ConfigInjector] Removed pending ${type} entry: ${name}`);
    } catch (error) {
      this.log.warn(`[ConfigInjector] removePendingByType(${type}) failed: ${messageOf(error)}`);
    }
  }

  listPendingMcp(folder: string): PendingConfigEntries {
    return this.listPendingByType(folder, 'mcp');
  }

  /** @public */
  savePendingMcp(folder: string, name: string, value: unknown, reason: string): boolean {
    return this.savePendingByType(folder, 'mcp', name, value, reason);
  }

  removePendingMcp(folder: string, name: string): void {
    this.removePendingByType(folder, 'mcp', name);
  }

  /** Returns whether the entry was restored to the configuration file, which must exist. */
  restorePendingMcp(folder: string, configFile: string, name: string, entry: object): boolean {
    try {
      const config = readEditableConfig(refuseAgentLink(configFile));
      if (!config) throw new Error(`${configFile} does not exist`);
      writeIfChanged(configFile, jsonWithLineBreak({ ...config, mcp: { ...fieldsOf(config.mcp), [name]: entry } }));
      this.removePendingMcp(folder, name);
      this.log.info(`[ConfigInjector] Restored pending mcp entry to config: ${name}`);
      return true;
    } catch (error) {
      this.log.warn(`[ConfigInjector] restorePendingMcp failed: ${messageOf(error)}`);
      return false;
    }
  }
}
