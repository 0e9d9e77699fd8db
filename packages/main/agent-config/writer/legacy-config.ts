import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { AGENT_FOLDER, agentPath, isTaken } from '../files/agent-folder.ts';
import { CONFIG_NAME, jsonWithLineBreak, keepCopy, readConfigFile, writeIfChanged } from '../files/config-file.ts';
import { FOUND_CONFIG_VERSION, readInjectVersion } from '../files/workspace-metadata.ts';

/** The scheme by which workspaces are configured. Raise it, and every workspace is written again after the next start. */
export const CONFIG_INJECT_VERSION = 21;
/** Configurations of schemes before this one are rebuilt instead of merged. */
const LEGACY_CONFIG_VERSION = 9;

/** The MCP server through which earlier versions drove the user's own browser. */
export const LEGACY_BROWSER = 'control-chrome';

/** Distinguishes our own former entry from one that the user gave the same name. */
export function isLegacyControlChrome(entry: unknown): boolean {
  const { type, command } = fieldsOf(entry);
  if (type !== 'local' || !Array.isArray(command)) return false;
  const words = command.map((word) => (typeof word === 'string' ? word.replaceAll('\\', '/').toLowerCase() : ''));
  if (words.some((word) => /chrome-mcp-wrapper\.m?js|resour?ces\/chrome-mcp/.test(word))) return true;
  const [program = '', flag, name = ''] = words;
  return /^npx(\.cmd)?$/.test(program) && flag === '-y' && /^chrome-devtools-mcp(?:@.+)?$/.test(name);
}

/**
 * Copies the first legacy configuration of a workspace. Returns whether it has to be rebuilt. One that came with the
 * folder may just as well be of today's form, and its MCP servers wait for the user's consent anyway.
 */
export function prepareLegacyRebuild(workspace: string, log: Logger): boolean {
  if (!holdsLegacyConfig(workspace)) return false;
  const file = agentPath(workspace, CONFIG_NAME);
  const backup = `${file}.legacy-backup`;
  const backupExists = isTaken(backup);
  log.info(
    `[ConfigInjector] Legacy workspace config migration required: workspace=${workspace},`,
    `storedVersion=${readInjectVersion(workspace) ?? 'none'}, targetVersion=${CONFIG_INJECT_VERSION},`,
    `backupExists=${backupExists}`,
  );
  if (!backupExists) {
    keepCopy(file, backup);
    log.info(`[ConfigInjector] Backed up legacy workspace config: ${backup}`);
  }
  return readInjectVersion(workspace) !== FOUND_CONFIG_VERSION;
}

/**
 * Cleans the workspace and the folders above it, up to but without the home folder. Returns whether any contained the
 * entry.
 */
export function removeLegacyControlChrome(workspace: string, home: string, log: Logger): boolean {
  let removed = false;
  for (
    let folder = resolve(workspace);
    folder !== resolve(home) && folder !== dirname(folder);
    folder = dirname(folder)
  ) {
    const file = join(folder, AGENT_FOLDER, CONFIG_NAME);
    try {
      if (!removeEntryFrom(folder, log)) continue;
      removed = true;
      log.info(`[ConfigInjector] Removed legacy ${LEGACY_BROWSER} from workspace config: ${file}`);
    } catch (error) {
      log.warn(`[ConfigInjector] Failed to clean legacy ${LEGACY_BROWSER} from ${file}: ${messageOf(error)}`);
    }
  }
  return removed;
}

function removeEntryFrom(folder: string, log: Logger): boolean {
  if (!holdsLegacyConfig(folder)) return false;
  const file = agentPath(folder, CONFIG_NAME);
  const config = fieldsOf(readConfigFile(file));
  const { [LEGACY_BROWSER]: entry, ...others } = fieldsOf(config.mcp);
  if (!isLegacyControlChrome(entry)) return false;
  prepareLegacyRebuild(folder, log);
  writeIfChanged(file, jsonWithLineBreak({ ...config, mcp: Object.keys(others).length > 0 ? others : undefined }));
  return true;
}

function holdsLegacyConfig(folder: string): boolean {
  if (!existsSync(agentPath(folder, CONFIG_NAME))) return false;
  try {
    return (readInjectVersion(folder) ?? 0) < LEGACY_CONFIG_VERSION;
  } catch {
    // Metadata that cannot be read cannot be stamped either: every injection would drop the user's entries again.
    return false;
  }
}
