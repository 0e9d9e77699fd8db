/*
 * Keeps, for each tab of a runtime, which page it shows, who holds its lease and what it is doing,
 * and lets an operation reach the page after checking these. A client claims a tab to get a lease
 * and passes that lease to `run`, which queues the work; when its turn comes, `operate` repeats
 * the checks and supplies the page session. Leases, queue, sessions and user activity live in four
 * separate pieces, so whatever ends a tab, a lease holder or a runtime has to clear each of them.
 */
import type { PageView } from '@velmor/desktop-shell';
import { BrowserAutomationError, leaseExpiredError } from './automation-errors.ts';
import { BrowserOperationScheduler } from './operation-scheduler.ts';
import { BrowserLeaseManager, type PageLease } from './page-leases.ts';
import type { BrowserPageSession } from './page-session.ts';
import { BrowserPageSessionPool } from './page-session-pool.ts';
import { isTabOfRuntime, tabKeyOf } from './tab-key.ts';
import { UserActivityTracker } from './user-activity.ts';

export interface BrowserTabState {
  runtimeId: string;
  tabId: string;
  /** 0 until the tab has a page; grows whenever the page is replaced. */
  generation: number;
  /**
   * A new page does not lift `paused`: `attachTab` leaves that phase alone, while a claim or the
   * next operation to start overwrites it.
   */
  phase: 'waiting' | 'idle' | 'controlled' | 'running' | 'paused' | 'recovering' | 'closed';
  webContentsId: number | null;
  pageHandle: string | null;
  clientId: string | null;
}

interface CoordinatorPieces {
  leases?: BrowserLeaseManager;
  scheduler?: BrowserOperationScheduler;
  sessions?: BrowserPageSessionPool;
  userActivity?: UserActivityTracker;
}

interface PageOperation<Result> {
  lease: PageLease;
  webContents: PageView;
  timeoutMs: number;
  externalSignal?: AbortSignal;
  operation(session: BrowserPageSession, signal: AbortSignal, tabKey: string): Promise<Result>;
}

/** Decides which client may use which tab, and when. One instance serves all browser runtimes. */
export class BrowserAutomationCoordinator {
  readonly leases: BrowserLeaseManager;
  readonly scheduler: BrowserOperationScheduler;
  readonly sessions: BrowserPageSessionPool;
  readonly userActivity: UserActivityTracker;
  private readonly tabs = new Map<string, BrowserTabState>();
  private readonly clients = new Map<string, { clientId: string; startedAt: number }>();

  constructor(pieces: CoordinatorPieces = {}) {
    this.leases = pieces.leases ?? new BrowserLeaseManager();
    this.scheduler = pieces.scheduler ?? new BrowserOperationScheduler();
    this.sessions = pieces.sessions ?? new BrowserPageSessionPool();
    this.userActivity = pieces.userActivity ?? new UserActivityTracker();
    // A lost lease also invalidates the page session, whereas an expired one lets the session
    // rest, so that it stays in the pool for the next holder.
    this.leases.onLost((lease) => this.letGo(lease));
    this.leases.onExpired((lease) => {
      this.forgetHolder(lease);
      this.sessions.rest(tabKeyOf(lease.runtimeId, lease.tabId));
    });
  }

  /** The client that started last holds the runtime; an older one loses its operations and its leases. */
  registerClient(runtimeId: string, clientId: string, startedAt: number | undefined): void {
    if (!isStartTime(startedAt)) return;
    const known = this.clients.get(runtimeId);
    // On equal start times the present client stays. If A started at 1000 and B at 2000, B takes
    // over, and a later call by A changes nothing.
    if (known && (known.clientId === clientId || known.startedAt >= startedAt)) return;
    this.clients.set(runtimeId, { clientId, startedAt });
    if (!known) return;
    // `TAB_CLOSED` is not retryable by default; here it is, because the tab can be claimed again.
    const replaced = new BrowserAutomationError('TAB_CLOSED', 'Browser automation client was replaced', {
      retryable: true,
      suggestedAction: 'claim_tab',
    });
    this.scheduler.cancelRuntime(runtimeId, replaced);
    this.leases.releaseClient(known.clientId);
    this.sessions.invalidateRuntime(runtimeId);
    this.userActivity.clearRuntime(runtimeId);
  }

