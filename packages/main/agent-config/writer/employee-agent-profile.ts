import { join, relative, resolve } from 'node:path';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import { fieldsOf } from '@velmor/shared/is-record';
import { realPathOf } from '@velmor/shared/real-path';
import type { AgentConfigFile } from '../files/config-file.ts';

const PROFILE = 'velmor-digital-employee';
const SNAPSHOT_ACCESS = { read: 'allow', external_directory: 'allow', edit: 'deny', write: 'deny' } as const;

/** Where digital employees find read-only copies of their skills. */
export function skillSnapshotRoot(userDataFolder: string): string {
  return join(userDataFolder, 'velmor-data', 'digital-employee', 'skill-snapshots');
}

/**
 * Adds the agent that digital employees work as: the default one, with skills from the snapshots alone.
 * @param snapshotRoot Absent: the profile says nothing about the snapshots.
 */
export function applyDigitalEmployeeAgentProfile(config: AgentConfigFile, snapshotRoot?: string): void {
  config.agent = { ...fieldsOf(config.agent), [PROFILE]: profileFor(config, snapshotRoot) };
}

export function hasDigitalEmployeeAgentProfile(config: AgentConfigFile, snapshotRoot?: string): boolean {
  const { hidden, mode, permission } = fieldsOf(fieldsOf(config.agent)[PROFILE]);
  if (hidden !== true || mode !== 'primary' || fieldsOf(permission).skill !== 'deny') return false;
  // Compared as texts, because the order of the rules matters.
  return !snapshotRoot || JSON.stringify(permission) === JSON.stringify(profileFor(config, snapshotRoot).permission);
}

/**
 * The rules by which an employee's session may read its skills and not change them. The agent compares a path in each of
 * its forms, and one of them is relative to the folder that the session runs in.
 */
export function listEmployeeAgentPathRules(
  config: AgentConfigFile,
  snapshotRoot: string,
  executionFolders: string[],
): PermissionRule[] {
  const rules = snapshotRules(config, snapshotRoot);
  const relativePaths = executionFolders.flatMap(pathForms).flatMap((folder) => {
    return pathForms(snapshotRoot).map((root) => relative(folder, root).replaceAll('\\', '/'));
  });
  const relativeRules = (['read', 'edit', 'write'] as const).flatMap((permission) => {
    const action = rules.find((rule) => rule.permission === permission)?.action ?? SNAPSHOT_ACCESS[permission];
    return withContent(relativePaths.filter(Boolean)).map((pattern) => ({ permission, pattern, action }));
  });
  const all = [...rules, ...relativeRules];
  const isSame = (one: PermissionRule, other: PermissionRule) =>
    one.permission === other.permission && one.pattern === other.pattern;
  return all.filter((rule, index) => all.findIndex((other) => isSame(rule, other)) === index);
}

function profileFor(config: AgentConfigFile, snapshotRoot?: string) {
  const base = baseAgent(config);
  const access = snapshotRoot ? snapshotAccess(config, snapshotRoot) : {};
  const permission = { ...rulesOf(base.permission), skill: 'deny', ...access };
  return { ...base, description: '数字员工任务执行配置', mode: 'primary', hidden: true, permission };
}

/** The base agent's rules for each tool that opens files, with those for the snapshots. */
function snapshotAccess(config: AgentConfigFile, snapshotRoot: string): Record<string, unknown> {
  const rules = snapshotRules(config, snapshotRoot);
  const tools = Object.keys(SNAPSHOT_ACCESS).map((tool) => {
    const own = rules.filter(({ permission }) => permission === tool).map(({ pattern, action }) => [pattern, action]);
    return [tool, { ...rulesFor(config, tool), ...Object.fromEntries(own) }];
  });
  return Object.fromEntries(tools);
}

function snapshotRules(config: AgentConfigFile, snapshotRoot: string): PermissionRule[] {
  const absolute = pathForms(snapshotRoot);
  const allForms = [...absolute, ...absolute.map((path) => path.replace(/^\//, ''))];
  return Object.entries(SNAPSHOT_ACCESS).flatMap(([permission, access]) => {
    const action = rulesFor(config, permission)['*'] === 'deny' ? 'deny' : access;
    const forms = permission === 'external_directory' ? absolute : allForms;
    return withContent(forms).map((pattern) => ({ permission, pattern, action }));
  });
}

function rulesFor(config: AgentConfigFile, tool: string): Record<string, unknown> {
  const effective = { ...rulesOf(config.permission), ...rulesOf(baseAgent(config).permission) };
  return rulesOf(effective[tool] ?? effective['*'] ?? 'ask');
}

function withContent(folders: string[]): string[] {
  return folders.flatMap((folder) => [folder, `${folder}/**`]);
}

function baseAgent(config: AgentConfigFile): Record<string, unknown> {
  return fieldsOf(fieldsOf(config.agent)[baseAgentName(config.default_agent)]);
}

/** An employee cannot be the pattern of all employees. */
function baseAgentName(name: unknown): string {
  return typeof name === 'string' && name !== PROFILE && !name.startsWith('velmor-employee-') ? name : 'velmor';
}

function rulesOf(permission: unknown): Record<string, unknown> {
  return typeof permission === 'string' ? { '*': permission } : fieldsOf(permission);
}

/** A folder's path as given and with links resolved, both with forward slashes. */
function pathForms(folder: string): string[] {
  const path = resolve(folder);
  return [...new Set([path, realPathOf(path)].map((form) => form.replaceAll('\\', '/')))];
}
