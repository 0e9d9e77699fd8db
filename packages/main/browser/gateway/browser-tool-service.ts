/*
 * Carries out the tool calls that an agent makes on browser tabs. A call has its client checked
 * first; then it is either one of the tab tools handled here or a page tool, which runs on the
 * page behind its handle. Opening or claiming a tab yields that handle, and later calls must
 * present it from the same client and runtime. The coordinator runs and cancels the page
 * operations, while the view manager of the runtime holds the tabs and marks them as active,
 * resting or done. Addresses are checked before a tab opens and around page operations.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView } from '@velmor/desktop-shell';
import type { BrowserTabSummary } from '@velmor/shared/actions/browser-tab';
import { fieldsOf } from '@velmor/shared/is-record';
import { raceWithAbort } from '../driving/abort-race.ts';
import type { BrowserAutomationCoordinator } from '../driving/automation-coordinator.ts';
import {
  BrowserAutomationError,
  cancelledError,
  loadFailure,
  runtimeReleasedError,
  tabClosedError,
} from '../driving/automation-errors.ts';
import type { ToolCaller } from '../driving/known-sites.ts';
import type { PageLease } from '../driving/page-leases.ts';
import { tabKeyOf } from '../driving/tab-key.ts';
import type { BrowserViewManager } from '../tabs/browser-view-manager.ts';
import type { BrowserRuntime, BrowserRuntimeRegistry } from '../tabs/runtime-registry.ts';
import { PAGE_TOOLS, type PageOperation } from './page-tools.ts';
import { type Arguments, checkIdentifiers, optionalText, requiredText } from './tool-arguments.ts';
import { checkAgentUrl, checkShownUrl } from './workspace-url-check.ts';

/**
 * The prefix pg_ and then 1 to 256 letters, digits, underscores or hyphens. Text of another form
 * is not even looked up as a lease.
 */
const PAGE_HANDLE = /^pg_[\w-]{1,256}$/;
const NOT_READY_RETRY_MS = 500;
const PAGE_TURN_LIMIT_MS = 500;

export interface BrowserToolContext {
  runtimeId: string;
  clientId: string;
  clientStartedAt?: number;
  /** True for every call that comes through the gateway. */
  mcpClient: boolean;
  /** The gateway knows no sessions and never sets it. */
  sessionId?: string;
  /** Aborted when the caller disconnects. */
  signal?: AbortSignal;
}

/**
 * The answer of both open and claim. openedTabIn searches the text of an open result for a tab
 * object that starts with its id, so renaming the field or moving the id breaks that search.
 */
interface HeldTab {
  pageHandle: string;
  tab: BrowserTabSummary;
}

/** Runs the agent's browser tools. It has no state: the coordinator manages the leases, and the runtimes the tabs. */
export class BrowserAutomationService {
  readonly leases: BrowserAutomationCoordinator['leases'];
  readonly scheduler: BrowserAutomationCoordinator['scheduler'];
  readonly sessions: BrowserAutomationCoordinator['sessions'];
  readonly userActivity: BrowserAutomationCoordinator['userActivity'];

  constructor(
    private readonly runtimes: Pick<BrowserRuntimeRegistry, 'get'>,
    private readonly coordinator: BrowserAutomationCoordinator,
  ) {
    this.leases = coordinator.leases;
    this.scheduler = coordinator.scheduler;
    this.sessions = coordinator.sessions;
    this.userActivity = coordinator.userActivity;
    // Otherwise the tab would count as driven until it is closed: not editable, never pruned.
    this.leases.onLost(({ runtimeId, tabId }) => runtimes.get(runtimeId)?.viewManager.markAgentTabDone(tabId));
    // An expired lease only rests its tab, as the agent may return, and runOnPage then marks the
    // tab active again. In both listeners the runtime may already be gone, in which case there is
    // nothing to mark.
    this.leases.onExpired(({ runtimeId, tabId }) => runtimes.get(runtimeId)?.viewManager.markAgentTabResting(tabId));
  }

  async callTool(
    context: BrowserToolContext,
    tool: { name?: unknown; arguments?: unknown; caller?: unknown },
  ): Promise<object> {
    const { runtimeId, clientId, clientStartedAt } = context;
    checkIdentifiers({ runtimeId, clientId });
    // Comes before the choice of a tool, so that a client that is not accepted gets the same error
    // whatever it calls, and changes no tab.
    this.coordinator.assertClient(runtimeId, clientId, clientStartedAt);
    const args = fieldsOf(tool.arguments);
    const caller: ToolCaller = fieldsOf(tool.caller);
    switch (tool.name) {
      case 'browser_tabs':
        return this.listTabs(context);
      case 'browser_open':
        return this.open(context, args, caller);
      case 'browser_claim':
        return this.claim(context, args);
      case 'browser_release':
        return this.release(context, args);
      case 'browser_close':
        return this.close(context, args);
    }
    const pageTool = PAGE_TOOLS.get(String(tool.name));
    if (!pageTool) throw new BrowserAutomationError('UNSUPPORTED', `Unsupported browser tool: ${tool.name}`);
    // The tool reads its arguments here, before the lease is looked up and anything is queued, so
    // a bad argument costs no turn on the page. The directory is passed as a function, so the
    // runtime is needed at this point only if the tool asks for it.
    const operation = await pageTool(args, () => this.runtimeOf(runtimeId).directory);
    return this.runOnPage(context, args, operation, caller);
  }

