/*
 * Turns an installed team record into entries of the global agent configuration and into the deny
 * rules for its session. The writer reads the stored configuration, lays the team's entries over
 * its agents and saves only when the text differs. The entries come from the agents file in the
 * team's cache folder, so that folder must be filled before the configuration is written.
 */
import { dirname, join, relative } from 'node:path';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import { fieldsOf } from '@velmor/shared/is-record';
import { CONFIG_NAME, readEditableConfig } from '../../agent-config/files/config-file.ts';
import { isLink, writeAgentConfigAtomic } from '../mcp/agent-config-file.ts';
import { withSlashes } from '../skills/skill-folders.ts';
import { type AgentRule, withActionName } from './agent-definition.ts';
import { readManagedJson } from './managed-json.ts';
import { AGENTS_FILE } from './team-cache.ts';
import { type AgentTeamRecord, agentKey, type TeamAgent, type TeamAgentsFile, type TeamMember } from './team-record.ts';

const MEMBER_ROLE =
  '你是独立的专业成员，完成入口负责人委派的分工，并将实际产出和证据返回负责人。不得用模拟其他角色发言代替真实执行。';
const LEAD_ROLE = [
  '你是本专家团的入口专家，兼任负责人。保留并执行自己的专业职责，按任务需要拆解、委派和汇总。简单任务可以直接完成；需要其他成员专业分工时才委派，不为展示团队人数强制调用成员，也不得模拟成员产出。',
  '委派时使用 subagent 工具，将 agent 参数设为下面的精确 ID，background=false。有前序结果依赖的任务必须等待结果再继续；独立任务按运行时实际支持的方式调度。成员子会话由 Zarn 创建并归属当前项目。通用辅助工作可使用运行时实际提供的其他子 Agent，遵守当前工作区及本 Agent 的工具权限。',
  '业务分工优先使用以下随包成员的精确 ID；不得编造不存在的成员：',
];
/**
 * Skill files lie outside the workspace, so reading needs the external directory permission as
 * well; changing them is denied.
 */
const SKILL_ACCESS = { read: 'allow', external_directory: 'allow', edit: 'deny', write: 'deny' } as const;

/** Adds a verified team's agents to the global configuration. */
export function writeTeamAgentsConfig(record: AgentTeamRecord, configDirectory: string): void {
  const file = join(configDirectory, CONFIG_NAME);
  // Both link checks come before the first read, so a linked folder or file is neither read nor
  // replaced.
  if (isLink(configDirectory)) throw new Error('Agent 配置目录不能是符号链接');
  if (isLink(file)) throw new Error('Agent 配置文件不能是符号链接');
  const stored = readEditableConfig(file) ?? {};
  // Agents of other teams and of the user stay; an entry with the same ID is replaced whole.
  // Existing keys keep their position, so writing an unchanged team again gives the same text and
  // skips the save.
  const changed = { ...stored, agents: { ...fieldsOf(stored.agents), ...configEntriesOf(record) } };
  if (JSON.stringify(changed) !== JSON.stringify(stored)) writeAgentConfigAtomic(configDirectory, file, changed);
}

/** The rules of a team's session: it may not change the cached version that it runs on. */
export function resourcePermissions({ cacheDirectory }: AgentTeamRecord, workspacePath: string): PermissionRule[] {
  // The relative path is empty when the workspace is the cache folder itself, and an empty pattern
  // must not become a rule. For /w/p and /w/c the two folders are /w/c and ../c.
  const folders = [cacheDirectory, relative(workspacePath, cacheDirectory)].filter(Boolean).map(withSlashes);
  const patterns = [...new Set(folders.flatMap(withContent))];
  // Two distinct folders give four patterns and thus eight rules.
  return ['edit', 'write'].flatMap((permission) =>
    patterns.map((pattern) => ({ permission, pattern, action: 'deny' })),
  );
}

/**
 * A member or entry agent without a definition in the agents file stops the whole write, so no
 * partial team reaches the configuration.
 */
function configEntriesOf({ cacheDirectory, members, runtimeAgentId, entryAgentId, version }: AgentTeamRecord) {
  const agents = readManagedJson<TeamAgentsFile>(join(cacheDirectory, AGENTS_FILE));
  const definitionOf = (key: string) => {
    const agent = agents?.[key];
    if (!agent) throw new Error('Agent 缓存配置校验失败，请重新召唤');
    return agent;
  };
  const memberEntries = members.map((member) => [
    member.agentId,
    configEntry(definitionOf(agentKey(member.slug, member.version)), 'subagent', [MEMBER_ROLE]),
  ]);
  const lead = configEntry(definitionOf(agentKey(entryAgentId, version)), 'primary', leadRole(members));
  // The lead is registered under the runtime ID, not under its slug, and comes last, so it would
  // win over a member with an equal ID.
  return { ...Object.fromEntries(memberEntries), [runtimeAgentId]: lead };
}

function configEntry(
  { description, body, permissions, skills }: TeamAgent,
  mode: 'primary' | 'subagent',
  role: string[],
) {
  return {
    description,
    mode,
    hidden: true,
    permissions: [...permissions.map(withActionName), ...skills.flatMap(skillReadRules)],
    system: [body, ...role, ...skills.map((path) => `按需使用 read 读取技能入口：${path}`)].join('\n\n'),
  };
}

function leadRole(members: TeamMember[]): string[] {
  // An agent without members gets no delegation text and works from its own body alone.
  if (members.length === 0) return [];
  return [
    ...LEAD_ROLE,
    ...members.map(({ agentId, description }, index) => `${index + 1}. ${agentId}（${description}）`),
  ];
}

function skillReadRules(skillFile: string): AgentRule[] {
  const folder = withSlashes(dirname(skillFile));
  const patterns = [folder, folder.replace(/^\//, '')].flatMap(withContent);
  return Object.entries(SKILL_ACCESS).flatMap(([action, effect]) =>
    patterns.map((resource) => ({ action, resource, effect })),
  );
}

function withContent(folder: string): string[] {
  return [folder, `${folder}/**`];
}
