import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { agentPath, isTaken } from './agent-folder.ts';
import { CONFIG_NAME, jsonWithLineBreak, readIfPresent, writeIfChanged } from './config-file.ts';

/** What a workspace's folder knows about itself. Everything below throws when the file is a link or cannot be read. */
export const METADATA_NAME = 'velmorwork.json';

/**
 * The version of a configuration that was there before its metadata. It came with the folder, like that of a clone, or
 * `git clean` has removed the metadata.
 */
export const FOUND_CONFIG_VERSION = 0;

/** Gives the file's path when it was missing and is there now. */
export function createMetadata({
  path,
  name,
  preset,
}: Pick<WorkspaceRecord, 'path' | 'name' | 'preset'>): string | null {
  const file = agentPath(path, METADATA_NAME);
  if (existsSync(file)) return null;
  const workspace = { name, createdAt: Date.now(), preset };
  // Also a link, which nothing follows.
  const injectVersion = isTaken(join(dirname(file), CONFIG_NAME)) ? FOUND_CONFIG_VERSION : undefined;
  const metadata = { version: 1, workspace, authorizedRoots: [path], reload: null, injectVersion };
  writeIfChanged(file, jsonWithLineBreak(metadata));
  return file;
}

/** The scheme by which the workspace's configuration was last written; null before the first time. */
export function readInjectVersion(workspace: string): number | null {
  const version = readMetadata(workspace)?.injectVersion;
  return typeof version === 'number' ? version : null;
}

/** The preset as it is stored in the file, unchecked. */
export function readMetadataPreset(workspace: string): unknown {
  return fieldsOf(readMetadata(workspace)?.workspace).preset;
}

export function stampInjectVersion(workspace: string, injectVersion: number): void {
  const metadata = readMetadata(workspace);
  if (metadata && metadata.injectVersion !== injectVersion) writeMetadata(workspace, { ...metadata, injectVersion });
}

/** Without the version of its last injection, the workspace's agent configuration is built anew. */
export function resetToDefaultPreset(workspace: string): void {
  const stored = readMetadata(workspace);
  if (!stored) return;
  const { injectVersion: _, ...metadata } = stored;
  writeMetadata(workspace, { ...metadata, workspace: { ...fieldsOf(metadata.workspace), preset: 'default' } });
}

function readMetadata(workspace: string): Record<string, unknown> | null {
  const bytes = readIfPresent(agentPath(workspace, METADATA_NAME));
  if (!bytes) return null;
  const metadata: unknown = JSON.parse(bytes.toString());
  if (!isRecord(metadata)) throw new Error(`${METADATA_NAME} holds no JSON object`);
  return metadata;
}

function writeMetadata(workspace: string, metadata: object): void {
  writeIfChanged(agentPath(workspace, METADATA_NAME), jsonWithLineBreak(metadata));
}
