import type { MergeRequestInfo } from './merge-request-provider.ts';

/** A request as an item's fields hold it. */
export function mergeRequestFields({ id, url, status, pipelineStatus, reviewStatus }: MergeRequestInfo) {
  return { mrId: id, mrUrl: url, mrStatus: status, pipelineStatus, reviewStatus };
}
