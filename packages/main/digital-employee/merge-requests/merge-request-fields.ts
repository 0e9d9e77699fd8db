import type { MergeRequestInfo } from './merge-request-provider.ts';

/** The fields in which a work item stores its merge request. */
export function mergeRequestFields(request: MergeRequestInfo) {
  const { id, url, status, pipelineStatus, reviewStatus, targetBranch } = request;
  return {
    mrId: id,
    mrUrl: url,
    mrStatus: status,
    pipelineStatus,
    reviewStatus,
    ...(targetBranch && { targetBranch }),
  };
}
