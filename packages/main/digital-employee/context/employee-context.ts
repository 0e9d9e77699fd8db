/*
 * Builds the snapshot of role, capabilities, skills, workflow, knowledge and tools that a run
 * works with. For a work item, the snapshot stored in its detail wins, and a fresh one is built
 * from the project's config and the skill catalogue only when that is absent or unusable. Missing
 * knowledge files or a missing workflow stop the build with an error, whereas project skills
 * report problems through the shared warnings array. Git tools are filtered last on both paths, so
 * even a stored snapshot follows the present state of the folder. The lookups of id and name build
 * no snapshot.
 */
import { existsSync, realpathSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import type { EmployeeRecord, EmployeeTool } from '@velmor/shared/digital-employee/employee';
import type { EmployeeContextSnapshot, KnowledgeSource } from '@velmor/shared/digital-employee/employee-context';
import type { ExecutionAgent, WorkItem } from '@velmor/shared/digital-employee/work-item';
import { decodeText } from '@velmor/shared/text-encoding';
import { pathInside } from '../../core/base/path-inside.ts';
import { readRegularFile } from '../../core/local-files/regular-file.ts';
import { readProjectEmployeeConfig, requireProjectEmployeeConfig } from '../project/project-config.ts';
import { isGitRepositoryRoot } from '../project/repository-root.ts';
import { employeeAgentId } from '../skills/employee-agent-id.ts';
import type { EmployeeCatalogue } from '../skills/employee-catalogue.ts';
import { defaultRole, findRole, findTool, findWorkflow } from '../skills/role-catalogue.ts';
import type { PackagedSkill } from '../skills/skill-package.ts';
import { scanProjectSkills } from './project-skills.ts';

/**
 * Bytes of one file on disk, checked before it is read. The limit below counts decoded characters
 * over all sources together: three files of 12000 ASCII characters each pass this one, but the
 * third brings the sum to 36000 and throws.
 */
const MAX_KNOWLEDGE_FILE_BYTES = 16_000;
const MAX_KNOWLEDGE_CHARACTERS = 32_000;

export interface ContextOptions {
  /** For an item that has not run yet: skills may still be missing. */
  preview?: boolean;
  /** False leaves out the tools that work on a repository. */
  gitRepository?: boolean;
}

/** What an employee knows and may do, as it is when a run begins and as a run has frozen it. */
export class EmployeeContexts {
  private readonly catalogue: Pick<EmployeeCatalogue, 'normalizeCapabilities' | 'findSkill'>;

  constructor({ catalogue }: { catalogue: Pick<EmployeeCatalogue, 'normalizeCapabilities' | 'findSkill'> }) {
    this.catalogue = catalogue;
  }

  /** Throws in the user's words when the project, its knowledge files or a skill are not in order. */
  buildEmployeeContext(
    projectPath: string | null | undefined,
    employee: EmployeeRecord | null | undefined,
    workspaceId: string | null | undefined,
    { preview, gitRepository }: ContextOptions = {},
  ): EmployeeContextSnapshot {
    const config = requireProjectEmployeeConfig(projectPath ?? undefined);
    const role = findRole(config.employeeId) ?? defaultRole();
    const capabilities = this.catalogue.normalizeCapabilities(employee?.capabilities, role.id);
    // Without a workspace id, or without an entry for it, the list is empty and no file is
    // touched.
    const knowledge = readKnowledge(projectPath, (workspaceId && capabilities.knowledge[workspaceId]) || []);

    const pendingSkillIds: string[] = [];
    // Serves both the chosen skills and the workflow's own skill, so a missing one of either kind
    // throws for a real run and lands in pendingSkillIds for a preview.
    const skillsOf = (ids: string[]): PackagedSkill[] =>
      ids.flatMap((id) => {
        const skill = this.catalogue.findSkill(id);
        if (skill) return skill;
        if (!preview) throw new Error(`技能未安装或已停用：${id}，请在技能管理中检查后重试`);
        pendingSkillIds.push(id);
        return [];
      });
    const skills = skillsOf(capabilities.skillIds);
    const workflow = findWorkflow(capabilities.workflowId);
    if (!workflow) throw new Error('工作流与当前岗位不兼容');
    // In a preview the list may be empty, which makes this undefined and leaves the field out of
    // the snapshot.
    const [workflowSkill] = skillsOf([workflow.skill]);

    // An id that has no tool is dropped without a warning.
    const tools = role.tools.flatMap((id) => findTool(id) ?? []);
    const warnings: string[] = [];
    return {
      version: 1,
      ...(preview && { preview }),
      ...(pendingSkillIds.length > 0 && { pendingSkillIds }),
      employee: role,
      config: { ...config, workflowId: workflow.id },
      ...(employee && { instance: instanceOf(employee) }),
      skills,
      projectSkills: capabilities.projectSkillsEnabled ? scanProjectSkills(projectPath, warnings) : [],
      warnings,
      capabilities,
      knowledge,
      workflow,
      ...(workflowSkill && { workflowSkill }),
      tools: gitRepository === false ? withoutGitTools(tools) : tools,
    };
  }

  /** As the item's execution has frozen it; a fresh one for an item without. */
  workItemEmployeeContext(item: WorkItem): EmployeeContextSnapshot {
    const gitRepository = isGitRepositoryRoot(item.workspacePathSnapshot);
    const stored = storedContext(item);
    // With no employee and no workspace, the fresh snapshot has neither an instance nor any
    // knowledge.
    if (!stored) return this.buildEmployeeContext(item.workspacePathSnapshot, null, null, { gitRepository });
    // Copies the snapshot, because the stored one still belongs to the item and has to keep its
    // full list of tools.
    return gitRepository ? stored : { ...stored, tools: withoutGitTools(stored.tools) };
  }

  employeeIdForWorkItem(item: WorkItem): string {
    // An empty string counts as no id here and falls through to the stored instance, then to the
    // role.
    return item.employeeId || storedContext(item)?.instance?.id || roleOf(item).id;
  }

  /** Cheap, because listings ask for every item's. */
  workItemExecutionAgent(item: WorkItem): ExecutionAgent {
    const name = storedContext(item)?.instance?.name ?? roleOf(item).name;
    return { id: employeeAgentId(this.employeeIdForWorkItem(item)), name };
  }
}

function storedContext({ detail }: WorkItem): EmployeeContextSnapshot | undefined {
  const stored = detail.employeeContext;
  // Typed, but written by any earlier version of the program.
  const isUsable = stored?.version === 1 && stored.employee?.id && stored.config && Array.isArray(stored.skills);
  return isUsable ? stored : undefined;
}

function roleOf(item: WorkItem) {
  const { config } = readProjectEmployeeConfig(item.workspacePathSnapshot ?? undefined);
  return storedContext(item)?.employee ?? findRole(config.employeeId) ?? defaultRole();
}

function instanceOf({ id, name, description }: EmployeeRecord) {
  return { id, agentId: employeeAgentId(id), name, description };
}

function withoutGitTools(tools: EmployeeTool[]): EmployeeTool[] {
  // This also drops "git-worktree", the id by which the prompts decide whether to speak of a
  // worktree.
  return tools.filter(({ id }) => !id.startsWith('git-') && id !== 'merge-request');
}

function readKnowledge(projectPath: string | null | undefined, paths: string[]): KnowledgeSource[] {
  let left = MAX_KNOWLEDGE_CHARACTERS;
  return paths.map((path) => {
    if (!projectPath) throw new Error('知识来源缺少项目目录');
    const file = resolve(projectPath, path);
    if (!existsSync(file)) throw new Error(`知识来源不存在：${path}`);
    const found = statSync(file);
    // Both paths are resolved through symbolic links first, so a link in the project that points
    // outside it is refused.
    if (pathInside(realpathSync(projectPath), realpathSync(file)) === null || !found.isFile()) {
      throw new Error(`知识来源超出项目范围：${path}`);
    }
    if (found.size > MAX_KNOWLEDGE_FILE_BYTES) throw new Error(`知识来源超过 16 KB：${path}`);
    const content = decodeText(readRegularFile(file));
    // Exactly 32000 characters leave 0 and still pass; one more makes it negative.
    left -= content.length;
    if (left < 0) throw new Error('项目知识总量超过 32000 字符，请减少来源');
    return { path, content };
  });
}
