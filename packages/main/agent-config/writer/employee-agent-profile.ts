import { existsSync, realpathSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import type { AgentConfigFile } from '../files/config-file.ts';

const PROFILE = 'velmor-digital-employee';

/** Where digital employees find read-only copies of their skills. */
export function skillSnapshotRoot(userDataFolder: string): string {
  return join(userDataFolder, 'velmor-data', 'digital-employee', 'skill-snapshots');
}

/** Adds the agent that digital employees work as: the default one, with skills from the snapshots alone. */
export function applyDigitalEmployeeAgentProfile(config: AgentConfigFile, snapshotRoot: string): void {
  config.agent = { ...fieldsOf(config.agent), [PROFILE]: profileFor(config, snapshotRoot) };
}

export function hasDigitalEmployeeAgentProfile(config: AgentConfigFile, snapshotRoot: string): boolean {
  const { hidden, mode, permission } = fieldsOf(fieldsOf(config.agent)[PROFILE]);
  const wanted = profileFor(config, snapshotRoot).permission;
  // As texts, because the order of rules counts.
  return hidden === true && mode === 'primary' && JSON.stringify(permission) === JSON.stringify(wanted);
}

function profileFor(config: AgentConfigFile, snapshotRoot: string) {
  const base = fieldsOf(fieldsOf(config.agent)[baseAgentName(config.default_agent)]);
  const effective = { ...rulesOf(config.permission), ...rulesOf(base.permission) };
  const absolute = pathForms(snapshotRoot);
  const allForms = [...absolute, ...absolute.map((path) => path.replace(/^\//, ''))];

  const withSnapshots = (tool: string, paths: string[], action: 'allow' | 'deny') => {
    const rules = rulesOf(effective[tool] ?? effective['*'] ?? 'ask');
    const granted = rules['*'] === 'deny' ? 'deny' : action;
    const patterns = paths.flatMap((path) => [path, `${path}/**`]);
    return { ...rules, ...Object.fromEntries(patterns.map((pattern) => [pattern, granted])) };
  };
  const permission = {
    ...rulesOf(base.permission),
    skill: 'deny',
    read: withSnapshots('read', allForms, 'allow'),
    external_directory: withSnapshots('external_directory', absolute, 'allow'),
    edit: withSnapshots('edit', allForms, 'deny'),
    write: withSnapshots('write', allForms, 'deny'),
  };
  return { ...base, description: '数字员工任务执行配置', mode: 'primary', hidden: true, permission };
}

/** An employee cannot be the pattern of all employees. */
function baseAgentName(name: unknown): string {
  return typeof name === 'string' && name !== PROFILE && !name.startsWith('velmor-employee-') ? name : 'velmor';
}

function rulesOf(permission: unknown): Record<string, unknown> {
  return typeof permission === 'string' ? { '*': permission } : fieldsOf(permission);
}

/** A folder as it is named and as it really lies, with forward slashes. */
function pathForms(folder: string): string[] {
  const path = resolve(folder);
  return [...new Set([path, realPathSoFar(path)].map((form) => form.replaceAll('\\', '/')))];
}

/** The folder need not exist yet. */
function realPathSoFar(path: string): string {
  if (existsSync(path)) return realpathSync(path);
  const parent = dirname(path);
  return parent === path ? path : join(realPathSoFar(parent), basename(path));
}