  assertClient(runtimeId: string, clientId: string, startedAt: number | undefined): void {
    if (!isStartTime(startedAt)) return;
    // Registering comes first, so a newer client takes over the runtime with its first checked
    // call, while an older one finds another id here and is refused.
    this.registerClient(runtimeId, clientId, startedAt);
    if (this.clients.get(runtimeId)?.clientId === clientId) return;
    throw new BrowserAutomationError('UNAUTHORIZED', 'Browser automation client was fenced by a newer process');
  }

  attachTab(runtimeId: string, tabId: string, page: PageView): BrowserTabState {
    const state = this.stateOf(runtimeId, tabId);
    // A first page with id 7 gives generation 1; page 9 then invalidates the old session and gives
    // generation 2. `endTab` resets the id to null, so even the same page counts as new
    // afterwards.
    if (state.webContentsId !== page.id) {
      if (state.generation > 0) this.sessions.invalidate(tabKeyOf(runtimeId, tabId), false);
      state.generation += 1;
      state.webContentsId = page.id;
    }
    if (['waiting', 'recovering', 'closed'].includes(state.phase)) state.phase = restingPhase(state);
    return state;
  }

  claim(runtimeId: string, tabId: string, clientId: string, page: PageView): PageLease {
    const state = this.attachTab(runtimeId, tabId, page);
    // The lease comes before the three assignments: if claiming fails, the state still names the
    // former holder.
    const lease = this.leases.claim(runtimeId, tabId, clientId);
    state.pageHandle = lease.pageHandle;
    state.clientId = clientId;
    state.phase = 'controlled';
    return lease;
  }

  validate(pageHandle: string, clientId: string): PageLease {
    const lease = this.leases.validate(pageHandle, clientId);
    const state = this.stateOf(lease.runtimeId, lease.tabId);
    // A state without a handle accepts the lease and takes over its handle and client. A different
    // handle in the state means that another claim has taken the tab.
    if (state.pageHandle && state.pageHandle !== pageHandle)
      throw leaseExpiredError('Browser page handle was replaced');
    state.pageHandle = pageHandle;
    state.clientId = clientId;
    return lease;
  }

  release(pageHandle: string, clientId?: string): PageLease | null {
    // Without a client id, the holder recorded in the tab's state stands in for the caller.
    // `validate` runs in both cases, so an unknown handle is not simply ignored.
    const holder = clientId ?? [...this.tabs.values()].find((state) => state.pageHandle === pageHandle)?.clientId;
    const lease = this.validate(pageHandle, holder ?? '');
    const tabKey = tabKeyOf(lease.runtimeId, lease.tabId);
    this.scheduler.cancelTab(tabKey, leaseExpiredError('Browser page handle was released'));
    if (!this.leases.release(pageHandle)) return null;
    this.letGo(lease);
    this.userActivity.clear(tabKey);
    return lease;
  }

  async run<Result>(request: PageOperation<Result>): Promise<Result> {
    const { lease, webContents, timeoutMs, externalSignal } = request;
    // Remembers the generation before queueing, so that `operate` can tell whether the page was
    // replaced during the wait.
    const { generation } = this.attachTab(lease.runtimeId, lease.tabId, webContents);
    this.leases.beginOperation(lease.pageHandle, lease.clientId);
    // Has to run once for each `beginOperation`. Once the body has started, `operate` settling
    // triggers it, even if the scheduler's promise settles sooner; an operation that fails in the
    // queue is ended by the `finally` below.
    const end = () => this.leases.endOperation(lease.pageHandle);
    let started = false;
    const body = (signal: AbortSignal) => {
      started = true;
      return this.operate(request, generation, signal).finally(end);
    };
    try {
      return await this.scheduler.run(tabKeyOf(lease.runtimeId, lease.tabId), timeoutMs, body, externalSignal);
    } finally {
      if (!started) end();
    }
  }

  /** Fails the tab's operations and gives their number. */
  pause(runtimeId: string, tabId: string, error: Error): number {
    // The phase changes before the cancelling, so a running operation that ends now finds `paused`
    // and leaves it. The lease stays with its holder.
    this.stateOf(runtimeId, tabId).phase = 'paused';
    return this.scheduler.cancelTab(tabKeyOf(runtimeId, tabId), error);
  }

  releaseTab(runtimeId: string, tabId: string, error: Error): void {
    this.endTab(runtimeId, tabId, error).phase = 'closed';
  }

