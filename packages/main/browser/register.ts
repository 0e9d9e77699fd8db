/*
 * Wires the browser's parts to the application's events, its closing and its actions. One
 * coordinator is shared by the tool service and every view manager, so agent calls and tabs work
 * on the same state. Agent calls come through the gateway and the service, while the user's
 * actions find their manager through the scopes. Events of the agent server are passed on to the
 * managers in the registry, and what is typed or edited is saved or asked about before pages go.
 */
import type { AgentConfigServices } from '../agent-config/register.ts';
import { defaultWorkspaceFolder } from '../agent-config/workspaces/default-workspace.ts';
import type { AgentServerServices } from '../agent-server/register.ts';
import { awayFolders } from '../agent-server/workspaces/away-folder.ts';
import type { CoreServices } from '../core/register.ts';
import { registerBoardActions } from './boards/board-actions.ts';
import { BoardService } from './boards/board-service.ts';
import { UnsavedBoards } from './boards/unsaved-boards.ts';
import { BrowserAutomationCoordinator } from './driving/automation-coordinator.ts';
import { registerEditActions } from './editing/edit-actions.ts';
import { EditModeController } from './editing/edit-mode-controller.ts';
import { BrowserAutomationGateway } from './gateway/automation-gateway.ts';
import { registerBrowserActions } from './gateway/browser-actions.ts';
import { BrowserAutomationService } from './gateway/browser-tool-service.ts';
import { gatewayVariables } from './gateway/gateway-variables.ts';
import { openedTabIn } from './gateway/opened-pages.ts';
import { agentRuntimes } from './tabs/agent-runtimes.ts';
import { BrowserScopes } from './tabs/browser-scope.ts';
import { BrowserViewManager, type RuntimeIdentity } from './tabs/browser-view-manager.ts';
import { WebContentsViewSurface } from './tabs/native-view-surface.ts';
import { DEFAULT_RUNTIME_ID } from './tabs/runtime-id.ts';
import { BrowserRuntimeRegistry } from './tabs/runtime-registry.ts';
import { WebviewSurface } from './tabs/web-view-surface.ts';

/** A board with many photos has tens of megabytes, and a save that is running has to end before the last one starts. */
const BOARD_SAVE_LIMIT_MS = 30_000;

