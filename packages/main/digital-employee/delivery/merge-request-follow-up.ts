import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { messageOf } from '../../core/base/error-message.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { hasRegression } from '../context/regression-config.ts';
import { mergeRequestFields } from '../merge-requests/merge-request-fields.ts';
import { hasEnded, type MergeRequestInfo, readRequestState } from '../merge-requests/merge-request-provider.ts';
import type { MergeRequestProviders } from '../merge-requests/merge-request-providers.ts';
import { currentStateOf, type WorkItemPatch, type WorkItemStore } from '../store/work-item-store.ts';
import { changeStatus } from './end-item.ts';
import { ItemQueue } from './item-queue.ts';
import type { MergedRegression } from './merged-regression.ts';
import type { Settlement } from './settlement.ts';

/** Each item starts several programs and requests. */
const ITEMS_AT_ONCE = 8;

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: Pick<EmployeeContexts, 'workItemEmployeeContext'>;
  mergeRequests: Pick<MergeRequestProviders, 'mergeRequestProviderFor'>;
  settlement: Pick<Settlement, 'settleWorkItem'>;
  regression: Pick<MergedRegression, 'endWithRequest' | 'runMergedRegression'>;
  /** Shared with the settlement: a request is never read while its item settles. */
  inFlight: Set<string>;
}

/** Creates the requests that could not be created at once, and follows the open ones to their end. */
export class MergeRequestFollowUp {
  private readonly queue = new ItemQueue(ITEMS_AT_ONCE);

  constructor(private readonly needs: Needs) {}

  /** Completes when all items have been looked at. The failure of one does not stop the others. */
  async syncMergeRequests(): Promise<void> {
    const store = this.needs.getWorkItemStore();
    const pending = store.listIdsByStatus('MR_PENDING');
    const open = [...store.listIdsByStatus('REVIEW_REQUIRED'), ...store.listIdsByStatus('BLOCKED')];
    await Promise.allSettled([
      ...pending.map((id) => this.queue.run(id, () => this.createPendingRequest(id))),
      ...open.map((id) => this.queue.run(id, () => this.syncRequest(id))),
    ]);
  }

  /** For the user, who reads why it failed. */
  async retryMergeRequest(id: string): Promise<void> {
    const store = this.needs.getWorkItemStore();
    const item = store.findById(id);
    if (!item) throw new Error(`WorkItem not found: ${id}`);
    if (item.status !== 'MR_PENDING') {
      throw new Error(`只有 MR_PENDING 任务可以重试创建 MR，当前状态：${item.status}`);
    }
    // Under way already, with a push that may take minutes. The error is that of the attempt before.
    if (this.needs.inFlight.has(id)) return;
    await this.needs.settlement.settleWorkItem(id, item.rootSessionId ?? 'manual-retry');
    const settled = store.findById(id);
    const isStopped = settled?.status === 'MR_PENDING' || settled?.status === 'BLOCKED';
    if (isStopped && settled.error) throw new Error(settled.error);
  }

  private async createPendingRequest(id: string): Promise<void> {
    const item = this.needs.getWorkItemStore().findById(id);
    if (!item?.latestCommitSha) return;
    await this.needs.settlement.settleWorkItem(id, item.rootSessionId ?? 'recovery');
  }

  private async syncRequest(id: string): Promise<void> {
    const { inFlight, mergeRequests } = this.needs;
    if (inFlight.has(id)) return;
    inFlight.add(id);
    let item: WorkItem | null = null;
    try {
      item = this.underReview(id);
      if (!item) return;
      const request = await readRequestState(mergeRequests.mergeRequestProviderFor(item), item);
      const current = this.underReview(id, item);
      if (!request || !current) return;
      // What has stopped the item is still to be dealt with, whatever becomes of the request.
      if (current.status === 'BLOCKED')
        updateIfChanged(this.needs.getWorkItemStore(), current, mergeRequestFields(request));
      else this.follow(current, request);
    } catch (error) {
      const current = item && this.underReview(id, item);
      if (current && current.status !== 'BLOCKED') this.recordFailure(current, messageOf(error));
    } finally {
      inFlight.delete(id);
    }
  }

  private follow(item: WorkItem, request: MergeRequestInfo): void {
    const { contexts, regression } = this.needs;
    const store = this.needs.getWorkItemStore();
    const { id, url, status } = request;
    const patch = { ...mergeRequestFields(request), error: null };
    if (!hasEnded(status)) {
      updateIfChanged(store, item, patch);
      return;
    }
    const event = { type: 'merge_request.status_synced', payload: { id, url, status } };
    const change = { actorId: actorOf(item), reason: { mrStatus: status, mrId: id }, event };
    if (status === 'closed' || !hasRegression(item, contexts)) {
      void regression.endWithRequest(item, request, change);
      return;
    }
    changeStatus(store, item, 'VERIFYING', { ...change, actorType: 'integration', patch, delivery: 'VERIFYING' });
    void regression.runMergedRegression(item.id, change.actorId);
  }

  private recordFailure(item: WorkItem, message: string): void {
    const store = this.needs.getWorkItemStore();
    updateIfChanged(store, item, { error: message });
    // The request is read every few seconds; the same reason again tells nothing.
    if (store.findLastEvent(item.id, 'merge_request.sync_failed')?.payload.message === message) return;
    store.appendEvent({
      ...currentStateOf(item),
      eventType: 'merge_request.sync_failed',
      actorType: 'system',
      actorId: actorOf(item),
      payload: { message },
    });
  }

  /** The item, unless its request has ended or something else has moved it on since `before`. */
  private underReview(id: string, before?: WorkItem): WorkItem | null {
    const item = this.needs.getWorkItemStore().findById(id);
    if (!item?.mrUrl) return null;
    if (item.status !== 'REVIEW_REQUIRED' && (item.status !== 'BLOCKED' || hasEnded(item.mrStatus))) return null;
    return before && before.currentExecutionId !== item.currentExecutionId ? null : item;
  }
}

/** Open requests are read every few seconds, and a write of an item is large. */
function updateIfChanged(store: WorkItemStore, item: WorkItem, fields: WorkItemPatch): void {
  const stored = new Map<string, unknown>(Object.entries(item));
  if (Object.entries(fields).some(([field, value]) => stored.get(field) !== value)) store.update(item.id, fields);
}

function actorOf(item: WorkItem): string {
  return item.rootSessionId ?? 'recovery';
}
