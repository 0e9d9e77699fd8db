import type { DeliveryStatus } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem, WorkItemEvent, WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import type { Logger } from '../../core/base/host-logger.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { subjectOf, type WorkItemPatch, type WorkItemStore } from '../store/work-item-store.ts';

const ACCEPTANCE = { COMPLETED: 'passed', BLOCKED: 'blocked' } as const;

/** What is stored in one transaction with a change of an item's status. */
export interface StatusChange {
  /** The session, or who has acted in its place. */
  actorId: string;
  actorType?: WorkItemEvent['actorType'];
  /** Stored with the change of the status. */
  reason: Record<string, unknown>;
  /** The item's other fields. */
  patch?: WorkItemPatch;
  /** The new status in the item's delivery record, if it has one. */
  delivery?: DeliveryStatus;
  /** An event beside that of the status. */
  event?: { type: string; payload: Record<string, unknown> };
}

interface EndNeeds {
  getWorkItemStore: () => WorkItemStore;
  learnings: Pick<CapabilityLearnings, 'captureCapabilityLearning'>;
  log: Logger;
}

/** Blocks an item. The user reads the message, and can continue the item. */
export function blockItem(store: WorkItemStore, item: WorkItem, message: string, change: StatusChange): void {
  changeStatus(store, item, 'BLOCKED', { ...change, patch: { ...change.patch, error: message } });
}

/** Ends an item and its delivery, and learns from it unless its work was turned down. */
export function endItem(
  { getWorkItemStore, learnings, log }: EndNeeds,
  item: WorkItem,
  status: 'COMPLETED' | 'MERGED' | 'CLOSED',
  change: Omit<StatusChange, 'delivery'>,
): void {
  const delivery = status === 'CLOSED' ? 'BLOCKED' : 'COMPLETED';
  changeStatus(getWorkItemStore(), item, status, { ...change, delivery, patch: { ...change.patch, error: null } });
  if (status !== 'CLOSED') captureLearningQuietly({ learnings, log }, item.id);
}

export function changeStatus(store: WorkItemStore, item: WorkItem, to: WorkItemStatus, change: StatusChange): void {
  const { actorId, actorType = 'system', reason, patch = {}, delivery, event } = change;
  store.transaction(() => {
    store.update(item.id, patch);
    if (delivery) markDeliveryStatus(store, item.id, delivery);
    if (event) {
      const { type: eventType, payload } = event;
      const statuses = { fromStatus: item.status, toStatus: to };
      store.appendEvent({ ...subjectOf(item), ...statuses, eventType, actorType, actorId, payload });
    }
    store.setStatus(item.id, to, actorType, actorId, reason);
  });
}

/** Only logs a failure: an item is finished whether or not something can be learned from it. */
export function captureLearningQuietly({ learnings, log }: Pick<EndNeeds, 'learnings' | 'log'>, id: string): void {
  try {
    learnings.captureCapabilityLearning(id);
  } catch (error) {
    log.warn(`[DigitalEmployee] capability learning capture failed item=${id}`, error);
  }
}

function markDeliveryStatus(store: WorkItemStore, id: string, status: DeliveryStatus): void {
  const detail = store.findById(id)?.detail;
  // A record that was just made with this status says itself whether it is complete.
  if (!detail?.delivery || detail.delivery.status === status) return;
  const acceptance = status === 'COMPLETED' || status === 'BLOCKED' ? ACCEPTANCE[status] : 'manual_review';
  const delivery = {
    ...detail.delivery,
    status,
    updatedAt: new Date().toISOString(),
    acceptance: { ...detail.delivery.acceptance, status: acceptance },
  } as const;
  store.update(id, { detail: { ...detail, delivery } });
}
