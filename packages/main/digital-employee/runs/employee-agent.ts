import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import type { EmployeeRecord } from '@velmor/shared/digital-employee/employee';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import { realPathOf } from '@velmor/shared/real-path';
import { AGENT_FOLDER, isTaken } from '../../agent-config/files/agent-folder.ts';
import { type AgentConfigFile, CONFIG_NAME, readEditableConfig } from '../../agent-config/files/config-file.ts';
import { listEmployeeAgentPathRules } from '../../agent-config/writer/employee-agent-profile.ts';
import type { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../../core/base/error-message.ts';
import { readRegularText } from '../../core/local-files/regular-file.ts';
import { isLink, writeAgentConfigAtomic } from '../../tools/mcp/agent-config-file.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import { recordUserBranches } from '../project/employee-branch.ts';
import { runGit } from '../project/run-git.ts';
import { employeeAgentId } from '../skills/employee-agent-id.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';

/** Both stand in the agent files that earlier versions wrote into the projects. */
const MARKS_OF_OLD_FILES = ['技能、工作流、项目知识与经验以本次任务提供的执行快照为准', 'hidden: true'];
/** Contains the worktrees. */
const OWN_FOLDER = '.velmor';
/**
 * All worktrees of a repository share one list of stashes: "git stash pop" would take the changes of the user or of another
 * task. The second pattern is for options of git before the command, such as "-C". Both also refuse commands that only
 * mention it, because a narrower pattern would miss some place in a script. Only the plain list, which changes nothing, is
 * excepted.
 */
const NO_STASHES: PermissionRule[] = [
  deny('bash', '*git stash*'),
  deny('bash', '*git -* stash*'),
  { permission: 'bash', pattern: 'git stash list', action: 'allow' },
];

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: Pick<EmployeeContexts, 'employeeIdForWorkItem'>;
  sessions: Pick<SessionApiClient, 'ensureSessionResourcePermissions'>;
  /** The folder of the global agent configuration. */
  configDir: string;
  snapshotRoot: string;
}

/** Prepares the agent that runs an item's session. */
export class EmployeeAgents {
  constructor(private readonly needs: Needs) {}

  /** Returns the agent's id and the rules for the item's session. An existing session gets the rules at once. */
  async prepareEmployeeAgent(item: WorkItem): Promise<{ id: string; permission: PermissionRule[] }> {
    const { getWorkItemStore, contexts, sessions, configDir, snapshotRoot } = this.needs;
    const folder = executionDirectory(item);
    if (!folder) throw new Error('员工 Agent 缺少任务执行目录');
    const employeeId = contexts.employeeIdForWorkItem(item);
    const employee = getWorkItemStore().employees.requireAssignment(employeeId, item.workspaceId);
    const { id } = writeEmployeeAgentProfile(employee, configDir);
    await removeOldAgentFile(folder, id);
    if (item.worktreePath) await recordUserBranches(folder);

    const project = item.workspacePathSnapshot;
    const [shared, own] = [project ? readWorkspaceAgentConfig(project) : {}, readWorkspaceAgentConfig(folder)];
    const config = { ...shared, ...own, agent: { ...fieldsOf(shared.agent), ...fieldsOf(own.agent) } };
    const pathRules = listEmployeeAgentPathRules(config, snapshotRoot, project ? [folder, project] : [folder]);
    const checkoutRules = project && item.worktreePath ? protectCheckout(project) : [];
    const permission = [...pathRules, ...checkoutRules, ...NO_STASHES];
    if (item.rootSessionId) {
      await sessions.ensureSessionResourcePermissions(item.workspaceId, item.rootSessionId, folder, permission);
    }
    return { id, permission };
  }
}

/**
 * The rules against edits in the user's own checkout, to which an absolute path in the task leads, for example of a stack
 * trace. The worktree lies inside the project, and a rule that excepts it would also overrule the user's permission mode.
 * So they name everything beside it, by its first letter.
 */
function protectCheckout(project: string): PermissionRule[] {
  const names = readdirSync(project).filter((name) => !OWN_FOLDER.startsWith(name));
  const starts = new Set(names.map((name) => (name.startsWith('.') ? name : name.slice(0, 1))));
  const patterns = [...starts].map((start) => `${join(realPathOf(project), start)}*`);
  // A star in a name would match the worktree too.
  const exact = patterns.filter((pattern) => pattern.indexOf('*') === pattern.length - 1);
  return exact.flatMap((pattern) => [deny('edit', pattern), deny('write', pattern)]);
}

function deny(permission: string, pattern: string): PermissionRule {
  return { permission, pattern, action: 'deny' };
}

/** Writes an employee's agent into the global configuration, unless the same entry is already there. */
export function writeEmployeeAgentProfile({ id: employeeId, name, description }: EmployeeRecord, configDir: string) {
  const id = employeeAgentId(employeeId);
  const profile = {
    description: `${name}：${description}`,
    mode: 'primary',
    hidden: true,
    permissions: [{ action: 'skill', resource: '*', effect: 'deny' }],
    system: [
      `你是Velmor数字员工，员工标识：${employeeId}。`,
      '本次执行的员工名称、职责、技能、工作流、项目知识与经验以任务提供的执行快照为准。按需读取其中列出的资源，不读取其他员工或其他项目的记忆，遵守当前项目规范及工具授权。',
    ].join('\n'),
  };
  const file = join(configDir, CONFIG_NAME);
  if (isLink(configDir)) throw new Error('员工 Agent 配置目录不能是符号链接');
  if (isLink(file)) throw new Error('员工 Agent 配置文件不能是符号链接');
  try {
    const config = readEditableConfig(file) ?? {};
    const agents = fieldsOf(config.agents);
    const { [id]: misplaced, ...agent } = fieldsOf(config.agent);
    if (misplaced !== undefined || JSON.stringify(agents[id]) !== JSON.stringify(profile)) {
      const changed = { ...config, ...(misplaced !== undefined && { agent }), agents: { ...agents, [id]: profile } };
      writeAgentConfigAtomic(configDir, file, changed);
    }
  } catch (error) {
    throw new Error(`员工 Agent 全局配置写入失败：${messageOf(error)}`);
  }
  return { id, profile, file };
}

/** Empty for a folder without a configuration. @public */
export function readWorkspaceAgentConfig(folder: string): AgentConfigFile {
  return readEditableConfig(join(folder, AGENT_FOLDER, CONFIG_NAME)) ?? {};
}

/**
 * Deletes the agent file that an earlier version wrote into the project, which would override the global entry. A file
 * that the user wrote is refused.
 */
async function removeOldAgentFile(folder: string, agentId: string): Promise<void> {
  const agents = join(folder, AGENT_FOLDER, 'agents');
  const file = join(agents, `${agentId}.md`);
  if ([join(folder, AGENT_FOLDER), agents, file].some(isLink)) throw new Error('员工 Agent 配置路径不能是符号链接');
  if (!isTaken(file)) return;
  const text = readRegularText(file);
  if (!MARKS_OF_OLD_FILES.every((mark) => text.includes(mark))) {
    throw new Error('任务目录存在同名自定义 Agent 配置，请先移除冲突配置');
  }
  const tracked = await runGit(folder, ['ls-files', '--', `${AGENT_FOLDER}/agents/${agentId}.md`]).catch(() => null);
  if (tracked) throw new Error('任务目录存在已提交的同名 Agent 配置，请先移除冲突配置');
  if (tracked === '') rmSync(file);
}
