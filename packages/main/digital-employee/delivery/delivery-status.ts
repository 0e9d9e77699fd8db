import type { DeliveryRecord, DeliveryStatus } from '@velmor/shared/digital-employee/delivery';
import type { Logger } from '../../core/base/host-logger.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';

const ACCEPTANCE = { COMPLETED: 'passed', BLOCKED: 'blocked' } as const;

/** Updates the status in the item's delivery record, if it has one. */
export function markDeliveryStatus(store: WorkItemStore, id: string, status: DeliveryStatus): void {
  const detail = store.findById(id)?.detail;
  if (!detail?.delivery) return;
  const acceptance = status === 'COMPLETED' || status === 'BLOCKED' ? ACCEPTANCE[status] : 'manual_review';
  const delivery: DeliveryRecord = {
    ...detail.delivery,
    status,
    updatedAt: new Date().toISOString(),
    acceptance: { ...detail.delivery.acceptance, status: acceptance },
  };
  store.update(id, { detail: { ...detail, delivery } });
}

/** Only logs a failure: an item is finished whether or not something can be learned from it. */
export function captureLearningQuietly(
  learnings: Pick<CapabilityLearnings, 'captureCapabilityLearning'>,
  log: Logger,
  id: string,
): void {
  try {
    learnings.captureCapabilityLearning(id);
  } catch (error) {
    log.warn(`[DigitalEmployee] capability learning capture failed item=${id}`, error);
  }
}
