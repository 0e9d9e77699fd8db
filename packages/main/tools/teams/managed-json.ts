import { dirname, resolve } from 'node:path';
import { readIfPresent } from '../../agent-config/files/config-file.ts';
import { isLink, writeAgentConfigAtomic } from '../mcp/agent-config-file.ts';

// The files of the team cache. None is read or written through a symbolic link.

/** Checks the path itself and every folder above it. */
export function hasLinkOnPath(path: string): boolean {
  const absolute = resolve(path);
  const parent = dirname(absolute);
  return isLink(absolute) || (parent !== absolute && hasLinkOnPath(parent));
}

/** Returns the path. */
export function refuseLinks(path: string): string {
  if (hasLinkOnPath(path)) throw new Error('Agent 受管路径不能是符号链接');
  return path;
}

/** Null for a missing file. The content is taken to be what this program wrote there. */
export function readManagedJson<Content>(file: string): Content | null {
  const bytes = readIfPresent(refuseLinks(file));
  return bytes && JSON.parse(bytes.toString());
}

export function writeManagedJson(file: string, content: object): void {
  writeAgentConfigAtomic(dirname(file), refuseLinks(file), content);
}