/** Builds the built-in browser and the board service. No browser process starts before the first tab. */
export function registerBrowser(core: CoreServices, config: AgentConfigServices, server: AgentServerServices): void {
  const { shell, actions, cleanup, mainWindow, closePolicy, pages, log } = core;
  const coordinator = new BrowserAutomationCoordinator();
  // Takes a new snapshot at each call, so a manager that keeps this function gets the present
  // state. One entry that lists the session is enough.
  const isRunning = (sessionId: string) =>
    server.events.activityStore.snapshot().some(({ runningSessionIds }) => runningSessionIds.includes(sessionId));
  const mayDiscardInput = (signal: AbortSignal) => closePolicy.askToDiscardInput(signal);
  // The window is read through a function because it can be created again after this point, and a
  // stored one would go stale.
  const questions = { dialogs: shell.dialogs, mainWindow: () => mainWindow.current, mayDiscardInput };
  const createViewManager = (identity: RuntimeIdentity) => {
    // Read each time a manager is built. Any other value, or none, gives the webview surface.
    const isNative = process.env.VELMOR_BROWSER_SURFACE === 'webcontents-view';
    const surface = isNative ? new WebContentsViewSurface(shell.views, log) : new WebviewSurface();
    return new BrowserViewManager(identity, { surface, coordinator, views: shell.views, questions, isRunning, log });
  };
  // Built outside the registry. The scopes fall back to it when an action names neither a runtime
  // nor a workspace folder.
  const browserViewManager = createViewManager({ runtimeId: DEFAULT_RUNTIME_ID });
  const browserRuntimeRegistry = new BrowserRuntimeRegistry(createViewManager, log);
  const scopes = new BrowserScopes(browserRuntimeRegistry, browserViewManager);
  // The service gets a wrapped lookup, which can also open a runtime for a listed workspace or a
  // worktree in it. The rest of this function uses the plain registry.
  const service = new BrowserAutomationService(agentRuntimes(browserRuntimeRegistry, config.workspaces), coordinator);
  const browserAutomationGateway = new BrowserAutomationGateway(service, log);
  const editModeController = new EditModeController();
  // Saving is a request to the main window, where the boards are edited, so it needs that window's
  // page to be there.
  const unsavedBoards = new UnsavedBoards(() => pages.sendToMainWindow('board:saveNow', undefined));

  mainWindow.onCreated((window) => {
    browserViewManager.setParentWindow(window);
    browserRuntimeRegistry.setParentWindow(window);
    // Each of these ends the document that held the board editors, so none of them could answer a
    // later request to save. The listeners are set again for each new window.
    for (const end of ['navigation-started', 'process-gone', 'destroyed'] as const) {
      window.page.on(end, () => unsavedBoards.forgetEditors());
    }
  });
  const holdsUnsentText = async (where?: { tabId?: string; sessionId?: string }) => {
    // A page that is edited asks to stay only for what can't be saved.
    await editModeController.saveLastEdits();
    // The managers are asked at the same time, and one that wants to stay decides for all. Without
    // a filter the question covers every tab; with no runtimes the answer is false.
    const answers = browserRuntimeRegistry.list().map(({ viewManager }) => viewManager.asksToStay(where));
    return (await Promise.all(answers)).includes(true);
  };
  // Wrapped, so that nothing the policy might pass in is taken for a tab filter.
  closePolicy.addInputSource(() => holdsUnsentText());
  closePolicy.addWebPages({
    holdAgentWork: () => browserRuntimeRegistry.list().some(({ viewManager }) => viewManager.holdsAgentWork()),
  });
  // The next user must not find the pages of the last one, nor be signed in to sites as them.
  config.userManager.onOtherUser(async () => {
    // Pages go before their storage, since one that is still open could write to it again after it
    // was cleared.
    browserRuntimeRegistry.destroyAll();
    browserViewManager.destroyAllTabs();
    // A failure is logged and goes no further, so it does not make the change of user fail.
    await shell.views.forgetStorage().catch((error) => log.error('[Browser] The pages were not forgotten:', error));
  });
  // A function, so the variables are asked for when the environment is put together and not at
  // registration.
  server.environment.addSource(() => gatewayVariables(browserAutomationGateway, log));
  server.events.eventDispatcher.on('event', (event) => {
    const tabId = openedTabIn(event);
    if (!tabId) return;
    const session = { sessionId: event.sessionID, rootSessionId: event.rootSessionID };
    // The event yields a tab's id but not its runtime, so every manager in the registry is told.
    for (const { viewManager } of browserRuntimeRegistry.list()) viewManager.noteSession(tabId, session);
  });
  server.events.activityStore.on('change', () => {
    for (const { viewManager } of browserRuntimeRegistry.list()) viewManager.deliverResults();
  });
  server.events.activityStore.on('session-deleted', ({ sessionId }) => {
    for (const { viewManager } of browserRuntimeRegistry.list()) viewManager.closeTabsOf(sessionId);
  });
  // Gets its own time limit, unlike the two stops that follow.
  cleanup.addServiceStop('unsavedBoards.saveAll', () => unsavedBoards.saveAll(), BOARD_SAVE_LIMIT_MS);
  // Edits made in a page have to be saved while its tab still exists, which the two steps below
  // put an end to.
  cleanup.addServiceStop('editModeController.saveLastEdits', () => editModeController.saveLastEdits());
  cleanup.addServiceStop('browserAutomationGateway.stop', () => browserAutomationGateway.stop());
  cleanup.addStep('closing-browser', 'browserRuntimeRegistry.destroyAll', () => browserRuntimeRegistry.destroyAll());
  // The default manager needs a step of its own, as it was built apart from the registry.
  cleanup.addStep('destroying-views', 'browserViewManager.destroyAllTabs', () => browserViewManager.destroyAllTabs());

  const awayFolderOf = awayFolders(config.workspaces, server.service);
  // Shares the scopes with the edit actions, so the same parameters lead both to the same browser.
  registerBrowserActions(actions, {
    scopes,
    registry: browserRuntimeRegistry,
    service,
    gateway: browserAutomationGateway,
    awayFolderOf,
    holdsUnsentText,
    saveLastEdits: (tabKey) => editModeController.saveLastEdits(tabKey),
    views: shell.views,
    log,
  });
  registerEditActions(actions, { scopes, controller: editModeController, log });
  registerBoardActions(actions, {
    boards: new BoardService(),
    unsavedBoards,
    awayFolderOf,
    spareFolder: defaultWorkspaceFolder(shell.paths.home),
    log,
  });
}
