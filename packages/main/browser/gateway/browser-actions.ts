/*
 * Answers the browser actions that pages send to the host. Registration builds one wrapper that
 * turns what a handler returns into a success answer and what it throws into a failure answer,
 * then passes that wrapper to four groups of handlers; the status query is registered beside it.
 * Handlers look up the view manager for the scope in their parameters and act on its tabs. When a
 * tab or runtime goes away, they also tell the automation service, so that the agent's hold on it
 * ends. No state is kept here.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PageViews } from '@velmor/desktop-shell';
import type { ActionResult } from '@velmor/shared/action-message';
import type { BrowserScope, BrowserStatus, BrowserTabActions } from '@velmor/shared/actions/browser';
import { existingPathOf } from '@velmor/shared/existing-path';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import type { AwayFolderOf } from '../../agent-server/workspaces/away-folder.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal, refused } from '../../core/channel/action-results.ts';
import { tabKeyOf } from '../driving/tab-key.ts';
import { type BrowserScopes, resolveScopeRuntimeId } from '../tabs/browser-scope.ts';
import { checkLocalFilePath } from '../tabs/local-file-check.ts';
import { loggedAddress } from '../tabs/logged-address.ts';
import { DEFAULT_RUNTIME_ID } from '../tabs/runtime-id.ts';
import type { BrowserRuntimeRegistry } from '../tabs/runtime-registry.ts';
import type { BrowserAutomationGateway } from './automation-gateway.ts';
import type { BrowserAutomationService } from './browser-tool-service.ts';

const FAILED = -1;
/** A local path or a page view that is not accepted. */
const REFUSED = -2;

interface BrowserActionNeeds {
  scopes: BrowserScopes;
  registry: Pick<BrowserRuntimeRegistry, 'activate'>;
  service: BrowserAutomationService;
  gateway: Pick<BrowserAutomationGateway, 'isRunning'>;
  views: Pick<PageViews, 'find'>;
  awayFolderOf: AwayFolderOf;
  /** Whether a page asks its user to stay: the one of this tab, one of this session, or any. */
  holdsUnsentText(where: { tabId?: string; sessionId?: string }): Promise<boolean>;
  /** Writes what the user has just typed into an edited page to its file. */
  saveLastEdits(tabKey: string): Promise<void>;
  log: Logger;
}

type Name = keyof BrowserTabActions;
/** Any parameter may be missing in what a page sends. */
type ParamsOf<Action extends Name> = Partial<NonNullable<BrowserTabActions[Action]['params']>>;
type DataOf<Action extends Name> = NonNullable<BrowserTabActions[Action]['reply']['data']>;
/**
 * The brackets keep the conditional type from distributing. An action without reply data has never
 * as its data, and a bare check on never would give never again, which no handler could return.
 * With the brackets it becomes void.
 */
type Answer<Data> = [Data] extends [never] ? void | Promise<void> : Data | Promise<Data>;
/** Registers a handler. What it gives is the data of the answer, what it throws the message. */
type Serve = <Action extends Name>(action: Action, run: (params: ParamsOf<Action>) => Answer<DataOf<Action>>) => void;

export function registerBrowserActions(actions: ActionDispatcher, needs: BrowserActionNeeds): void {
  const serve: Serve = (action, run) => {
    const handler = async (params?: ParamsOf<typeof action>): Promise<ActionResult> => {
      try {
        // The await has to stay inside the try, or a rejected promise would slip past the catch.
        // Missing parameters become an empty object, so that handlers can destructure them at
        // once, and a handler without data answers null.
        return { code: 0, data: (await run(params ?? {})) ?? null, msg: 'ok' };
      } catch (error) {
        // A Refusal is an expected outcome with its own code and reason, so it is not logged here.
        // Everything else is logged under the short action name, such as closeTab, and answered
        // with -1.
        if (error instanceof Refusal) return refused(error);
        needs.log.error(`[Bridge:browser] ${action.replace('browser:', '')} failed:`, error);
        return { code: FAILED, data: null, msg: messageOf(error) };
      }
    };
    // `Serve` has tied name, parameters and data together; the compiler cannot follow that for any name.
    actions.on(action, handler as never);
  };
  serveRuntimes(serve, needs);
  serveTabs(serve, needs);
  serveShownView(serve, needs);
  serveAgentWork(serve, needs);
  actions.on('browser:getStatus', (scope) => ({ code: 0, data: statusOf(scope ?? {}, needs), msg: 'ok' }));
}

