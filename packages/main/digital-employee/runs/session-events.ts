/*
 * Turns the agent server's event stream into work item history and status changes. An event is
 * matched to an item by its session id, its folder is checked, and then the event is recorded and
 * applied in one transaction. A run that ends well moves the item to SETTLING and queues its
 * settlement; one that fails blocks the item with a reason. When an idle event lacks the outcome,
 * the session is read from the server, and the answer counts only if the item has not moved on.
 */
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import { realPathOf } from '@velmor/shared/real-path';
import type { StreamEnvelope } from '../../agent-server/events/global-sse.ts';
import type { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText, trimmedText } from '../../core/base/json-texts.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import { blockItem } from '../delivery/end-item.ts';
import type { Settlement } from '../delivery/settlement.ts';
import { assertWorktreeBinding, requireSessionDirectory } from '../project/worktree-binding.ts';
import { subjectOf, type WorkItemStore } from '../store/work-item-store.ts';
import {
  failureOfRun,
  isIdleEvent,
  isWaitingForSession,
  markRootSessionDeleted,
  sessionErrorMessage,
  statusTypeOf,
} from './session-state.ts';

/**
 * A piece of streamed text. Each run sends up to thirty a second, and every write to the database waits for the disk.
 */
const TEXT_PIECE = 'message.part.delta';

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  sessions: Pick<SessionApiClient, 'getSession'>;
  settlement: Pick<Settlement, 'settleWorkItem'>;
  log: Logger;
}

/** Records the events of the work items' sessions, and changes the items' statuses. */
export class SessionEvents {
  constructor(private readonly needs: Needs) {}

  handle({ directory, payload }: StreamEnvelope): void {
    const properties = fieldsOf(payload.properties);
    const sessionId = firstText(properties.sessionID, properties.sessionId, fieldsOf(properties.session).id);
    // Text pieces are dropped before the store is asked for an item, so they cost no database
    // access at all.
    if (!sessionId || payload.type === TEXT_PIECE) return;

    const store = this.needs.getWorkItemStore();
    const item = store.findBySessionId(sessionId);
    // Skips sessions that belong to no item, and those of an earlier execution, which must not
    // change the state of the current one.
    if (!item?.isCurrentExecution) return;
    // Only a null or undefined directory falls back to the payload. An empty string is kept and
    // then refused by the folder check.
    const folder = directory ?? (trimmedText(properties.directory) || trimmedText(fieldsOf(properties.info).directory));
    try {
      assertSessionFolder(item, folder);
    } catch (error) {
      const message = messageOf(error);
      // An item that no longer waits for its session, such as a completed one, keeps its status
      // even if the folder is wrong.
      if (isWaitingForSession(item)) {
        this.block(item, sessionId, message, { reason: 'session_execution_boundary_violation', message });
      }
      // Returning here keeps the refused event out of the item's history.
      return;
    }
    // The event and the status change it causes are stored together or not at all.
    store.transaction(() => {
      // The event type keeps only the last part of the payload's type: "message.part.updated"
      // becomes "session.updated", and an empty type becomes "session.event". The status is the
      // one from before the event is applied.
      store.appendEvent({
        ...subjectOf(item),
        eventType: `session.${trimmedText(payload.type).split('.').at(-1) || 'event'}`,
        actorType: 'integration',
        actorId: sessionId,
        fromStatus: item.status,
        payload,
        executionId: item.currentExecutionId,
      });
      this.apply(item, sessionId, payload);
    });
  }

