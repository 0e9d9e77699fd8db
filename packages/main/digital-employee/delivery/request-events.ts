import type { WorkItem, WorkItemDetail } from '@velmor/shared/digital-employee/work-item';
import type { WorkItemStore } from '../store/work-item-store.ts';

/** Events that name a commit which the item's request is known to hold. */
export const REQUEST_EVENTS = [
  'merge_request.created',
  'merge_request.updated',
  'merge_request.found',
  'merge_request.terminal',
];

/** The item's `latestCommitSha` does not tell, because it is stored before the commit is pushed. */
export function commitInRequest(store: WorkItemStore, { id, currentExecutionId }: WorkItem): string | undefined {
  const event = store.findLastEvent(id, ...REQUEST_EVENTS);
  const commit = event?.executionId === currentExecutionId && event.payload.commit;
  return typeof commit === 'string' ? commit : undefined;
}

/**
 * With what the next execution on the item's branch is compared. After a merge, only later commits are left to deliver. The
 * history does not tell which ones these are, because the request may have been squashed.
 */
export function startOfNextExecution(
  store: WorkItemStore,
  item: WorkItem,
): Pick<WorkItemDetail, 'baseCommitSha' | 'startedWithoutOrigin'> {
  const { baseCommitSha, startedWithoutOrigin } = item.detail;
  if (item.mrStatus !== 'merged') return { baseCommitSha, startedWithoutOrigin };
  const merged = commitInRequest(store, item) ?? item.latestCommitSha ?? baseCommitSha;
  return { baseCommitSha: merged, startedWithoutOrigin: undefined };
}
