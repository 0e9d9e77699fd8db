import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { trimmedText } from '../../core/base/json-texts.ts';
import { blockItem } from '../delivery/end-item.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';

/** Why an item is blocked by a run that ended without a result. */
const ENDED_WITHOUT_RESULT = new Map<unknown, string>([
  ['failed', '关联 Session 执行失败，请继续执行后重试'],
  ['interrupted', '关联 Session 执行已中断'],
]);

/** Reads whether a session runs. A session without a status has never run. */
export function sessionActivityState(session: unknown): 'busy' | 'idle' | 'unknown' {
  if (!isRecord(session)) return 'unknown';
  const type = isRecord(session.status) ? session.status.type : session.status;
  if (type === 'busy' || type === 'preparing') return 'busy';
  if (type === 'idle' || type === 'completed') return 'idle';
  const { completed } = fieldsOf(session.time);
  return Number(completed) > 0 || trimmedText(completed) ? 'idle' : 'unknown';
}

/** The text for the user when a run did not complete; undefined when it did. */
export function failureOfRun(outcome: unknown): string | undefined {
  return ENDED_WITHOUT_RESULT.get(outcome);
}

export function sessionErrorMessage(payload: Record<string, unknown>): string | undefined {
  const error = fieldsOf(fieldsOf(payload.properties).error);
  // The server's own message is for the log. The pages have a text for this case.
  if (error.name === 'MessageAbortedError') return failureOfRun('interrupted');
  return trimmedText(fieldsOf(error.data).message) || trimmedText(error.message) || undefined;
}

export function isIdleEvent(type: unknown, properties: unknown): boolean {
  return type === 'session.idle' || (type === 'session.status' && statusTypeOf(properties) === 'idle');
}

export function statusTypeOf(properties: unknown): unknown {
  return fieldsOf(fieldsOf(properties).status).type;
}

/** Blocks an item that still waits for its session. */
export function markRootSessionDeleted(store: WorkItemStore, id: string, sessionId: string): void {
  const item = store.findById(id);
  if (!item || !isWaitingForSession(item)) return;
  const message = '关联 Session 已删除，任务执行已中断';
  blockItem(store, item, message, {
    actorId: sessionId,
    actorType: 'integration',
    reason: { reason: 'root_session_deleted', message },
    event: { type: 'work_item.session_deleted', payload: { sessionId, message } },
  });
}

export function isRootSessionDeleted(store: WorkItemStore, { id, rootSessionId }: WorkItem): boolean {
  const deletion = store.findLastEvent(id, 'session.deleted');
  return deletion !== null && deletion.actorId === rootSessionId;
}

export function isWaitingForSession({ status }: WorkItem): boolean {
  return status === 'RUNNING' || status === 'SETTLING';
}
