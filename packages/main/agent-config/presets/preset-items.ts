import { join } from 'node:path';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { AGENT_FOLDER, agentPath } from '../files/agent-folder.ts';
import {
  type AgentConfigFile,
  CONFIG_NAME,
  jsonWithLineBreak,
  readConfigFile,
  readEditableConfig,
  writeIfChanged,
} from '../files/config-file.ts';
import type { PresetFingerprint } from './preset-fingerprint.ts';
import { digestOf, fileDigest, type PresetResource, readOrNull } from './preset-resources.ts';

/** A resource as it goes into one workspace. */
export interface PresetItem {
  /** The digest of the file that `write` creates. */
  digest: string;
  /** The digest of the current file; null without one. */
  currentDigest(installed: PresetFingerprint | null): string | null;
  /** Returns whether anything has changed. Throws when the workspace cannot be written. */
  write(): boolean;
  mcpNames?: string[];
}

/** Null when the source cannot be read or holds nothing to install. */
export function presetItem(workspace: string, { rel, srcPath, kind }: PresetResource, log: Logger): PresetItem | null {
  const source = readOrNull(srcPath);
  if (!source) return null;
  if (kind === 'mcp') return mcpItem(workspace, mcpEntriesOf(source, srcPath, log));
  if (kind === 'instructions') return instructionsItem(workspace, rel, source.toString().trimEnd());
  return fileItem(workspace, rel, source);
}

function fileItem(workspace: string, rel: string, content: string | Buffer): PresetItem {
  return {
    digest: digestOf(content),
    currentDigest: () => fileDigest(join(workspace, AGENT_FOLDER, rel)),
    write: () => writeIfChanged(agentPath(workspace, ...rel.split('/')), content),
  };
}

function instructionsItem(workspace: string, rel: string, text: string): PresetItem | null {
  if (!text) return null;
  const file = fileItem(workspace, rel, `${text}\n`);
  const addToList = () =>
    editConfig(workspace, (config) => {
      const listed = Array.isArray(config.instructions) ? config.instructions : [];
      return listed.includes(rel) ? null : { ...config, instructions: [...listed, rel] };
    });
  return { ...file, write: () => [file.write(), addToList()].includes(true) };
}

/** Only the preset's own entries are compared, so that the user's other servers do not count as a change of them. */
function mcpItem(workspace: string, entries: Record<string, unknown>): PresetItem | null {
  const mcpNames = Object.keys(entries);
  const digest = entriesDigest(entries, mcpNames);
  if (!digest) return null;
  return {
    digest,
    mcpNames,
    currentDigest(installed) {
      const { mcp } = fieldsOf(readConfigFile(join(workspace, AGENT_FOLDER, CONFIG_NAME)));
      return entriesDigest(fieldsOf(mcp), [...mcpNames, ...(installed?.mcpNames ?? [])]);
    },
    write: () => editConfig(workspace, (config) => ({ ...config, mcp: { ...fieldsOf(config.mcp), ...entries } })),
  };
}

function entriesDigest(mcp: Record<string, unknown>, names: string[]): string | null {
  const present = Object.keys(mcp).filter((name) => names.includes(name));
  return present.length > 0 ? digestOf(JSON.stringify(present.sort().map((name) => [name, mcp[name]]))) : null;
}

function mcpEntriesOf(source: Buffer, path: string, log: Logger): Record<string, unknown> {
  try {
    const { mcp } = fieldsOf(JSON.parse(source.toString()));
    if (isRecord(mcp)) return mcp;
    log.warn(`[PresetInjector] mcp.json has no "mcp" field: ${path}`);
  } catch (error) {
    log.warn(`[PresetInjector] Failed to parse mcp.json: ${messageOf(error)}`);
  }
  return {};
}

/** @param change Returns null to leave the file unchanged. */
function editConfig(workspace: string, change: (config: AgentConfigFile) => AgentConfigFile | null): boolean {
  const file = agentPath(workspace, CONFIG_NAME);
  const changed = change(readEditableConfig(file) ?? {});
  return changed !== null && writeIfChanged(file, jsonWithLineBreak(changed));
}
