/** The records of digital employees and of what they can do. */

export interface SkillPackageFile {
  /** Relative to the skill's folder, with "/" separators. */
  path: string;
  base64: string;
  executable: boolean;
}

export interface SkillPackage {
  name: string;
  /** SHA-256 of the files, in lower-case hex. */
  hash: string;
  files: SkillPackageFile[];
}

/** A skill as it was when a run froze it. */
export interface SkillSnapshot {
  id: string;
  name: string;
  description: string;
  version: string;
  /** The text of its SKILL.md. */
  instruction: string;
  /** Absent in old snapshots, which are shown by their instruction alone. */
  package?: SkillPackage;
}

/** A skill that employees can be given. */
export interface CatalogSkill {
  id: string;
  name: string;
  description: string;
  /** "" while it is not installed. */
  version: string;
  source: 'official' | 'global';
  installed: boolean;
}

/** Describes what a run may do, for the prompt and the pages. */
export interface EmployeeTool {
  id: string;
  name: string;
  version: string;
  kind: 'adapter' | 'builtin';
  description: string;
  permissions: string[];
}

export interface WorkflowNode {
  id: string;
  name: string;
  kind: 'action' | 'approval' | 'terminal';
  skills: string[];
  tools: string[];
}

export interface EmployeeWorkflow {
  id: string;
  version: string;
  skill: string;
  name: string;
  description: string;
  nodes: WorkflowNode[];
}

export interface EmployeeRole {
  id: string;
  version: string;
  name: string;
  description: string;
  taskTypes: string[];
  skills: string[];
  tools: string[];
  workflowId: string;
}

export interface EmployeeCapabilities {
  /** Ids of official skills, or "global:" and the folder of an installed one. */
  skillIds: string[];
  workflowId: string;
  /** Whether the project's own skills join a run. */
  projectSkillsEnabled: boolean;
  /** Whether prompts contain experience from earlier work, and how much. */
  memory: EmployeeMemory;
  /** Workspace id → relative paths of texts that are part of every prompt there. */
  knowledge: Record<string, string[]>;
}

export interface EmployeeMemory {
  enabled: boolean;
  /** 1 to 10. */
  limit: number;
}

export interface EmployeeRecord {
  id: string;
  /** The agent that runs its sessions. */
  agentId: string;
  /** Fixed for the employee's life. */
  roleId: string;
  name: string;
  description: string;
  /** A disabled employee cannot take work. */
  enabled: boolean;
  workspaceIds: string[];
  createdAt: string;
  updatedAt: string;
  capabilities: EmployeeCapabilities;
}

export interface EmployeeInput {
  /** Absent for a new employee. */
  id?: string;
  roleId: string;
  name: string;
  description: string;
  enabled: boolean;
  workspaceIds: string[];
  /** An update without them keeps the stored ones. */
  capabilities?: Partial<EmployeeCapabilities>;
}
