import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { PermissionMode } from '@velmor/shared/actions/workspace';
import type { PermissionAction as Action } from '@velmor/shared/agent-server/permission';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';

/** One action for everything, or per tool an action or a map from path to action. The last rule that matches holds. */
export type Permission = Action | Record<string, Rule>;
type Rule = Action | Record<string, Action>;

/** What a workspace's configuration says while it is in a mode. */
export interface ModeRules {
  mode: PermissionMode;
  permission: unknown;
}

const ACTIONS: readonly Action[] = ['allow', 'ask', 'deny'];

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

/**
 * The `permission` of a workspace's configuration. The rule for everything comes first, because the last one that
 * matches holds. It decides for the tools of MCP servers. A mode that we do not know counts as "smart".
 */
export function permissionForMode(mode: PermissionMode, home = homedir()): Permission {
  switch (mode) {
    case 'allow':
      return 'allow';
    case 'ask':
    case 'deny':
      return {
        '*': mode,
        ...each(PERMISSION_TOOL_KEYS, mode),
        external_directory: buildProtectedPathRules(mode, home),
      };
    default:
      return { '*': 'ask', ...each(HARMLESS_TOOLS, 'allow'), ...each(TOOLS_TO_CONFIRM, 'ask') };
  }
}

/**
 * The mode whose rules these are. Null for rules of the user's own. Files that an earlier version wrote have no rule for
 * everything, and those from another machine name another home folder.
 */
export function modeOfPermission(permission: unknown): PermissionMode | null {
  if (isDeepStrictEqual(permission, permissionForMode('smart'))) return 'smart';
  if (isAction(permission)) return permission;
  const rules = fieldsOf(permission);
  const tools = [...Object.keys(rules), ...('*' in rules ? [] : PERMISSION_TOOL_KEYS)];
  return (
    ACTIONS.find((action) => tools.every((tool) => actionsOf(rules[tool]).every((each) => each === action))) ?? null
  );
}

/** Whether these are rules of the user's own that restrict the agent. */
export function isOwnRestriction(permission: unknown): permission is Exclude<Permission, Action> {
  const actions = Object.values(fieldsOf(permission)).flatMap(actionsOf);
  return modeOfPermission(permission) === null && actions.every(isAction) && actions.some((each) => each !== 'allow');
}

/**
 * The rules of a newly chosen mode with the restrictions that the user has added to those of the mode before. Undefined
 * when there are none.
 */
export function withOwnRestrictions(mode: PermissionMode, before: ModeRules): Permission | undefined {
  const { permission } = before;
  if (!isOwnRestriction(permission)) return undefined;
  const own = Object.entries(permission).filter(([tool, rule]) =>
    actionsOf(rule).some((action) => action !== 'allow' && action !== generalAction(before.mode, tool)),
  );
  if (own.length === 0) return undefined;
  // The user's other rules may be exceptions to this one.
  if (own.some(([tool]) => tool === '*')) return permission;
  const rules = own.map(([tool, rule]) => [
    tool,
    replaceGeneral(rule, generalAction(before.mode, tool), generalAction(mode, tool)),
  ]);
  return { ...fieldsOf(permissionForMode(mode)), ...Object.fromEntries(rules) };
}

function generalAction(mode: PermissionMode, tool: string): Action {
  if (mode !== 'smart') return mode;
  return HARMLESS_TOOLS.includes(tool) ? 'allow' : 'ask';
}

/** Puts the new mode's action where that of the mode before stands. The patterns keep their order. */
function replaceGeneral(rule: Rule, before: Action, after: Action): Rule {
  if (typeof rule === 'string') return rule;
  const complete = '*' in rule ? rule : { '*': before, ...rule };
  return complete['*'] === before ? { ...complete, '*': after } : complete;
}

function actionsOf(rule: unknown): unknown[] {
  return isRecord(rule) ? Object.values(rule) : [rule];
}

function isAction(value: unknown): value is Action {
  return ACTIONS.some((action) => action === value);
}

function buildProtectedPathRules(action: Action, home: string): Record<string, Action> {
  const inHome = PROTECTED_IN_HOME.map((name) => join(home, name));
  const inLibrary = PROTECTED_IN_LIBRARY.map((name) => join(home, 'Library', name));
  return each(['*', ...inHome, ...inLibrary, ...PROTECTED_AT_ROOT], action);
}

function each(keys: string[], action: Action): Record<string, Action> {
  return Object.fromEntries(keys.map((key) => [key, action]));
}
