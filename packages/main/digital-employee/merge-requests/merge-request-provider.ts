import { existsSync } from 'node:fs';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';

/** A merge request as the code-hosting service reports it. */
export interface MergeRequestInfo {
  id: string;
  url: string;
  status: 'open' | 'merged' | 'closed' | 'conflict' | 'unknown';
  pipelineStatus: string | null;
  reviewStatus: string | null;
  /** The last commit of the request's branch, which for a merged request is the last one that was merged. */
  headCommit?: string;
  /** The branch into which it is to be merged. A reviewer may have changed it. */
  targetBranch?: string;
}

const STATES: unknown[] = ['open', 'merged', 'closed', 'conflict', 'unknown'] satisfies MergeRequestInfo['status'][];

/** Thrown when no further attempt can deliver the work, because the item has to be continued first. */
export class UndeliverableError extends Error {}

/**
 * Thrown when a service or one of the project's checks refuses the work. A first refusal may have a cause that passes. The
 * second one in a row makes the work undeliverable.
 */
export class RefusedError extends Error {
  /** @param advice What the user reads before the reason when the item is blocked. */
  constructor(
    reason: string,
    readonly advice: string,
  ) {
    super(reason);
  }
}

/** Brings a task branch into a merge request. Every failure has a text that the user may read. */
export interface MergeRequestProvider {
  /** The request of the item's branch, whatever its state; null when there is none. */
  findByWorkItem(item: WorkItem): Promise<MergeRequestInfo | null>;
  /** Throws an `UndeliverableError` when the remote branch has somebody else's commits. */
  push(item: WorkItem): Promise<void>;
  /** Pushes the branch first. */
  create(item: WorkItem, title: string, description: string): Promise<MergeRequestInfo>;
  /** The present state of the item's request. */
  sync(item: WorkItem): Promise<MergeRequestInfo | null>;
  /** What reviewers and pipelines say about the request, as the project's own tool words it. */
  readContext?(item: WorkItem): Promise<unknown>;
}

/** Like `sync`, but also works after the item's worktree was deleted, because the project has the same origin. */
export function readRequestState(provider: MergeRequestProvider, item: WorkItem): Promise<MergeRequestInfo | null> {
  const { worktreePath, workspacePathSnapshot } = item;
  const isGone = worktreePath && !existsSync(worktreePath);
  return provider.sync(isGone ? { ...item, worktreePath: workspacePathSnapshot } : item);
}

/** Whether a request with this status takes no more commits. */
export function hasEnded(status: string | null | undefined): status is 'merged' | 'closed' {
  return status === 'merged' || status === 'closed';
}

export function isRequestStatus(status: unknown): status is MergeRequestInfo['status'] {
  return STATES.includes(status);
}

/** For a project that wants no merge requests. */
export const unconfiguredProvider: MergeRequestProvider = {
  findByWorkItem: async () => null,
  sync: async () => null,
  push: async () => refuse(),
  create: async () => refuse(),
};

function refuse(): never {
  throw new Error('未配置 MR Provider。请在项目的 .velmor/digital-employee.json 中设置 mrProvider');
}
