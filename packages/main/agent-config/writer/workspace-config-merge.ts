import { fieldsOf } from '@velmor/shared/is-record';
import type { AgentConfigFile } from '../files/config-file.ts';
import { IMAGE_AGENT } from './config-models.ts';

/** The keys of a workspace's configuration that the app decides. All others, and further agents, are the user's. */
const MANAGED_CONFIG_KEYS = ['$schema', 'model', 'agent', 'default_agent', 'instructions', 'permission'];

export const APP_INSTRUCTIONS_NAME = 'velmor-app-instructions.md';
export const PRESET_INSTRUCTIONS_NAME = 'preset-instructions.md';
const OUR_INSTRUCTIONS = [APP_INSTRUCTIONS_NAME, PRESET_INSTRUCTIONS_NAME];

export interface MergeRules {
  /** False rebuilds the file: only its list of instructions survives. */
  keepExisting: boolean;
  /** Our instruction files that the workspace holds now. They come first. */
  managedInstructions: string[];
  allowedKeys: readonly string[];
}

/** Lays the managed keys of the desired configuration over those of a workspace's file. */
export function mergeWorkspaceConfig(
  existing: AgentConfigFile,
  desired: AgentConfigFile,
  { keepExisting, managedInstructions, allowedKeys }: MergeRules,
): { merged: AgentConfigFile; pruned: string[] } {
  const merged = keepExisting ? { ...existing } : {};
  for (const key of MANAGED_CONFIG_KEYS) {
    if (desired[key] !== undefined) merged[key] = desired[key];
  }

  if (keepExisting) {
    // Earlier versions wrote this one into workspaces too.
    const { [IMAGE_AGENT]: _, ...agents } = fieldsOf(existing.agent);
    merged.agent = { ...agents, ...fieldsOf(desired.agent) };
  }

  const listed = [merged.instructions, existing.instructions].flatMap(normalizeInstructionList);
  const others = listed.filter((name) => !OUR_INSTRUCTIONS.includes(name));
  merged.instructions = normalizeInstructionList([...managedInstructions, ...others]);

  // The allowed keys come from the network. Were `permission` missing among them, the agent would no longer ask.
  const pruned = Object.keys(merged).filter((key) => !allowedKeys.includes(key) && !MANAGED_CONFIG_KEYS.includes(key));
  for (const key of pruned) delete merged[key];
  return { merged, pruned };
}

export function normalizeInstructionList(value: unknown): string[] {
  const names = [value].flat().flatMap((name) => (typeof name === 'string' && name.trim() ? [name.trim()] : []));
  return [...new Set(names)];
}