  private apply(item: WorkItem, sessionId: string, payload: Record<string, unknown>): void {
    const { type, properties } = payload;
    if (type === 'session.deleted') {
      markRootSessionDeleted(this.needs.getWorkItemStore(), item.id, sessionId);
    } else if (type === 'session.status' && statusTypeOf(properties) === 'busy') {
      // Busy resumes only a blocked item. One in review stays there, although its session is
      // working.
      if (item.status === 'BLOCKED') this.resume(item, sessionId);
    } else if (isIdleEvent(type, properties)) {
      // The server may report one end twice, as session.idle and as an idle session.status. The
      // first moves the item to SETTLING, so the second stops here and queues no second
      // settlement.
      if (item.status !== 'RUNNING' && item.status !== 'BLOCKED') return;
      const { outcome } = fieldsOf(properties);
      // The question is not awaited, because the transaction around this call is synchronous. Its
      // failures are caught inside the method.
      if (outcome === undefined) void this.askForOutcome(item, sessionId);
      else this.endRun(item, sessionId, outcome);
    } else if (type === 'session.error' && isWaitingForSession(item)) {
      // The agent server repeats the turn, and its session stays busy until the outcome.
      if (typeof fieldsOf(properties).nextAttempt === 'number') return;
      const message = sessionErrorMessage(payload) ?? '关联 Session 执行失败';
      this.block(item, sessionId, message, { reason: 'session.error', message });
    }
  }

  private resume(item: WorkItem, sessionId: string): void {
    const store = this.needs.getWorkItemStore();
    // The old error is cleared first, so a running item does not go on showing why it was blocked.
    store.update(item.id, { error: null });
    const reason = { trigger: 'session.status.busy', recovery: true };
    store.setStatus(item.id, 'RUNNING', 'system', sessionId, reason);
  }

  /** Every run ends with an idle event, but only a completed run has a result to deliver. */
  private endRun(item: WorkItem, sessionId: string, outcome: unknown): void {
    const { settlement, log } = this.needs;
    const store = this.needs.getWorkItemStore();
    const message = failureOfRun(outcome);
    if (message) {
      // An error event has already given a more precise reason.
      const isExplained = item.status === 'BLOCKED' && item.error;
      // For example, an error event blocks the item with "It broke"; the failed idle event that
      // follows leaves that text in place.
      if (!isExplained) this.block(item, sessionId, message, { trigger: 'session.idle', message });
      return;
    }
    log.info(`[DigitalEmployee] session idle, settling work item=${item.id} session=${sessionId}`);
    // A blocked item can still complete its run, and its earlier error must not follow it into the
    // delivery.
    store.update(item.id, { error: null });
    store.setStatus(item.id, 'SETTLING', 'system', sessionId, { trigger: 'session.idle' });
    // Wait until the surrounding transaction has ended.
    queueMicrotask(() => void settlement.settleWorkItem(item.id, sessionId));
  }

  /** Asks the agent server how the run ended, when the idle event does not say it. */
  private async askForOutcome(before: WorkItem, sessionId: string): Promise<void> {
    try {
      const { sessions } = this.needs;
      const session = await sessions.getSession(before.workspaceId, sessionId, executionDirectory(before));
      const item = this.needs.getWorkItemStore().findById(before.id);
      // The item may have changed during the request. If an error event has blocked it meanwhile,
      // or a new execution has replaced the session, the answer is dropped.
      if (session && item?.rootSessionId === sessionId && item.status === before.status) {
        this.endRun(item, sessionId, session.outcome);
      }
    } catch (error) {
      // The recovery tick asks again.
      this.needs.log.warn(`[DigitalEmployee] active session recovery deferred item=${before.id}: ${messageOf(error)}`);
    }
  }

  private block(item: WorkItem, sessionId: string, message: string, reason: Record<string, unknown>): void {
    blockItem(this.needs.getWorkItemStore(), item, message, { actorId: sessionId, reason });
  }
}

/** A session must work in the folder of its item and nowhere else. */
function assertSessionFolder(item: WorkItem, reported: string): void {
  // An empty folder is refused here, before either of the comparisons below.
  const folder = requireSessionDirectory(reported);
  if (item.detail.executionMode !== 'workspace') {
    assertWorktreeBinding(item, folder);
    return;
  }
  const expected = executionDirectory(item);
  // Both sides are resolved to real paths, so a symbolic link to the expected folder still counts
  // as that folder. An item without an expected folder is refused.
  if (!expected || realPathOf(expected) !== realPathOf(folder)) {
    throw new Error(`Session 执行目录越界: expected=${expected ?? '(empty)'}, actual=${folder}`);
  }
}
