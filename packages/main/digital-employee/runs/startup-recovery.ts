/*
 * Runs one ordered pass over the stored work items at startup and brings them in line with how
 * their sessions ended. Repairs that need only the store come first. Then the agent server is
 * asked about active items, and blocked runs, regressions, merge requests and learnings follow.
 * The loops list their items anew, so a status set by one step is seen by the next, and they share
 * one time slice so that long lists do not hold up the event loop.
 */
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { WorkItem, WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import type { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import { captureLearningQuietly } from '../delivery/end-item.ts';
import type { MergeRequestFollowUp } from '../delivery/merge-request-follow-up.ts';
import type { MergedRegression } from '../delivery/merged-regression.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import type { SessionRecovery } from './session-recovery.ts';
import {
  failureOfRun,
  isIdleEvent,
  isRootSessionDeleted,
  markRootSessionDeleted,
  sessionErrorMessage,
} from './session-state.ts';
import { TimeSlices } from './time-slices.ts';

interface Needs {
  /** Replaces a damaged store, in small steps. */
  checkStore: () => Iterable<void>;
  /**
   * Asked for when needed rather than held as a field, because checkStore may put another store in
   * its place.
   */
  getWorkItemStore: () => WorkItemStore;
  sessions: Pick<SessionApiClient, 'getSession'>;
  recovery: Pick<SessionRecovery, 'recoverActiveSessions' | 'startSettlement'>;
  followUp: Pick<MergeRequestFollowUp, 'syncMergeRequests'>;
  regression: Pick<MergedRegression, 'runMergedRegression'>;
  learnings: Pick<CapabilityLearnings, 'captureCapabilityLearning'>;
  log: Logger;
}

/** Completes what the last host process left unfinished. */
export class StartupRecovery {
  private readonly slices = new TimeSlices();

  constructor(private readonly needs: Needs) {}

  async run(): Promise<void> {
    const { checkStore, recovery, followUp, regression, learnings, log } = this.needs;
    for (const _step of checkStore()) await this.slices.pause();
    // Fetch the store only after the check has run to its end. One fetched earlier could be the
    // damaged one.
    const store = this.needs.getWorkItemStore();
    await this.forEach(['BLOCKED'], (item) => this.restoreError(item));
    await this.inGroups(store.findStaleErrors(), (id) => store.update(id, { error: null }));
    // Deletions already recorded in the store need no server. Blocking these items first keeps
    // recoverActiveSessions from asking for sessions that are known to be gone.
    await this.forEach(['RUNNING', 'SETTLING'], (item) => {
      const { id, rootSessionId } = item;
      if (rootSessionId && isRootSessionDeleted(store, item)) markRootSessionDeleted(store, id, rootSessionId);
    });
    // Waits for the session checks but not for the settlements they start, so a slow settlement
    // does not delay the steps below.
    await recovery.recoverActiveSessions();
    await this.forEach(['BLOCKED'], (item) => this.settleFinishedRun(item));
    // The regressions are started without waiting for their results. An item without a root
    // session passes the word "recovery" in place of a session id.
    await this.forEach(['VERIFYING'], ({ id, rootSessionId }) => {
      void regression.runMergedRegression(id, rootSessionId ?? 'recovery');
    });
    await followUp.syncMergeRequests();
    await this.inGroups(store.findUnlearned(), (id) => captureLearningQuietly({ learnings, log }, id));
  }

  /** Gives a blocked item without a reason the one that its session reported. */
  private restoreError({ id, error }: WorkItem): void {
    if (error) return;
    const store = this.needs.getWorkItemStore();
    const event = store.listEvents(id).find(({ eventType }) => eventType === 'session.error');
    // An aborted run gets the interruption text, and a payload without a readable message gets the
    // general failure text, so an item with such an event does not stay without a reason.
    if (event) store.update(id, { error: sessionErrorMessage(event.payload) ?? '关联 Session 执行失败' });
  }

  /** Settles an item whose run had ended when the host was stopped. */
  private async settleFinishedRun(item: WorkItem): Promise<void> {
    const { recovery, log } = this.needs;
    const { id, rootSessionId } = item;
    const store = this.needs.getWorkItemStore();
    if (!rootSessionId) return;
    const events = store.listEvents(id);
    const idle = events.findLast(({ payload }) => isIdleEvent(payload.type, payload.properties));
    const block = events.findLast(({ toStatus }) => toStatus === 'BLOCKED');
    // The last idle event must come after the last block. With the block at index 4 and idle at 7
    // the run ended later and is settled; with idle at 4 and the block at 7 the block stands. It
    // also stands when either event is missing.
    if (!idle || !block || events.indexOf(idle) <= events.indexOf(block)) return;
    const { outcome } = fieldsOf(idle.payload.properties);
    // An outcome stored with the event saves a request. Otherwise the session is read, and one
    // that reports no outcome counts as completed, since failureOfRun knows only failed and
    // interrupted runs.
    const run = outcome === undefined ? await this.sessionOf(item, rootSessionId) : { outcome };
    // The status is read again because the item may have been continued or changed while the
    // server was answering.
    if (!run || failureOfRun(run.outcome) || store.findById(id)?.status !== 'BLOCKED') return;

    log.info(`[DigitalEmployee] recovering completed blocked work item=${id} session=${rootSessionId}`);
    // Both writes belong together: a SETTLING item must not keep the old error, and a BLOCKED one
    // must not lose it.
    store.transaction(() => {
      store.update(id, { error: null });
      const reason = { trigger: 'persisted.session.idle', recovery: true };
      store.setStatus(id, 'SETTLING', 'system', rootSessionId, reason);
    });
    // Comes after the transaction, so the settlement finds the item already SETTLING.
    recovery.startSettlement(id, rootSessionId);
  }

  /** Null also when the server cannot be reached. The user can then continue the item. */
  private sessionOf(item: WorkItem, sessionId: string): Promise<AgentSession | null> {
    return this.needs.sessions.getSession(item.workspaceId, sessionId, executionDirectory(item)).catch(() => null);
  }

  /**
   * Asks for the next group only when the last one is done. The pause after a group also covers
   * empty groups, which would otherwise never yield.
   */
  private async inGroups(groups: Iterable<string[]>, step: (id: string) => void): Promise<void> {
    for (const ids of groups) {
      for (const id of ids) {
        step(id);
        await this.slices.pause();
      }
      await this.slices.pause();
    }
  }

  /** Handles one item after another, and reads each one again when its turn comes. */
  private async forEach(statuses: WorkItemStatus[], step: (item: WorkItem) => void | Promise<void>): Promise<void> {
    const store = this.needs.getWorkItemStore();
    // All ids are collected before the first pause, so an item that moves from RUNNING to SETTLING
    // during the loop is not handled twice.
    for (const id of statuses.flatMap((status) => store.listIdsByStatus(status))) {
      const item = store.findById(id);
      // An item that was removed or has left the wanted statuses since the listing is skipped.
      if (item && statuses.includes(item.status)) await step(item);
      await this.slices.pause();
    }
  }
}
