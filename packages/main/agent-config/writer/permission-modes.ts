import { homedir } from 'node:os';
import { join } from 'node:path';
import type { PermissionMode } from '@velmor/shared/actions/workspace';
import type { PermissionAction as Action } from '@velmor/shared/agent-server/permission';

/** One action for everything, or per tool an action or a map from path to action. The last rule that matches holds. */
export type Permission = Action | Record<string, Action | Record<string, Action>>;

const PERMISSION_TOOL_KEYS = [
  ...['read', 'edit', 'write', 'glob', 'grep', 'list', 'bash', 'task', 'external_directory', 'todowrite', 'question'],
  ...['webfetch', 'websearch', 'codesearch', 'lsp', 'doom_loop', 'skill', 'plan_enter', 'plan_exit'],
];

const HARMLESS_TOOLS = ['read', 'glob', 'grep', 'list', 'todowrite', 'question', 'lsp', 'task'];
const TOOLS_TO_CONFIRM = [
  ...['edit', 'write', 'bash', 'webfetch', 'websearch', 'codesearch', 'plan_enter', 'plan_exit', 'skill'],
  ...['external_directory', 'doom_loop'],
];

/** The folders for which macOS shows its own permission dialogs. */
const PROTECTED_IN_HOME = [
  'Music',
  'Pictures',
  'Movies',
  'Downloads',
  'Desktop',
  'Documents',
  'Public',
  'Applications',
  'Library',
];
const PROTECTED_IN_LIBRARY = [
  ...['Application Support/AddressBook', 'Calendars', 'Mail', 'Messages', 'Safari', 'Cookies'],
  ...['Application Support/com.apple.TCC', 'PersonalizationPortrait', 'Metadata/CoreSpotlight', 'Suggestions'],
];
const PROTECTED_AT_ROOT = ['/.DocumentRevisions-V100', '/.Spotlight-V100', '/.Trashes', '/.fseventsd'];

/** The `permission` of a workspace's configuration. A stored mode that we do not know counts as "allow". */
export function permissionForMode(mode: PermissionMode, home = homedir()): Permission {
  switch (mode) {
    case 'ask':
    case 'deny':
      return { ...each(PERMISSION_TOOL_KEYS, mode), external_directory: buildProtectedPathRules(mode, home) };
    case 'smart':
      return { '*': 'ask', ...each(HARMLESS_TOOLS, 'allow'), ...each(TOOLS_TO_CONFIRM, 'ask') };
    default:
      return 'allow';
  }
}

function buildProtectedPathRules(action: Action, home: string): Record<string, Action> {
  const inHome = PROTECTED_IN_HOME.map((name) => join(home, name));
  const inLibrary = PROTECTED_IN_LIBRARY.map((name) => join(home, 'Library', name));
  return each(['*', ...inHome, ...inLibrary, ...PROTECTED_AT_ROOT], action);
}

function each(keys: string[], action: Action): Record<string, Action> {
  return Object.fromEntries(keys.map((key) => [key, action]));
}
