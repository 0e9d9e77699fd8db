import { readStoredNameList, writeStoredNameList } from './stored-names.ts';

const MAX_RECENT = 3;

export type CapabilityCategory = 'skills' | 'mcp';

/** A skill or an MCP server. */
export interface CapabilityItem {
  name: string;
  displayName?: string;
  description?: string;
  /** An MCP server that is switched off or not connected. */
  unavailable?: boolean;
  /** One that came with the project's folder, and that the user has not allowed yet. */
  awaitsConsent?: boolean;
}

export function composerRecentKey(workspaceId: string | null | undefined, category: CapabilityCategory): string {
  return `composer:recent:${workspaceId ?? ''}:${category}`;
}

export function rememberCapability(key: string, name: string): void {
  writeStoredNameList(key, [...new Set([name, ...readStoredNameList(key)])].slice(0, MAX_RECENT));
}

/** The items that can be picked: those picked last come first. */
export function availableCapabilities(key: string, items: readonly CapabilityItem[]): CapabilityItem[] {
  const available = items.filter(({ unavailable }) => !unavailable);
  const recent = readStoredNameList(key).flatMap((name) => available.find((item) => item.name === name) ?? []);
  return [...new Set([...recent, ...available])];
}
