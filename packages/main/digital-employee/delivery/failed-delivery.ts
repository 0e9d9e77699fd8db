import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { REQUEST_EVENTS } from './request-events.ts';

const FAILED = ['work_item.settlement_failed', 'merge_request.retry_failed'];
const DELIVERED = [...REQUEST_EVENTS, 'work_item.report_completed'];

/**
 * For the employee's next prompt: what stopped the last delivery, which only the employee can put right. Empty when
 * something was delivered since.
 */
export function failedDeliveryBlock(store: WorkItemStore, { id, currentExecutionId }: WorkItem): string {
  const last = store.findLastEvent(id, ...FAILED, ...DELIVERED);
  const isOpen = last && FAILED.includes(last.eventType) && last.executionId === currentExecutionId;
  return isOpen ? `上次未能交付的原因：${last.payload.message}` : '';
}
