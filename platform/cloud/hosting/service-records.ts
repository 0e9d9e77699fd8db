// Converts a merge request into the format of each service.
import type { MergeRequest } from './merge-requests.ts';

/**
 * Keyed by the stored pipeline value. A running check has no conclusion yet, so only its `state`
 * says "PENDING".
 */
const GITHUB_CHECKS = {
  success: { conclusion: 'SUCCESS', state: 'SUCCESS' },
  failed: { conclusion: 'FAILURE', state: 'FAILURE' },
  running: { conclusion: '', state: 'PENDING' },
};

/**
 * Branches are stored by short name and written as full refs: "velmor/a" becomes
 * "refs/heads/velmor/a".
 */
export function cnbRecord({ number, title, description, source, target, state, conflict, pipeline }: MergeRequest) {
  return {
    number,
    title,
    body: description,
    head: { ref: `refs/heads/${source}` },
    base: { ref: `refs/heads/${target}` },
    state,
    is_merged: state === 'merged',
    mergeable: !conflict,
    pipeline_status: pipeline,
  };
}

export function gitlabRecord(request: MergeRequest, origin: string) {
  const { number, title, description, target, state, commit, conflict, pipeline, updatedAt } = request;
  // No merge time is stored, so `merged_at` is the time of the last change and moves if a merged
  // request is changed again. Without a pipeline, `head_pipeline` stays null.
  return {
    iid: number,
    title,
    description,
    web_url: pageAddress(request, origin),
    target_branch: target,
    state: state === 'open' ? 'opened' : state,
    sha: commit ?? null,
    merged_at: state === 'merged' ? new Date(updatedAt).toISOString() : null,
    detailed_merge_status: conflict ? 'conflict' : 'mergeable',
    head_pipeline: pipeline && { status: pipeline },
  };
}

/** The output format of the program `gh`. */
export function githubRecord(request: MergeRequest, origin: string) {
  const { number, target, state, commit, conflict, pipeline } = request;
  // Here a missing commit is an empty string and a missing pipeline an empty list, where the
  // GitLab record has null for both.
  return {
    number,
    url: pageAddress(request, origin),
    baseRefName: target,
    state: state.toUpperCase(),
    headRefOid: commit ?? '',
    mergeStateStatus: conflict ? 'DIRTY' : 'CLEAN',
    statusCheckRollup: pipeline ? [GITHUB_CHECKS[pipeline]] : [],
  };
}

/**
 * The number is enough without the project, since numbers are counted through all projects.
 */
function pageAddress({ number }: MergeRequest, origin: string): string {
  return `${origin}/merge-requests/${number}`;
}
