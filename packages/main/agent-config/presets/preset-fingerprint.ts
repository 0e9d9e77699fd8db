import { existsSync } from 'node:fs';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { textsOf } from '../../core/base/json-texts.ts';
import { agentPath } from '../files/agent-folder.ts';
import { jsonWithLineBreak, readConfigFile, writeIfChanged } from '../files/config-file.ts';

const FINGERPRINT_NAME = 'preset-manifest.json';

/** The files that a preset has installed in a workspace. An upgrade uses it to recognise the user's changes. */
export interface PresetFingerprint {
  version: 1;
  preset: string;
  presetVersion: string;
  /** The digest of each installed file, by `rel`. */
  files: Record<string, unknown>;
  /** The MCP entries that the digest of "mcp.json" covers. */
  mcpNames?: string[];
}

/** Null when the file is missing, unreadable, incomplete or about another preset. */
export function readFingerprint(workspace: string, wanted: string): PresetFingerprint | null {
  const { version, preset, presetVersion, files, mcpNames } = storedFields(workspace);
  if (version !== 1 || preset !== wanted || !presetVersion || !isRecord(files)) return null;
  return { version, preset, presetVersion: String(presetVersion), files, mcpNames: textsOf(mcpNames) };
}

/** False until a preset is installed. A damaged fingerprint counts. */
export function hasFingerprint(workspace: string): boolean {
  return existsSync(agentPath(workspace, FINGERPRINT_NAME));
}

export function writeFingerprint(workspace: string, fingerprint: PresetFingerprint): void {
  const mcpNames = fingerprint.mcpNames?.length ? fingerprint.mcpNames : undefined;
  writeIfChanged(agentPath(workspace, FINGERPRINT_NAME), jsonWithLineBreak({ ...fingerprint, mcpNames }));
}

function storedFields(workspace: string): Record<string, unknown> {
  try {
    return fieldsOf(readConfigFile(agentPath(workspace, FINGERPRINT_NAME)));
  } catch {
    // The injection that follows meets the same failure, and logs it.
    return {};
  }
}
