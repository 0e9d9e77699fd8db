import { constants, copyFileSync, readFileSync, statSync } from 'node:fs';
import { isRecord } from '@velmor/shared/is-record';
import { stripJsonComments } from '@velmor/shared/strip-json-comments';
import type { Logger } from '../../core/base/host-logger.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import { isMissing } from '../../core/storage/json-document.ts';

export const CONFIG_NAME = 'zarn.jsonc';

/** The agent's configuration. Users edit these files too, so no value has a form that one could rely on. */
export type AgentConfigFile = Record<string, unknown>;

export type McpServerEntry =
  | { type: 'local'; command: string[]; environment: Record<string, string>; timeout?: number; codemode?: boolean }
  | { type: 'remote'; url: string; headers?: Record<string, string> };

/** Gives null for a missing file, and "broken" for one that holds no JSON object. */
export function readConfigFile(path: string): AgentConfigFile | 'broken' | null {
  const bytes = readIfPresent(path);
  if (!bytes) return null;
  try {
    const config: unknown = JSON.parse(stripJsonComments(bytes.toString()));
    return isRecord(config) ? config : 'broken';
  } catch {
    // The parser's message quotes the file, which may contain secrets.
    return 'broken';
  }
}

/** Like `readConfigFile`, for callers that rewrite the file: throws for a broken file. */
export function readEditableConfig(path: string): AgentConfigFile | null {
  const config = readConfigFile(path);
  if (config === 'broken') throw new Error(`${path} holds no JSON object`);
  return config;
}

/** A copy, so that a write which then fails leaves the file where it was. */
export function setBrokenFileAside(path: string, log: Logger): void {
  const copy = `${path}.broken-${Date.now()}`;
  copyFileSync(path, copy, constants.COPYFILE_EXCL);
  log.warn(`[ConfigInjector] Set unreadable config aside: ${copy}`);
}

/**
 * Tells whether it wrote. The agent reads these files at any moment and judges them by their times: so they are replaced
 * whole, and only when they change. A file keeps its rights; one with MCP entries may be for its owner alone.
 */
export function writeIfChanged(path: string, content: string | Buffer): boolean {
  const current = readIfPresent(path);
  if (current?.equals(Buffer.from(content))) return false;
  replaceFile(path, content, current ? statSync(path).mode & 0o777 : undefined);
  return true;
}

export function jsonWithLineBreak(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

export function readIfPresent(path: string): Buffer | null {
  try {
    return readFileSync(path);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}
