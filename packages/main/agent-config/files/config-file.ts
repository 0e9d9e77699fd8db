import { accessSync, constants, renameSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord } from '@velmor/shared/is-record';
import { stripJsonComments } from '@velmor/shared/strip-json-comments';
import type { Logger } from '../../core/base/host-logger.ts';
import { readRegularFile, UnsuitableFile } from '../../core/local-files/regular-file.ts';
import { rewriteFile } from '../../core/storage/atomic-write.ts';
import { isMissing } from '../../core/storage/json-document.ts';

export const CONFIG_NAME = 'zarn.jsonc';

/** The agent's configuration. Users edit these files too, so no value has a form that one could rely on. */
export type AgentConfigFile = Record<string, unknown>;

export type McpServerEntry =
  | { type: 'local'; command: string[]; environment: Record<string, string>; timeout?: number; codemode?: boolean }
  | { type: 'remote'; url: string; headers?: Record<string, string> };

/** Gives null for a missing file, and "broken" for one that holds no JSON object, as for a pipe in its place. */
export function readConfigFile(path: string): AgentConfigFile | 'broken' | null {
  try {
    const bytes = readIfPresent(path);
    if (!bytes) return null;
    const config: unknown = JSON.parse(stripJsonComments(bytes.toString()));
    return isRecord(config) ? config : 'broken';
  } catch (error) {
    // The parser's message quotes the file, which may contain secrets.
    if (error instanceof SyntaxError || error instanceof UnsuitableFile) return 'broken';
    throw error;
  }
}

/** Like `readConfigFile`, for callers that rewrite the file: throws for a broken file. */
export function readEditableConfig(path: string): AgentConfigFile | null {
  const config = readConfigFile(path);
  if (config === 'broken') throw new Error(`${path} holds no JSON object`);
  return config;
}

/** Returns the path of the copy. */
export function setBrokenFileAside(path: string, log: Logger): string {
  const copy = `${path}.broken-${Date.now()}`;
  keepCopy(path, copy);
  log.warn(`[ConfigInjector] Set unreadable config aside: ${copy}`);
  return copy;
}

/**
 * Copies, so that a write which then fails leaves the file where it was. Only what cannot be copied, such as a pipe, is
 * moved.
 */
export function keepCopy(path: string, copy: string): void {
  try {
    writeFileSync(copy, readRegularFile(path), { flag: 'wx', mode: statSync(path).mode });
  } catch (error) {
    if (!(error instanceof UnsuitableFile)) throw error;
    renameSync(path, copy);
  }
}

/**
 * Tells whether it wrote. The agent reads these files at any moment and judges them by their times: so they are replaced
 * whole, and only when they change. A file keeps its rights; one with MCP entries may be for its owner alone.
 */
export function writeIfChanged(path: string, content: string | Buffer): boolean {
  const current = contentToCompare(path);
  if (current?.equals(Buffer.from(content))) return false;
  // A folder that is write-protected could not keep what the change takes out of the file.
  if (current) accessSync(dirname(path), constants.W_OK);
  rewriteFile(path, content, undefined, `${path}.tmp`);
  return true;
}

export function jsonWithLineBreak(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** Throws for what is no regular file of a sensible size. */
export function readIfPresent(path: string): Buffer | null {
  try {
    return readRegularFile(path);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}

/** A pipe or a huge file is replaced like any other content. */
function contentToCompare(path: string): Buffer | null {
  try {
    return readIfPresent(path);
  } catch (error) {
    if (error instanceof UnsuitableFile) return null;
    throw error;
  }
}