function serveRuntimes(serve: Serve, { scopes, registry, service }: BrowserActionNeeds): void {
  // Without a runtime id in the scope nothing is released. There is no fallback to the default
  // runtime here, unlike in the tab list.
  const releaseRuntime = (scope: BrowserScope) => {
    const runtimeId = resolveScopeRuntimeId(scope);
    if (runtimeId) service.releaseRuntime(runtimeId);
  };
  serve('browser:getSurfaceMode', (scope) => ({ mode: scopes.resolveScopeViewManager(scope).getSurfaceMode() }));
  serve('browser:activateRuntime', ({ workspacePath, workspaceId }) => ({
    runtimeId: registry.activate(required('workspacePath', workspacePath), workspaceId).runtimeId,
  }));
  serve('browser:activateSession', (params) => {
    // The token comes from a page and may be of any type. One that is not a number is dropped, and
    // the session is then activated as if none had been sent.
    const token = typeof params.activationToken === 'number' ? params.activationToken : undefined;
    const activeTabId = scopes.resolveScopeViewManager(params).activateSession(params.sessionId, token);
    return { restored: activeTabId !== null, activeTabId };
  });
  // The tabs go first, then the agent's hold on the runtime. browser:resetBridge runs the release
  // alone and leaves the tabs as they are.
  serve('browser:destroyAllTabs', (scope) => {
    scopes.resolveScopeViewManager(scope).destroyAllTabs();
    releaseRuntime(scope);
  });
  serve('browser:resetBridge', releaseRuntime);
}

function serveTabs(serve: Serve, needs: BrowserActionNeeds): void {
  const { scopes, service, views, log, holdsUnsentText, saveLastEdits } = needs;
  serve('browser:createTab', async (params) => {
    const { filePath, activate, sessionId } = params;
    const manager = scopes.resolveScopeViewManager(params);
    // A local file wins over a URL sent along with it. A path of blanks counts as no path, so the
    // URL is used then.
    const url = filePath?.trim() ? urlOfLocalFile(filePath, 'createTab', log) : params.url;
    const created = await manager.createTab({ url, isAiTab: Boolean(params.isAiTab), activate, sessionId });
    const refusal = 'createTab failed (limit reached or parent window unavailable)';
    return created ?? fail(refusal, FAILED, { key: 'tooManyTabs' });
  });
  serve('browser:registerWebView', (params) => {
    const { tabId, webContentsId: id, sessionId } = params;
    // The id is tested by its type and not by its truth, so that 0 would still be looked up. Since
    // fail never returns, both values are known to be present from here on.
    if (!tabId || typeof id !== 'number') fail('tabId and webContentsId are required');
    const page = views.find(id) ?? fail(`webview guest WebContents ${id} not found`, REFUSED);
    // Only an embedded view may become the surface of a tab. Otherwise an id sent by a page could
    // attach some other view of the application to it.
    if (page.type !== 'embedded') fail(`WebContents ${id} is not a webview guest`, REFUSED);
    const registered = scopes.resolveScopeViewManager(params).registerSurfaceWebContents(tabId, page, sessionId);
    if (!registered) fail('tab not found or surface is not webview');
  });
  serve('browser:closeTab', async (params) => {
    const tabId = required('tabId', params.tabId);
    log.info(`[Bridge:browser] closeTab request tab=${tabId} ${describe(params)}`);
    const runtimeId = resolveScopeRuntimeId(params);
    // Has to finish before the tab closes, because the text comes from the page in it. If saving
    // fails, the error ends the handler here, and the tab stays open with its text.
    await saveLastEdits(tabKeyOf(runtimeId ?? DEFAULT_RUNTIME_ID, tabId));
    if (!scopes.resolveScopeViewManager(params).closeTab(tabId, { sessionId: params.sessionId })) fail('tab not found');
    // Reached only if the manager has closed the tab. The default runtime id serves for the key
    // above, but is not used for a release.
    if (runtimeId) service.releaseTab(runtimeId, tabId);
  });
  serve('browser:holdsUnsentText', async (where) => ({ holdsText: await holdsUnsentText(where) }));
  serve('browser:switchTab', (params) => {
    const tabId = required('tabId', params.tabId);
    if (!scopes.resolveScopeViewManager(params).switchTab(tabId, params.sessionId)) fail('tab not found');
  });
  serve('browser:listTabs', (scope) => {
    const runtimeId = resolveScopeRuntimeId(scope) ?? DEFAULT_RUNTIME_ID;
    const tabs = scopes.resolveScopeViewManager(scope).listTabs(scope.sessionId);
    const logged = tabs.map((tab) => ({ ...tab, url: loggedAddress(tab.url) }));
    // The array is a list of allowed keys: other fields of a tab, such as a title, stay out of the
    // log. The answer below is built from the tabs themselves, with their addresses unchanged.
    const facts = JSON.stringify(logged, ['id', 'sessionId', 'url', 'agentControlled']);
    log.info(`[Bridge:browser] listTabs ${describe(scope)} count=${tabs.length} tabs=${facts}`);
    return tabs.map((tab) => ({ ...tab, runtimeId }));
  });
}

