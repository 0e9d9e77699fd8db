import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { WorkItemStore } from '../store/work-item-store.ts';

/** Events that name a commit which the item's request is known to hold. */
export const REQUEST_EVENTS = ['merge_request.created', 'merge_request.updated', 'merge_request.found'];

/** The item's `latestCommitSha` does not tell, because it is stored before the commit is pushed. */
export function commitInRequest(store: WorkItemStore, { id, currentExecutionId }: WorkItem): string | undefined {
  const event = store.findLastEvent(id, ...REQUEST_EVENTS);
  return event?.executionId === currentExecutionId ? String(event.payload.commit) : undefined;
}
