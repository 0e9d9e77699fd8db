import { type MergeRequestInfo, RefusedError } from './merge-request-provider.ts';

/** Answers that stay the same until somebody changes the request, the project or the user's rights. */
const LASTING_REFUSALS = [400, 403, 404, 422];

/** Asks for the merge requests between a task branch and its target. */
export interface BranchQuery {
  project: string;
  branch: string;
  /** Null for any. */
  target: string | null;
  /** Which merged and closed requests count too. "recent" may leave out old ones. */
  ended: 'none' | 'recent' | 'all';
}

export interface RequestProposal {
  project: string;
  branch: string;
  target: string;
  title: string;
  description: string;
}

/** A service that holds merge requests. */
export interface CodeHosting {
  find(query: BranchQuery): Promise<MergeRequestInfo | null>;
  create(proposal: RequestProposal): Promise<MergeRequestInfo>;
}

/** The error for a merge request that the service did not open. */
export function creationFailure(reason: string, status: number): Error {
  return LASTING_REFUSALS.includes(status) ? creationRefusal(reason) : new Error(reason);
}

export function creationRefusal(reason: string): RefusedError {
  return new RefusedError(reason, '代码托管服务拒绝创建 MR。请处理以下原因后继续执行');
}

/** Whether a service's answer gives an address that a window may open. */
export function isWebAddress(value: unknown): value is string {
  return typeof value === 'string' && /^https?:\/\//i.test(value) && URL.canParse(value);
}
