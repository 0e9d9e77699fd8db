/*
 * Turns unchecked capability settings into a complete set for one employee, or throws with a
 * message for the user. Absent fields are filled from the role first, then skills, workflow,
 * memory and knowledge are checked in that order, and the first broken rule ends the work. The
 * result is built from named fields, so unknown ones are dropped.
 */
import type { EmployeeCapabilities, EmployeeMemory } from '@velmor/shared/digital-employee/employee';
import { isRecord } from '@velmor/shared/is-record';
import { DEFAULT_WORKFLOW_ID, findRole, findWorkflow, officialSkills } from './role-catalogue.ts';

export const MAX_SKILLS = 30;
const MAX_KNOWLEDGE_WORKSPACES = 100;
const MAX_KNOWLEDGE_FILES = 5;
const MAX_PATH_LENGTH = 300;
/**
 * Accepts "code-delivery" and "global:my-skill2". Capitals, underscores, dots, slashes and doubled
 * or trailing hyphens do not match.
 */
const SKILL_ID = /^(global:)?[a-z0-9]+(-[a-z0-9]+)*$/;
/**
 * Passes through checkedMemory like given settings, which copies it, so employees do not share
 * this object.
 */
export const DEFAULT_MEMORY: EmployeeMemory = { enabled: true, limit: 5 };

/**
 * Normalises the capabilities that a user configured for an employee. Missing ones get the role's defaults.
 * @param isAvailable Whether a skill can be used now. Without it, every well-formed id is accepted.
 */
export function normalizeCapabilities(
  capabilities: unknown,
  roleId: string,
  isAvailable?: (skillId: string) => boolean,
): EmployeeCapabilities {
  const role = findRole(roleId);
  if (!role) throw new Error('岗位不存在');
  // Only undefined counts as missing, here and in the defaults below. A skillIds of null is
  // therefore refused, while an empty list is valid and means no skills.
  const configured = capabilities === undefined ? {} : capabilities;
  if (!isRecord(configured)) throw new Error('能力配置不合法');
  const {
    skillIds: given = role.skills,
    workflowId = role.workflowId,
    projectSkillsEnabled = false,
    memory = DEFAULT_MEMORY,
    knowledge = {},
  } = configured;

  if (!Array.isArray(given) || !given.every(isSkillId)) throw new Error('技能未安装或不合法');
  const workflow = typeof workflowId === 'string' ? findWorkflow(workflowId) : null;
  // An unknown workflow is refused further down. The fallbacks only let the skill checks run
  // before that.
  const workflowSkill = (workflow ?? findWorkflow(role.workflowId) ?? findWorkflow(DEFAULT_WORKFLOW_ID))?.skill;
  // For the default workflow, "global:bug-analysis", "bug-analysis" and "software-task" become
  // just "bug-analysis": ids are unified before duplicates go, and the workflow brings its own
  // skill. The limit below counts what remains.
  const skillIds = [...new Set(given.map(withOfficialId))].filter((id) => id !== workflowSkill);
  if (skillIds.length > MAX_SKILLS) throw new Error('每位员工最多配置 30 项技能，请在员工配置中调整');
  if (isAvailable && !skillIds.every(isAvailable)) throw new Error('技能未安装或已停用，请更新员工技能配置');

  // A known workflow is refused too when it is not the one of the role.
  if (!workflow || workflow.id !== role.workflowId) throw new Error('工作流与当前岗位不兼容');
  if (typeof projectSkillsEnabled !== 'boolean') throw new Error('项目技能配置不合法');
  return {
    skillIds,
    workflowId: workflow.id,
    projectSkillsEnabled,
    memory: checkedMemory(memory),
    knowledge: checkedKnowledge(knowledge),
  };
}

function isSkillId(id: unknown): id is string {
  return typeof id === 'string' && SKILL_ID.test(id);
}

/** An official skill is installed as a global one, and is known by its own id. */
function withOfficialId(id: string): string {
  // "global:test-strategy" becomes "test-strategy", while "global:my-skill" keeps its prefix
  // because it is not official.
  const slug = id.replace(/^global:/, '');
  return officialSkills.has(slug) ? slug : id;
}

function checkedMemory(memory: unknown): EmployeeMemory {
  if (isRecord(memory)) {
    const { enabled, limit } = memory;
    // Refuses 2.5, NaN and the text "5". Both fields must be given, since defaults replace only
    // the memory settings as a whole.
    const inRange = typeof limit === 'number' && Number.isInteger(limit) && limit >= 1 && limit <= 10;
    if (typeof enabled === 'boolean' && inRange) return { enabled, limit };
  }
  throw new Error('记忆条数须为 1 至 10');
}

function checkedKnowledge(knowledge: unknown): Record<string, string[]> {
  if (!isRecord(knowledge) || Object.keys(knowledge).length > MAX_KNOWLEDGE_WORKSPACES) {
    throw new Error('知识来源配置不合法');
  }
  const entries = Object.entries(knowledge).map(([workspaceId, paths]) => {
    const accepted =
      workspaceId.trim() !== '' &&
      Array.isArray(paths) &&
      paths.length <= MAX_KNOWLEDGE_FILES &&
      paths.every(isKnowledgePath);
    if (!accepted) throw new Error('知识来源须为项目内的 Markdown 或文本相对路径，每个项目最多 5 份');
    // Blanks and duplicates go after the count was checked, so six paths are refused even if two
    // are equal.
    return [workspaceId, [...new Set(paths.map((path) => path.trim()))]];
  });
  return Object.fromEntries(entries);
}

function isKnowledgePath(path: unknown): path is string {
  // Looks at the untrimmed text, so a line break at either end is refused rather than trimmed
  // away.
  if (typeof path !== 'string' || path.length > MAX_PATH_LENGTH || /[\r\n\0]/.test(path)) return false;
  // Check the path as it will be stored: leading blanks could hide an absolute path.
  const stored = path.trim();
  // "docs/guide.md" passes; "/guide.md", "C:guide.md" and "docs/../guide.md" do not. Only a whole
  // ".." segment counts, so "a..b.md" is accepted. Both kinds of slash are tested on every
  // platform.
  return /\.(md|txt)$/i.test(stored) && !/^([/\\]|[a-z]:)/i.test(stored) && !stored.split(/[/\\]/).includes('..');
}