  /**
   * Renews the leases by client alone. The runtime id is optional and serves only to register the
   * client there first, so a beat without one still keeps leases alive.
   */
  heartbeat(clientId: string, runtimeId?: string, clientStartedAt?: number): { renewed: number } {
    checkIdentifiers({ clientId });
    if (runtimeId) {
      checkIdentifiers({ runtimeId });
      this.coordinator.registerClient(runtimeId, clientId, clientStartedAt);
    }
    return { renewed: this.leases.heartbeat(clientId) };
  }

  releaseTab(runtimeId: string, tabId: string): void {
    this.coordinator.releaseTab(runtimeId, tabId, tabClosedError(tabId));
  }

  releaseRuntime(runtimeId: string): void {
    this.coordinator.releaseRuntime(runtimeId, runtimeReleasedError(runtimeId));
  }

  /** Gives a tab that the agent opened to the session in whose tool results the pages found its handle. */
  bindPageHandleToSession(runtimeId: string, pageHandle: string, sessionId: string | null): boolean {
    checkIdentifiers({ runtimeId });
    const lease = PAGE_HANDLE.test(pageHandle) ? this.leases.get(pageHandle) : null;
    // Covers a malformed handle, an unknown one and one of another runtime alike: without a lease
    // the left side is undefined, which equals no runtime id. The caller gets false and no error.
    if (lease?.runtimeId !== runtimeId) return false;
    return this.runtimeOf(runtimeId).viewManager.bindTabToSession(lease.tabId, sessionId);
  }

  /** Fails the agent's operations on the tab at once, and holds further ones off for the quiet period. */
  recordUserActivity(runtimeId: string, tabId: string): { activeUntil: number } {
    checkIdentifiers({ runtimeId, tabId });
    const tabKey = tabKeyOf(runtimeId, tabId);
    // Recorded before the pause below: calls that start from now on meet the quiet period in
    // assertUserIdle, and the pause then ends those already under way.
    const activeUntil = this.userActivity.record(tabKey);
    const error =
      this.userActivity.pauseErrorOf(tabKey) ??
      new BrowserAutomationError('USER_ACTIVE', 'The user is interacting with this browser tab');
    this.coordinator.pause(runtimeId, tabId, error);
    return { activeUntil };
  }

  /**
   * A call through the gateway sees only the tabs of its session. With no session id, or a blank
   * one, it gets an empty list and not the tabs of the whole runtime.
   */
  private listTabs({ runtimeId, mcpClient, sessionId }: BrowserToolContext): { tabs: BrowserTabSummary[] } {
    const { viewManager } = this.runtimeOf(runtimeId);
    if (!mcpClient) return { tabs: viewManager.listTabs() };
    return { tabs: sessionId?.trim() ? viewManager.listTabs(sessionId) : [] };
  }