  webContentsGone(runtimeId: string, tabId: string, error: Error): void {
    this.endTab(runtimeId, tabId, error).phase = 'recovering';
  }

  releaseRuntime(runtimeId: string, error: Error): void {
    this.scheduler.cancelRuntime(runtimeId, error);
    this.leases.releaseRuntime(runtimeId);
    this.sessions.invalidateRuntime(runtimeId);
    this.userActivity.clearRuntime(runtimeId);
    this.clients.delete(runtimeId);
    // Comes last because `stateOf` creates missing entries: a lease callback after this loop would
    // bring a deleted tab back. The phase is set for those who still hold the state object.
    for (const [tabKey, state] of this.tabs) {
      if (!isTabOfRuntime(tabKey, runtimeId)) continue;
      state.phase = 'closed';
      this.tabs.delete(tabKey);
    }
  }

  /** Checks everything again, because it may have changed while the operation waited. */
  private async operate<Result>(request: PageOperation<Result>, generation: number, signal: AbortSignal) {
    const { runtimeId, tabId, pageHandle, clientId } = request.lease;
    const tabKey = tabKeyOf(runtimeId, tabId);
    this.userActivity.assertAvailable(tabKey);
    const lease = this.validate(pageHandle, clientId);
    // Guards against a handle that by now belongs to another tab than the one whose queue this
    // operation waited in.
    if (tabKeyOf(lease.runtimeId, lease.tabId) !== tabKey)
      throw leaseExpiredError('Browser page handle target changed');
    const state = this.attachTab(runtimeId, tabId, request.webContents);
    // Queued at generation 1 and started at generation 2, the operation fails here instead of
    // acting on a page its caller has not seen.
    if (state.generation !== generation) {
      throw new BrowserAutomationError('RENDERER_GONE', 'Browser page was replaced before the operation started');
    }
    state.phase = 'running';
    try {
      return await request.operation(this.sessions.get(tabKey, request.webContents), signal, tabKey);
    } finally {
      // If the tab was paused, ended or given another page meanwhile, its phase is no longer this
      // operation's to reset.
      if (state.generation === generation && state.phase === 'running') state.phase = restingPhase(state);
    }
  }

  private letGo(lease: PageLease): void {
    this.forgetHolder(lease);
    this.sessions.invalidate(tabKeyOf(lease.runtimeId, lease.tabId));
  }

  private forgetHolder({ runtimeId, tabId, pageHandle }: PageLease): void {
    const state = this.stateOf(runtimeId, tabId);
    // A late notice about an old handle must not clear the holder who has claimed the tab since.
    if (state.pageHandle !== pageHandle) return;
    state.pageHandle = null;
    state.clientId = null;
    state.phase = restingPhase(state);
  }

  private endTab(runtimeId: string, tabId: string, error: Error): BrowserTabState {
    const tabKey = tabKeyOf(runtimeId, tabId);
    this.scheduler.cancelTab(tabKey, error);
    this.leases.releaseTab(runtimeId, tabId);
    this.sessions.invalidate(tabKey, false);
    this.userActivity.clear(tabKey);
    // Reads the state after the lease is released, and keeps the generation, so the next page gets
    // a higher number. Callers set the phase last, over any that a lease callback has set.
    return Object.assign(this.stateOf(runtimeId, tabId), { pageHandle: null, clientId: null, webContentsId: null });
  }

  private stateOf(runtimeId: string, tabId: string): BrowserTabState {
    const tabKey = tabKeyOf(runtimeId, tabId);
    // Gives the stored object itself, not a copy: callers change it in place, and asking about an
    // unknown tab adds it to the map.
    const state = this.tabs.get(tabKey) ?? {
      runtimeId,
      tabId,
      generation: 0,
      phase: 'waiting',
      webContentsId: null,
      pageHandle: null,
      clientId: null,
    };
    this.tabs.set(tabKey, state);
    return state;
  }
}

/**
 * The phase of a tab without a running operation. A lease handle takes precedence over a missing
 * page.
 */
function restingPhase({ pageHandle, webContentsId }: BrowserTabState): BrowserTabState['phase'] {
  if (pageHandle) return 'controlled';
  return webContentsId === null ? 'waiting' : 'idle';
}

function isStartTime(value: number | undefined): value is number {
  return value !== undefined && Number.isSafeInteger(value) && value > 0;
}
