/*
 * Turns the final state of a merge request into status changes of its item. Without a regression
 * to run, endItem does this in one step. With one, the item is stored as MERGED and then
 * VERIFYING, and the regression takes over from there.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { Logger } from '../../core/base/host-logger.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { hasRegression } from '../context/regression-config.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { mergeRequestFields } from '../merge-requests/merge-request-fields.ts';
import type { MergeRequestInfo } from '../merge-requests/merge-request-provider.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { changeStatus, endItem, type StatusChange } from './end-item.ts';
import type { MergedRegression } from './merged-regression.ts';

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: Pick<EmployeeContexts, 'workItemEmployeeContext'>;
  regression: Pick<MergedRegression, 'runMergedRegression'>;
  learnings: Pick<CapabilityLearnings, 'captureCapabilityLearning'>;
  log: Logger;
}

/**
 * Ends an item whose merge request was merged or closed before the item could follow it, whatever its worktree holds.
 * Completes after the regression, if there is one.
 */
export async function endWithRequest(
  needs: Needs,
  item: WorkItem,
  request: MergeRequestInfo,
  { actorId, reason, event }: Pick<StatusChange, 'actorId' | 'reason' | 'event'>,
): Promise<void> {
  // Any status but 'merged' counts as closed, so a request that is still open would end the item
  // as CLOSED.
  const isMerged = request.status === 'merged';
  const end = { actorId, actorType: 'integration', reason, event, patch: mergeRequestFields(request) } as const;
  if (!isMerged || !hasRegression(item, needs.contexts)) {
    const delivery = isMerged ? 'COMPLETED' : 'BLOCKED';
    endItem(needs, item, isMerged ? 'MERGED' : 'CLOSED', { ...end, delivery });
    return;
  }
  const store = needs.getWorkItemStore();
  store.transaction(() => {
    // This path bypasses endItem, so it clears the former error itself. Only this change carries
    // the event, which would otherwise be stored twice.
    changeStatus(store, item, 'MERGED', { ...end, patch: { ...end.patch, error: null } });
    const next = { actorId, reason: { reason: 'terminal_mr_regression' }, delivery: 'VERIFYING' } as const;
    changeStatus(store, item, 'VERIFYING', next);
  });
  // Runs after the transaction, whose callback is synchronous. A rejection here reaches the caller
  // but doesn't undo the stored changes.
  await needs.regression.runMergedRegression(item.id, actorId);
}
