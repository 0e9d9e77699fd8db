import type { MergeRequestInfo } from './merge-request-provider.ts';

/** The fields in which a work item stores its merge request. */
export function mergeRequestFields({ id, url, status, pipelineStatus, reviewStatus }: MergeRequestInfo) {
  return { mrId: id, mrUrl: url, mrStatus: status, pipelineStatus, reviewStatus };
}
