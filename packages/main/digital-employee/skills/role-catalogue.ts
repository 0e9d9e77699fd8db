/*
 * Holds the built-in skills, tools, workflows and roles, and answers lookups by id. The tables
 * refer to one another by plain text ids: a role names its skills, tools and workflow, and a
 * workflow names a skill of its own besides the skills and tools of its nodes. An id that changes
 * must therefore change wherever it is named. Lookups return null for an unknown id, and listings
 * keep the order of the tables.
 */
import type { EmployeeRole, EmployeeTool, EmployeeWorkflow } from '@velmor/shared/digital-employee/employee';

export interface OfficialSkill {
  /** Also its slug in the hub. */
  id: string;
  name: string;
  /**
   * The catalogue listing shows the version of the installed folder instead, which can differ from
   * this one.
   */
  version: string;
  description: string;
}

export const DEFAULT_ROLE_ID = 'software-bug-fixer';
/**
 * Serves as the id of the workflow, as the role's reference to it and as the last fallback in
 * normalizeCapabilities, so these stay equal.
 */
export const DEFAULT_WORKFLOW_ID = 'software-bug-fix-v1';

/** Published by the skill hub in its group "digital-employee", and installed when an employee first needs them. */
export const officialSkills: ReadonlyMap<string, OfficialSkill> = byId([
  {
    id: 'bug-analysis',
    name: '问题分析',
    version: '1.1.0',
    description: '在处理软件缺陷、异常行为或接口故障时，根据复现条件、日志和代码证据定位根因，并给出可验证的修复方向。',
  },
  {
    id: 'test-strategy',
    name: '测试策略',
    version: '1.1.0',
    description: '在软件改动需要验证或缺陷修复需要回归时，根据实际影响选择充分且必要的测试，报告真实结果与未覆盖风险。',
  },
  {
    id: 'code-delivery',
    name: '代码交付',
    version: '1.1.0',
    description:
      '在数字员工需要修改并交付代码时，遵守任务 Worktree 边界，检查差异和验证结果，形成范围明确、可追溯的本地提交。',
  },
  {
    id: 'mr-description',
    name: '合并请求说明',
    version: '1.2.0',
    description:
      '在代码任务交付、整理合并请求说明或报告修复结果时，将现象、根因、方案与真实验证证据整理为可审核的说明。',
  },
  {
    id: 'software-task',
    name: '研发任务处理',
    version: '1.0.0',
    description:
      '执行数字员工研发任务时，根据交付方式组织缺陷修复、功能开发、测试或调研，按证据处理返工与中断，并提炼可复用的项目经验。',
  },
]);

/**
 * The entries only describe tools; no code to run is attached. The role also lists
 * "feedback-sync", which no workflow node uses, so a role's tools cannot be derived from the
 * nodes.
 */
const tools: ReadonlyMap<string, EmployeeTool> = byId([
  {
    id: 'git-worktree',
    name: 'Git Worktree',
    version: '1.0.0',
    kind: 'adapter',
    description: '创建和检查隔离的 Git 执行目录。',
    permissions: ['filesystem', 'git'],
  },
  {
    id: 'git-commit',
    name: 'Git 提交',
    version: '1.0.0',
    kind: 'builtin',
    description: '检查并保存任务代码提交。',
    permissions: ['git'],
  },
  {
    id: 'merge-request',
    name: 'Merge Request',
    version: '1.0.0',
    kind: 'adapter',
    description: '推送分支并创建、查询和同步 MR。',
    permissions: ['network', 'git'],
  },
  {
    id: 'regression',
    name: '回归验证',
    version: '1.0.0',
    kind: 'builtin',
    description: '在项目允许的工作目录执行回归命令。',
    permissions: ['process', 'filesystem'],
  },
  {
    id: 'feedback-sync',
    name: '反馈同步',
    version: '1.0.0',
    kind: 'adapter',
    description: '从反馈系统增量获取任务候选并去重。',
    permissions: ['network'],
  },
]);

/**
 * The skill beside a workflow's version is left out of the skills on offer and removed from an
 * employee's own list, because it comes with the workflow. The skills in the nodes are ordinary
 * ones, and here they are the same four that the role has by default.
 */
const workflows: ReadonlyMap<string, EmployeeWorkflow> = byId([
  {
    id: DEFAULT_WORKFLOW_ID,
    version: '1.1.0',
    skill: 'software-task',
    name: '研发问题修复流程',
    description: '创建隔离环境、分析和修改代码、验证、创建 MR、人工审核并在合并后回归。',
    nodes: [
      { id: 'prepare', name: '准备任务', kind: 'action', skills: [], tools: ['git-worktree'] },
      {
        id: 'execute',
        name: '分析与执行',
        kind: 'action',
        skills: ['bug-analysis', 'code-delivery'],
        tools: ['git-commit'],
      },
      { id: 'verify', name: '验证交付', kind: 'action', skills: ['test-strategy'], tools: ['regression'] },
      { id: 'review', name: '人工审核', kind: 'approval', skills: ['mr-description'], tools: ['merge-request'] },
      { id: 'complete', name: '完成或阻塞', kind: 'terminal', skills: [], tools: [] },
    ],
  },
]);

/**
 * Its skills apply when a configuration names none. Its workflow is the only one accepted for the
 * role and must exist in the table above, or every configuration for this role would be refused.
 */
const softwareBugFixer: EmployeeRole = {
  id: DEFAULT_ROLE_ID,
  version: '1.0.0',
  name: '研发问题修复员工',
  description: '面向软件研发 Bug 的问题分析、代码交付和合并后验证员工。',
  taskTypes: ['bug', 'bug-fix'],
  skills: ['bug-analysis', 'test-strategy', 'code-delivery', 'mr-description'],
  tools: ['git-worktree', 'git-commit', 'merge-request', 'regression', 'feedback-sync'],
  workflowId: DEFAULT_WORKFLOW_ID,
};
const roles = byId([softwareBugFixer]);

/**
 * Returns the constant itself rather than a lookup, so callers need not handle null.
 */
export function defaultRole(): EmployeeRole {
  return softwareBugFixer;
}

export function findRole(id: string): EmployeeRole | null {
  return roles.get(id) ?? null;
}

export function listRoles(): EmployeeRole[] {
  // The array is new for each call, but its entries are the shared objects: a change to one would
  // reach all callers. The other listings work the same way.
  return [...roles.values()];
}

export function findWorkflow(id: string): EmployeeWorkflow | null {
  // Null rather than an error lets normalizeCapabilities try its fallbacks before it refuses the
  // id.
  return workflows.get(id) ?? null;
}

export function listWorkflows(): EmployeeWorkflow[] {
  return [...workflows.values()];
}

export function findTool(id: string): EmployeeTool | null {
  return tools.get(id) ?? null;
}

export function listTools(): EmployeeTool[] {
  return [...tools.values()];
}

function byId<Entry extends { id: string }>(entries: Entry[]): ReadonlyMap<string, Entry> {
  // If two entries had the same id, the later one would replace the earlier but keep its place in
  // the order.
  return new Map(entries.map((entry) => [entry.id, entry]));
}
