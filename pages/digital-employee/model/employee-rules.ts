import type { EmployeeListing, RoleListing } from '@velmor/shared/actions/digital-employee';
import type {
  CatalogSkill,
  EmployeeCapabilities,
  EmployeeInput,
  EmployeeRecord,
} from '@velmor/shared/digital-employee/employee';
import { compareTexts } from './compare-texts.ts';

export type WorkspaceCapabilities = EmployeeListing['workspaceCapabilities'];

/** The values of the employee form. A new employee has no id. */
export type EmployeeDraft = EmployeeInput & { capabilities: EmployeeCapabilities };

const DEFAULT_WORKFLOW = 'software-bug-fix-v1';
const DEFAULT_SKILL_LIMIT = 30;

/** Adds the missing fields to an answer that contains only employees and roles. */
export function readEmployeeListing(
  data: Pick<EmployeeListing, 'items' | 'roles'> & Partial<EmployeeListing>,
): EmployeeListing {
  const { items, roles, workspaceCapabilities = {}, limits } = data;
  const skills = data.skills ?? roles.flatMap((role) => role.skills.map((skill) => ({ ...skill, version: '' })));
  return { items, roles, skills, workspaceCapabilities, limits: limits ?? { skillsPerEmployee: DEFAULT_SKILL_LIMIT } };
}

/** A workspace that the host has not checked yet counts as a git repository. */
export function isGitWorkspace(capabilities: WorkspaceCapabilities, workspaceId: string): boolean {
  return capabilities[workspaceId]?.isGitRepository !== false;
}

export function defaultEmployeeConfig(role: RoleListing | undefined): EmployeeCapabilities {
  return {
    skillIds: role?.skills.map(({ id }) => id) ?? [],
    workflowId: role?.workflowId ?? DEFAULT_WORKFLOW,
    projectSkillsEnabled: false,
    memory: { enabled: true, limit: 5 },
    knowledge: {},
  };
}

export function draftOfEmployee(employee: EmployeeRecord, roles: readonly RoleListing[]): EmployeeDraft {
  const { id, roleId, name, description, enabled, workspaceIds } = employee;
  const capabilities: EmployeeCapabilities | undefined = employee.capabilities;
  return {
    id,
    roleId,
    name,
    description,
    enabled,
    workspaceIds: [...workspaceIds],
    capabilities: capabilities ?? defaultEmployeeConfig(roles.find((role) => role.id === roleId)),
  };
}

export function draftOfNewEmployee(role: RoleListing): EmployeeDraft {
  return {
    roleId: role.id,
    name: '',
    description: role.description ?? '',
    enabled: true,
    workspaceIds: [],
    capabilities: defaultEmployeeConfig(role),
  };
}

/** The values to save. Documents are included only for the bound workspaces, and without blank lines. */
export function employeeInputOf(draft: EmployeeDraft): EmployeeDraft {
  const knowledge = Object.entries(draft.capabilities.knowledge)
    .filter(([workspaceId]) => draft.workspaceIds.includes(workspaceId))
    .map(([workspaceId, paths]) => [workspaceId, paths.map((path) => path.trim()).filter(Boolean)]);
  return { ...draft, capabilities: { ...draft.capabilities, knowledge: Object.fromEntries(knowledge) } };
}

export interface SkillChoice extends Pick<CatalogSkill, 'id' | 'name' | 'description'> {
  /** Whether a chosen skill has been removed or switched off since. */
  missing: boolean;
}

/** The skills of the catalogue, and after them the chosen ones that it no longer contains. */
export function skillChoices(skills: readonly CatalogSkill[], chosen: readonly string[]): SkillChoice[] {
  const known = new Set(skills.map(({ id }) => id));
  return [
    ...skills.map(({ id, name, description }) => ({ id, name, description, missing: false })),
    ...[...new Set(chosen)]
      .filter((id) => !known.has(id))
      .map((id) => ({ id, name: id.replace(/^global:/, ''), description: '', missing: true })),
  ];
}

/** In the order in which they were created. */
export function withSavedEmployee(employees: readonly EmployeeRecord[], saved: EmployeeRecord): EmployeeRecord[] {
  return [...employees.filter(({ id }) => id !== saved.id), saved].sort(
    (a, b) => compareTexts(a.createdAt, b.createdAt) || compareTexts(a.id, b.id),
  );
}