  private async open(context: BrowserToolContext, args: Arguments, caller: ToolCaller): Promise<HeldTab> {
    const { signal } = context;
    const { viewManager, directory } = this.runtimeOf(context.runtimeId);
    const url = requiredText(args, 'url');
    const { presentation } = args;
    if (presentation !== 'automation' && presentation !== 'panel') {
      throw new BrowserAutomationError('INVALID_REQUEST', 'presentation is required and must be automation or panel', {
        suggestedAction: 'retry_open_with_explicit_presentation',
      });
    }
    // A client of the gateway cannot choose a session: a sessionId among its arguments is ignored.
    // Its tab starts with null, and bindPageHandleToSession can give it to a session later.
    const sessionId = (context.mcpClient ? context.sessionId : optionalText(args, 'sessionId')) ?? null;
    await checkAgentUrl(url, directory);
    // The caller may have left during the check of the address. Stopping here avoids creating a
    // tab that nobody waits for.
    if (signal?.aborted) throw cancelledError();

    // Kept as a promise because an abort ends only the waiting, not the creation. The catch below
    // needs it to close a tab that appears after the caller has gone.
    const creating = viewManager.createTab({ isAiTab: true, activate: false, sessionId, url, presentation });
    try {
      const created = await raceWithAbort(creating, signal, cancelledError);
      if (!created) {
        throw new BrowserAutomationError('TAB_NOT_READY', 'Unable to create a browser tab', {
          suggestedAction: 'close_an_unused_tab',
        });
      }
      const page = await raceWithAbort(viewManager.waitForTabWebContents(created.tabId), signal, cancelledError);
      if (!page) throw notReady('Browser tab was created but its webview is not ready');
      // Other failures are shown in the page, where a snapshot finds them. A download leaves it empty.
      const failure = loadFailure(viewManager.firstErrorOf(created.tabId), url);
      if (failure instanceof BrowserAutomationError) throw failure;
      // The lease is taken last, once the page is there and no load failure stands in the way, so
      // a failed open leaves no handle behind.
      const held = this.hold(context, viewManager, created.tabId, page);
      this.sessions.get(tabKeyOf(context.runtimeId, created.tabId), page).knownSites.noteAddress(caller, url, page.url);
      return held;
    } catch (error) {
      // The tab gets no handle. If its creation has failed, that error is thrown here.
      creating.then((created) => created && viewManager.closeTab(created.tabId)).catch(() => undefined);
      // Thrown without waiting for the tab to close. The clean-up runs on by itself, and its own
      // errors are dropped so that they cannot hide this one.
      throw error;
    }
  }

  private claim(context: BrowserToolContext, args: Arguments): HeldTab {
    const { viewManager } = this.runtimeOf(context.runtimeId);
    const tabId = requiredText(args, 'tabId');
    const tab = viewManager.getTabSummary(tabId);
    if (!tab) throw tabNotFound(tabId);
    // A tab of another session gets the same code as one that does not exist, and the agent is
    // told to open its own.
    if (context.mcpClient && tab.sessionId !== context.sessionId) {
      throw new BrowserAutomationError('TAB_NOT_FOUND', `Browser tab ${tabId} is owned by another session`, {
        suggestedAction: 'open_new_tab',
      });
    }
    const page = viewManager.getTabWebContents(tabId);
    if (!page) throw notReady(`Browser tab ${tabId} has no live webview`);
    return this.hold(context, viewManager, tabId, page);
  }

  /**
   * Takes the lease, marks the tab as driven and only then reads the summary, so that the summary
   * shows the new state. If the tab has vanished meanwhile, the lease is given back, or a handle
   * would outlive its tab.
   */
  private hold(context: BrowserToolContext, viewManager: BrowserViewManager, tabId: string, page: PageView): HeldTab {
    const { pageHandle } = this.coordinator.claim(context.runtimeId, tabId, context.clientId, page);
    viewManager.markAgentTabActive(tabId);
    const tab = viewManager.getTabSummary(tabId);
    if (tab) return { pageHandle, tab };
    this.coordinator.release(pageHandle);
    throw new BrowserAutomationError('TAB_CLOSED', 'Browser tab closed while it was being opened');
  }

  private release(context: BrowserToolContext, args: Arguments): { released: boolean } {
    const { pageHandle, clientId, runtimeId, tabId } = this.leaseOf(context, args);
    const released = this.coordinator.release(pageHandle, clientId) !== null;
    // The tab stays open and merely stops counting as driven. A runtime that is already gone is no
    // error here, since the lease has been given back anyway.
    this.runtimes.get(runtimeId)?.viewManager.markAgentTabDone(tabId);
    return { released };
  }

  private async close(context: BrowserToolContext, args: Arguments): Promise<{ closed: true }> {
    const { runtimeId, tabId } = this.leaseOf(context, args);
    const { viewManager } = this.runtimeOf(runtimeId);
    // Throws while closing would lose what the user has entered. Nothing has changed by then, so
    // the agent keeps its lease and can close the tab later.
    await viewManager.assertReplaceable(tabId);
    const closed = viewManager.closeTab(tabId);
    // Done even if closeTab reports that it closed nothing, so that no lease remains on a missing
    // tab. The error follows afterwards.
    this.releaseTab(runtimeId, tabId);
    if (!closed) throw tabNotFound(tabId);
    return { closed };
  }

