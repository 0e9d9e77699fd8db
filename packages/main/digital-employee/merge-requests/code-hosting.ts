import type { MergeRequestInfo } from './merge-request-provider.ts';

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

/** Whether a service's answer gives an address that a window may open. */
export function isWebAddress(value: unknown): value is string {
  return typeof value === 'string' && /^https?:\/\//i.test(value) && URL.canParse(value);
}
