import type { EmployeeCapabilities, EmployeeRole, EmployeeTool, EmployeeWorkflow, SkillSnapshot } from './employee.ts';
import type { ProjectEmployeeConfig } from './project-config.ts';

export interface ProjectSkill {
  name: string;
  /** The absolute path of its SKILL.md. */
  path: string;
  instruction: string;
  /** Absent in old snapshots, which are shown by their instruction alone. */
  skill?: SkillSnapshot;
}

/** A text of the project that is part of the prompt. */
export interface KnowledgeSource {
  path: string;
  content: string;
}

/** What an employee knows and may do in one execution, frozen when that begins. */
export interface EmployeeContextSnapshot {
  version: 1;
  /** The work item has not run yet. */
  preview?: true;
  /** Set only in a preview: the skills that are not installed yet. */
  pendingSkillIds?: string[];
  employee: EmployeeRole;
  config: ProjectEmployeeConfig;
  instance?: { id: string; agentId: string; name: string; description: string };
  skills: SkillSnapshot[];
  projectSkills: ProjectSkill[];
  warnings: string[];
  capabilities: EmployeeCapabilities;
  knowledge: KnowledgeSource[];
  workflow: EmployeeWorkflow;
  workflowSkill?: SkillSnapshot;
  tools: EmployeeTool[];
}
