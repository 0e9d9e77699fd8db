import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import type { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import { blockItem } from '../delivery/end-item.ts';
import { ItemQueue } from '../delivery/item-queue.ts';
import type { Settlement } from '../delivery/settlement.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { failureOfRun, isWaitingForSession, markRootSessionDeleted, sessionActivityState } from './session-state.ts';

const ITEMS_AT_ONCE = 8;
/** A page posts a follow-up prompt up to 30 s after its item was set running. Until then the session looks finished. */
const PROMPT_DELAY_MS = 60_000;

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  sessions: Pick<SessionApiClient, 'getSession'>;
  settlement: Pick<Settlement, 'settleWorkItem'>;
  /** Items whose prompt is still being prepared. */
  startingWorkItems: ReadonlySet<string>;
  log: Logger;
}

/** Asks the agent server how runs ended whose events the host has missed. */
export class SessionRecovery {
  private readonly reads = new ItemQueue(ITEMS_AT_ONCE);
  private readonly settlements = new ItemQueue(ITEMS_AT_ONCE);

  constructor(private readonly needs: Needs) {}

  /** Completes when every item that waits for a session has been checked. Changes nothing while the server is down. */
  async recoverActiveSessions(): Promise<void> {
    const store = this.needs.getWorkItemStore();
    const ids = [...store.listIdsByStatus('RUNNING'), ...store.listIdsByStatus('SETTLING')];
    await Promise.all(ids.map((id) => this.reads.run(id, () => this.recover(id))));
  }

  /** Does not wait for the settlement: after a long pause there may be many. */
  startSettlement(id: string, sessionId: string): void {
    void this.settlements.run(id, () => this.needs.settlement.settleWorkItem(id, sessionId));
  }

  private async recover(id: string): Promise<void> {
    const { sessions, log } = this.needs;
    const item = this.findDue(id);
    if (!item?.rootSessionId) return;
    try {
      const session = await sessions.getSession(item.workspaceId, item.rootSessionId, executionDirectory(item));
      const current = this.findDue(id);
      if (current?.rootSessionId === item.rootSessionId) this.apply(current, item.rootSessionId, session);
    } catch (error) {
      log.warn(`[DigitalEmployee] active session recovery deferred item=${id}: ${messageOf(error)}`);
    }
  }

  private apply(item: WorkItem, sessionId: string, session: object | null): void {
    const { id } = item;
    const store = this.needs.getWorkItemStore();
    if (!session) {
      markRootSessionDeleted(store, id, sessionId);
      return;
    }
    const activity = sessionActivityState(session);
    // The host ended before it sent the first prompt, so this session will never run.
    const isAbandoned = activity === 'unknown' && !('status' in session);
    if (activity !== 'idle' && !isAbandoned) return;

    const outcome = isAbandoned ? 'interrupted' : 'outcome' in session ? session.outcome : undefined;
    const message = failureOfRun(outcome);
    if (message) {
      const reason = { trigger: 'startup.session.failed', message };
      blockItem(store, item, message, { actorId: sessionId, reason });
      return;
    }
    store.setStatus(id, 'SETTLING', 'system', sessionId, { trigger: 'startup.session.idle', recovery: true });
    this.startSettlement(id, sessionId);
  }

  /** The item, unless it does not wait for a session or its prompt may still be on the way. */
  private findDue(id: string): WorkItem | null {
    const item = this.needs.getWorkItemStore().findById(id);
    if (!item || !isWaitingForSession(item) || !executionDirectory(item)) return null;
    if (item.status === 'SETTLING') return item;
    // An item from before the computer's clock was set back seems to come from the future.
    const age = Math.abs(Date.now() - Date.parse(item.updatedAt));
    // No prompt of an earlier process is still on its way.
    const delay = Math.min(PROMPT_DELAY_MS, process.uptime() * 1000);
    return this.needs.startingWorkItems.has(id) || age < delay ? null : item;
  }
}