function serveShownView(serve: Serve, { scopes, awayFolderOf, log }: BrowserActionNeeds): void {
  const managerOf = (scope: BrowserScope) => scopes.resolveScopeViewManager(scope);
  serve('browser:setBounds', (params) => {
    const { x = 0, y = 0, width = 0, height = 0 } = params;
    managerOf(params).setBounds({ x, y, width, height }, params.sessionId);
  });
  serve('browser:setVisible', (params) => managerOf(params).setVisible(Boolean(params.visible), params.sessionId));
  // A missing value counts as interactive, and only false switches it off. setVisible above is the
  // other way round: there a missing value hides the view.
  serve('browser:setInteractive', (params) => {
    managerOf(params).setInteractive(params.interactive !== false, params.sessionId);
  });
  serve('browser:setTheme', (params) => managerOf(params).setTheme(Boolean(params.dark)));
  serve('browser:loadURL', (params) => managerOf(params).loadURL(required('url', params.url), params.tabId));
  serve('browser:loadFile', (params) => {
    return managerOf(params).loadURL(urlOfLocalFile(required('path', params.path), 'loadFile', log), params.tabId);
  });
  serve('browser:goBack', (params) => managerOf(params).goBack(params.tabId));
  serve('browser:goForward', (params) => managerOf(params).goForward(params.tabId));
  serve('browser:reload', (params) => managerOf(params).reload(params.tabId));
  serve('browser:captureForBoard', async (scope) => {
    const workspace = required('workspacePath', scope.workspacePath).trim();
    const folder = join(workspace, '.velmor', 'captures');
    // Comes before the capture and before mkdir. With recursive set, mkdir would otherwise create
    // a missing project folder anew, just to hold the picture.
    if (await awayFolderOf(workspace)) fail(`项目文件夹不存在：${workspace}`);
    const { png, url, viewport } = await managerOf(scope).captureActivePage();
    // The random name keeps one capture from overwriting another. The folder is made only once the
    // page has been captured, so a failed capture leaves nothing on the disk.
    const imagePath = join(folder, `board-capture-${randomUUID()}.png`);
    await mkdir(folder, { recursive: true });
    await writeFile(imagePath, png);
    return { imagePath, url, viewport, capturedAt: new Date().toISOString() };
  });
}

