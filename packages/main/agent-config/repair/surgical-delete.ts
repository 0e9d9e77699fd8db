import { isRecord } from '@velmor/shared/is-record';
import type { AgentConfigFile } from '../files/config-file.ts';

/** One change of a surgical fix. `path` is the keys joined with dots. */
export type SurgicalAction =
  { kind: 'deleted' | 'tightened'; path: string; removedEntry: unknown } | { kind: 'reset-to-template'; path: string };

const PERMISSION_ACTIONS: unknown[] = ['allow', 'ask', 'deny'];

/** Takes what a rejected key path names out of `config`. Null when there is nothing to take. */
export function surgicalDeletePath(
  config: AgentConfigFile,
  path: string[],
  template: AgentConfigFile | null,
): SurgicalAction | null {
  const [first] = path;
  if (first === undefined) return null;
  const permissionKey = path.indexOf('permission');
  if (permissionKey === 0 || (first === 'agent' && permissionKey === 2)) {
    return tightenAt(config, path, path.length - 1 - permissionKey);
  }
  // A server or an agent that lost one field could run differently from what the user meant, so it goes whole.
  if (first === 'mcp' || first === 'agent') return path.length < 2 ? null : deleteAt(config, path.slice(0, 2));
  if (path.length === 1 && Object.hasOwn(config, first) && template && Object.hasOwn(template, first)) {
    config[first] = template[first];
    return { kind: 'reset-to-template', path: first };
  }
  // A path that names nothing is a required field: the object that lacks it goes.
  const lacksField = path.length >= 3 && isRecord(valueAt(config, path.slice(0, -1)));
  return deleteAt(config, path) ?? (lacksField ? deleteAt(config, path.slice(0, -1)) : null);
}

function deleteAt(config: AgentConfigFile, path: string[]): SurgicalAction | null {
  const parent = valueAt(config, path.slice(0, -1));
  const key = path.at(-1);
  if (key === undefined || !isRecord(parent) || !Object.hasOwn(parent, key)) return null;
  const removedEntry = parent[key];
  delete parent[key];
  return { kind: 'deleted', path: path.join('.'), removedEntry };
}

/**
 * Replaces the unreadable rules at a path inside a permission map. Without them everything would be allowed. The keys
 * keep their order, because the last pattern that matches decides.
 * @param depth How many keys below "permission" the path ends: a tool is at 1, a pattern at 2.
 */
function tightenAt(config: AgentConfigFile, path: string[], depth: number): SurgicalAction | null {
  const parent = valueAt(config, path.slice(0, -1));
  const key = path.at(-1);
  if (key === undefined || !isRecord(parent) || !Object.hasOwn(parent, key)) return null;
  const removedEntry = parent[key];
  const readable = strictestReading(removedEntry, 2 - depth);
  if (JSON.stringify(readable) === JSON.stringify(removedEntry)) return null;
  parent[key] = readable;
  return { kind: 'tightened', path: path.join('.'), removedEntry };
}

/**
 * A permission rule in which every action is valid.
 * @param levels How many levels of maps may follow. A whole `permission` has two.
 */
export function strictestReading(rule: unknown, levels = 2): unknown {
  if (PERMISSION_ACTIONS.includes(rule)) return rule;
  if (isRecord(rule) && levels > 0) {
    return Object.fromEntries(Object.entries(rule).map(([key, value]) => [key, strictestReading(value, levels - 1)]));
  }
  // "Deny", "denied", "disabled" or false can only have meant a refusal.
  return rule === false || (typeof rule === 'string' && /^\s*d/i.test(rule)) ? 'deny' : 'ask';
}

function valueAt(config: AgentConfigFile, path: string[]): unknown {
  return path.reduce<unknown>(
    (value, key) => (isRecord(value) && Object.hasOwn(value, key) ? value[key] : undefined),
    config,
  );
}
