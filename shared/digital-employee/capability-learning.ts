import type { SkillPackage } from './employee.ts';

export type LearningKind = 'skill' | 'workflow' | 'tool';
export type LearningStatus = 'candidate' | 'approved' | 'rejected';

/** Experience from a finished work item, for later prompts of the same employee and project. */
export interface CapabilityLearning {
  id: string;
  workspaceId: string;
  workspacePathSnapshot: string | null;
  employeeId: string;
  /** The type of the source item. */
  taskType: string;
  kind: LearningKind;
  title: string;
  /** 1 to 2000 characters. */
  content: string;
  status: LearningStatus;
  sourceWorkItemId: string;
  sourceExecutionId: string | null;
  evidence: Record<string, unknown>;
  fingerprint: string;
  useCount: number;
  lastUsedAt: string | null;
  createdAt: string;
  updatedAt: string;
  reviewedAt: string | null;
  version: number;
  /** Earlier contents, oldest first. */
  history: { version: number; content: string; changedAt: string }[];
}

/** The skill that contains the learnings for one prompt. */
export interface ProjectExperienceSkill {
  id: string;
  name: string;
  description: string;
  version: string;
  instruction: string;
  package: SkillPackage;
}