function serveAgentWork(serve: Serve, { scopes, service, log }: BrowserActionNeeds): void {
  const managerOf = (scope: BrowserScope) => scopes.resolveScopeViewManager(scope);
  serve('browser:ensureAiTab', async (scope) => {
    return (await managerOf(scope).ensureAiTab(scope.sessionId)) ?? fail('ensureAiTab failed');
  });
  serve('browser:aiTaskStart', (scope) => managerOf(scope).aiTaskStart(scope.sessionId));
  serve('browser:aiTaskEnd', (scope) => {
    const manager = managerOf(scope);
    // Read while the task is still running, as the manager need not know the tab any more once the
    // task has ended. If it is null, there is no tab to mark as done or to release.
    const tabId = manager.getAiCurrentTabId(scope.sessionId);
    manager.aiTaskEnd(scope.sessionId);
    if (tabId === null) return;
    manager.markAgentTabDone(tabId);
    const runtimeId = resolveScopeRuntimeId(scope);
    if (runtimeId) service.releaseTab(runtimeId, tabId);
  });
  serve('browser:ghostCursor', (params) => managerOf(params).setGhostCursorActive(Boolean(params.active)));
  serve('browser:bindHandleToSession', (params) => {
    const { pageHandle, sessionId } = params;
    const runtimeId = resolveScopeRuntimeId(params);
    // Only undefined counts as a missing session. The service also accepts null, so null is passed
    // on to it.
    if (!runtimeId || !pageHandle || sessionId === undefined) fail('runtimeId, pageHandle and sessionId are required');
    const ok = service.bindPageHandleToSession(runtimeId, pageHandle, sessionId);
    // The log shows just the last six characters, since a handle is what a client presents to
    // drive the tab: pg_abcdefgh appears as cdefgh.
    const facts = `runtime=${runtimeId} session=${sessionId} pageHandleSuffix=${pageHandle.slice(-6)} ok=${ok}`;
    log.info(`[Bridge:browser] bindHandleToSession ${facts}`);
    if (!ok) fail('page handle not found or tab already bound');
  });
  serve('browser:userActivity', (params) => {
    const runtimeId = resolveScopeRuntimeId(params);
    if (!runtimeId || !params.tabId) fail('tabId and runtimeId are required');
    // The service throws, for example, when it does not accept an identifier. Turning that into a
    // Refusal makes it one warning in the log; otherwise the wrapper would report it as an error.
    try {
      return service.recordUserActivity(runtimeId, params.tabId);
    } catch (error) {
      log.warn(`[Bridge:browser] userActivity rejected: ${messageOf(error)}`);
      return fail(messageOf(error));
    }
  });
}

/**
 * Mixes facts of different reach. The active tab and the agent's tab are those of the scope's
 * session, while hasWebContents looks through the manager's list without naming a session, and the
 * operation counts come from the service's one scheduler.
 */
function statusOf(scope: BrowserScope, { scopes, service, gateway }: BrowserActionNeeds): BrowserStatus {
  const manager = scopes.resolveScopeViewManager(scope);
  return {
    runtimeId: resolveScopeRuntimeId(scope),
    hasWebContents: manager.listTabs().some(({ id }) => manager.getTabWebContents(id) !== null),
    bridgeConnected: gateway.isRunning(),
    serverRunning: gateway.isRunning(),
    wsEndpoint: null,
    runningOperations: service.scheduler.runningCount,
    pendingOperations: service.scheduler.pendingCount,
    tabCount: manager.tabCount(),
    activeTabId: manager.getActiveTabId(scope.sessionId),
    aiCurrentTabId: manager.getAiCurrentTabId(scope.sessionId),
  };
}

/**
 * Gives the file: address of a path that passes the check, and refuses others with -2 and the
 * reason of the check. pathToFileURL also escapes special characters: in a name like a#1.html the
 * # becomes %23, where it would otherwise start a fragment and cut the name short.
 */
function urlOfLocalFile(path: string, action: string, log: Logger): string {
  const checked = checkLocalFilePath(existingPathOf(path));
  if ('path' in checked) return pathToFileURL(checked.path).href;
  log.warn(`[Bridge:browser] ${action} rejected: ${checked.error}`);
  return fail(checked.error, REFUSED, checked.reason);
}

function describe(scope: BrowserScope): string {
  const runtimeId = resolveScopeRuntimeId(scope) ?? DEFAULT_RUNTIME_ID;
  return `runtime=${runtimeId} workspace=${scope.workspaceId ?? '-'} session=${scope.sessionId ?? '-'}`;
}

/**
 * Gives the value back as it came, not trimmed: " t1 " keeps its blanks, while "  " and 5 are
 * refused. A caller that needs it trimmed does so itself, as captureForBoard does.
 */
function required(name: string, value: unknown): string {
  return typeof value === 'string' && value.trim() ? value : fail(`${name} is required`);
}

/**
 * The return type never lets a call stand after ?? in an expression, and tells the compiler that
 * code after a failed check is not reached.
 */
function fail(message: string, code = FAILED, reason?: RefusalReason): never {
  throw new Refusal(message, code, reason);
}
