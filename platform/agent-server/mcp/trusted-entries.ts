import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '@velmor/shared/is-record';
import { isMcpInput } from '@velmor/shared/mcp-variables';
import type { McpEntry } from '../configuration/configuration-contract.ts';
import { referencedVariables, resolveReferences } from '../configuration/variable-references.ts';
import { replaceFile } from '../files/replace-file.ts';

/**
 * Which entries may be connected without being asked for. One in a workspace's file may have come with a cloned folder,
 * so it needs the user's word once, and again after any change. Each word is an empty file named by a digest.
 */
export class TrustedEntries {
  constructor(private readonly folder: string) {}

  has(workspace: string, entry: McpEntry): boolean {
    return entry.source === 'config.global' || existsSync(this.pathOf(workspace, entry));
  }

  add(workspace: string, entry: McpEntry): void {
    if (!this.has(workspace, entry)) replaceFile(this.pathOf(workspace, entry), '');
  }

  private pathOf(workspace: string, { name, config }: McpEntry): string {
    const text = JSON.stringify([workspace, name, config], withSortedKeys);
    return join(this.folder, createHash('sha256').update(text).digest('hex'));
  }
}

/** Whether the user saw this entry. Credentials that were typed since then have given their references other names. */
export function isAsShown({ config }: McpEntry, shown: Record<string, unknown>): boolean {
  const shownText = JSON.stringify(shown, withSortedKeys);
  const names = referencedVariables(shownText);
  const text = resolveReferences(JSON.stringify(config, withSortedKeys), (name) => {
    const shownName = names.shift();
    return `{env:${isMcpInput(name) ? shownName : name}}`;
  });
  return text === shownText;
}

/** The host writes the file anew now and then; another order of keys is no other entry. */
function withSortedKeys(_: string, value: unknown): unknown {
  return isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value;
}