  private async runOnPage(
    context: BrowserToolContext,
    args: Arguments,
    operation: PageOperation,
    caller: ToolCaller,
  ): Promise<object> {
    const lease = this.leaseOf(context, args);
    const tabKey = tabKeyOf(lease.runtimeId, lease.tabId);
    const { viewManager, directory } = this.runtimeOf(lease.runtimeId);
    // Throws during the quiet period after user activity and while the page waits for its user's
    // answer. It runs once right away, so that a call is refused before it is queued, and again
    // whenever the tool calls assertAllowed, because the user may step in halfway.
    const assertUserIdle = () => {
      this.userActivity.assertAvailable(tabKey);
      viewManager.assertAnswered(lease.tabId);
    };
    assertUserIdle();
    const page = this.livePageOf(viewManager, lease);
    // The agent may come back after a long time.
    viewManager.markAgentTabActive(lease.tabId);
    const assertAllowed = () => {
      assertUserIdle();
      checkShownUrl(page.url, directory);
    };
    const assertReplaceable = () => viewManager.assertReplaceable(lease.tabId);
    const decision = this.sessions.get(tabKey, page).knownSites.decisionOn(caller);
    return this.coordinator.run({
      lease,
      webContents: page,
      timeoutMs: operation.timeoutMs,
      externalSignal: context.signal,
      operation: async (session, signal) => {
        // A tool that leaves the page may start from an address that is not accepted. Otherwise
        // the agent could not navigate away from it.
        if (!operation.leavesPage) checkShownUrl(page.url, directory);
        // The session outlasts a single call. A site left over from an earlier call would be noted
        // below as seen in this one.
        session.seenSite = null;
        const noteAddress = (address: string) => session.knownSites.noteAddress(caller, address, page.url);
        const access = { page, session, signal, decision, noteAddress, assertAllowed, assertReplaceable };
        const result = await operation.run(access);
        const tab = viewManager.recordOf(lease.tabId);
        // With unsent work of the user in the page, what the tool did may make the page ask
        // something a moment later. Waiting one turn lets that question become a notice in this
        // same answer.
        if (tab?.holdsUserWork) await nextTurnOf(page);
        // The user may have typed an address meanwhile.
        checkShownUrl(page.url, directory);
        // After an abort, the agent gets no answer.
        const isSeen = !signal.aborted && (caller.seesImages !== false || !('image' in result));
        // A result with an image counts as seen unless the caller has said that it cannot see
        // images. With seesImages false and an image in the result nothing is noted; with
        // seesImages missing the look counts.
        if (isSeen && session.seenSite) session.knownSites.noteLook(caller, session.seenSite);
        const notices = tab?.takeAgentNotices() ?? [];
        return notices.length > 0 ? { ...result, notices } : result;
      },
    });
  }

  private livePageOf(viewManager: BrowserViewManager, { runtimeId, tabId }: PageLease): PageView {
    const page = viewManager.getTabWebContents(tabId);
    if (page) return page;
    const error = new BrowserAutomationError('TAB_CLOSED', `Browser tab ${tabId} is no longer available`, {
      suggestedAction: 'list_tabs_then_claim_or_open',
    });
    // The lease still exists although its page is gone. Marking the tab and telling the
    // coordinator before the throw keeps both from treating it as usable.
    viewManager.markAgentTabDone(tabId);
    this.coordinator.webContentsGone(runtimeId, tabId, error);
    throw error;
  }

  private leaseOf({ runtimeId, clientId }: BrowserToolContext, args: Arguments): PageLease {
    const lease = this.coordinator.validate(requiredText(args, 'pageHandle'), clientId);
    // validate has matched the handle with the client. The same client may also hold a handle in
    // another runtime, and that one is refused here.
    if (lease.runtimeId === runtimeId) return lease;
    throw new BrowserAutomationError('UNAUTHORIZED', 'Browser handle belongs to another runtime');
  }

  private runtimeOf(runtimeId: string): BrowserRuntime {
    const runtime = this.runtimes.get(runtimeId);
    if (runtime) return runtime;
    throw new BrowserAutomationError('RUNTIME_NOT_FOUND', `Browser runtime ${runtimeId} is not available`, {
      retryable: true,
      suggestedAction: 'open_browser_panel',
    });
  }
}

/**
 * A page sends its form only after it has handled the click, and may then be held back for its user's text. A page that is
 * busy or on its way to another document is not waited for.
 */
async function nextTurnOf(page: PageView): Promise<void> {
  // A timeout set inside the page fires only after the handlers now running have finished, and
  // awaitPromise holds the reply back until then.
  const turn = { expression: 'new Promise((resolve) => setTimeout(resolve))', awaitPromise: true };
  // With ref false the timer does not keep the process alive when the page has answered first.
  const limit = sleep(PAGE_TURN_LIMIT_MS, undefined, { ref: false });
  await Promise.race([page.debugger.sendCommand('Runtime.evaluate', turn), limit]).catch(() => undefined);
}

function tabNotFound(tabId: string): BrowserAutomationError {
  return new BrowserAutomationError('TAB_NOT_FOUND', `Browser tab ${tabId} was not found`);
}

function notReady(message: string): BrowserAutomationError {
  return new BrowserAutomationError('TAB_NOT_READY', message, { retryAfterMs: NOT_READY_RETRY_MS });
}
