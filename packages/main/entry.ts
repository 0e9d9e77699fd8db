import type { DesktopShell } from '@velmor/desktop-shell';
import { registerAccountActions } from './agent-config/account/account-actions.ts';
import { createAccount } from './agent-config/account.ts';
import { GlobalManager } from './agent-config/cloud/global-manager.ts';
import { registerPlexaActions } from './agent-config/cloud/plexa-account-api.ts';
import { registerModelSettingsActions } from './agent-config/model-settings/model-settings-actions.ts';
import { inheritedEnvironment } from './agent-config/programs/sidecar-env.ts';
import { ensureDefaultWorkspace } from './agent-config/workspaces/default-workspace.ts';
import { migrateLegacyWorkspaceStore } from './agent-config/workspaces/legacy-workspace-import.ts';
import { openWorkspaceState, type WorkspaceState } from './agent-config/workspaces/workspace-state.ts';
import { registerAgentServer } from './agent-server/agent-server.ts';
import { publishAppContext } from './app-context.ts';
import { getAppInfo } from './core/base/app-info.ts';
import { hostLogger as log, publishLogManager } from './core/base/host-logger.ts';
import { ActionDispatcher, attachActionDispatcher } from './core/channel/action-dispatcher.ts';
import { LocalAppInterface } from './core/channel/local-app-interface.ts';
import { PageAddressing } from './core/channel/page-addressing.ts';
import type { HostGround } from './core/host-ground.ts';
import { CrashHandlers } from './core/life-cycle/crash-handlers.ts';
import { NetworkRecovery } from './core/life-cycle/network-recovery.ts';
import { PowerEvents } from './core/life-cycle/power-events.ts';
import { ProcessLifecycleCleanup } from './core/life-cycle/process-lifecycle-cleanup.ts';
import { QuitHandlers } from './core/life-cycle/quit-handlers.ts';
import { ReadySequence } from './core/life-cycle/ready-sequence.ts';
import { applySystemProxy } from './core/life-cycle/system-proxy.ts';
import { resolveAppFile } from './core/local-files/appfile-handler.ts';
import { dialogHost } from './core/local-files/dialog-host.ts';
import { LogManager, registerLogActions } from './core/log/log-manager.ts';
import { AppSettings, settingsStoreName } from './core/storage/app-settings.ts';
import { KeyValueStore } from './core/storage/key-value-store.ts';
import { applicationMenu } from './core/windows/application-menu.ts';
import { ClosePolicy } from './core/windows/close-policy.ts';
import { DeepLinkRouter, showDeepLink } from './core/windows/deep-link-router.ts';
import { MainWindow } from './core/windows/main-window.ts';
import { TaskNotifier } from './core/windows/task-notifier.ts';
import { createTray } from './core/windows/tray.ts';
import { registerWindowActions } from './core/windows/window-actions.ts';

/** What the start of the process goes on with, once every module has registered. */
export interface Host {
  deepLinks: DeepLinkRouter;
  mainWindow: MainWindow;
  ready: ReadySequence;
  quitHandlers: QuitHandlers;
}

/**
 * The host's modules, in the order in which they register. Everything the program does begins with a line here: an
 * action that pages can ask for, a step of the start, a stop of the clean-up. Nothing runs yet.
 */
export function registerModules(shell: DesktopShell): Host {
  const actions = new ActionDispatcher();
  const ready = new ReadySequence(throwUncaught);
  const cleanup = new ProcessLifecycleCleanup(log);
  const recovery = new NetworkRecovery(log);
  const settings = new AppSettings(
    new KeyValueStore(shell.paths.userData, settingsStoreName(shell.packaged), log),
    log,
  );
  // Opened on first use: a second start of the program, which ends at once, must not touch the list.
  let workspaceState: WorkspaceState | undefined;
  const getWorkspaceState = () => {
    workspaceState ??= openWorkspaceState(shell.paths.userData, shell.paths.home, log);
    return workspaceState;
  };
  const logManager = () => globalThis.velmor?.logManager;
  const recordLifecycle = (event: string) => logManager()?.lifecycle(event);

  const quitHandlers = new QuitHandlers(shell, cleanup, log, () => logManager()?.destroy());
  const quit = () => quitHandlers.quit();
  const isQuitting = () => quitHandlers.isQuitting();

  const closePolicy = new ClosePolicy({
    dialogs: shell.dialogs,
    mainWindow: () => mainWindow.current,
    loadCloseBehavior: () => settings.loadCloseBehavior(),
    isQuitting,
    quit,
  });
  const pages = new PageAddressing(shell.windows, () => mainWindow.current, log);
  const mainWindow: MainWindow = new MainWindow({
    shell,
    settings,
    pages,
    log,
    isQuitting,
    recordLifecycle,
    closePolicy,
  });
  const deepLinks = new DeepLinkRouter((link) => showDeepLink(link, mainWindow, pages));
  const localInterface = new LocalAppInterface();
  const taskNotifier = new TaskNotifier(shell, log);
  const powerEvents = new PowerEvents(recovery, recordLifecycle);

  const ground: HostGround = {
    shell,
    actions,
    ready,
    cleanup,
    recovery,
    powerEvents,
    localInterface,
    pages,
    closePolicy,
    taskNotifier,
    settings,
    workspaces: getWorkspaceState,
    log,
  };

  const account = createAccount(ground);
  const { userManager, cloudApi, origins } = account;
  const globalManager = new GlobalManager({ cloudApi, shell, pages, recovery, webOrigin: origins.web, log });
  const agentServer = registerAgentServer(ground, account);
  registerAccountActions(actions, userManager, globalManager, cloudApi, agentServer);
  registerModelSettingsActions(actions, {
    ...ground,
    ...account,
    server: agentServer,
    installation: shell,
    sidecarEnv: inheritedEnvironment,
  });
  registerPlexaActions(actions, account.plexaAccount);
  localInterface.addHost('dialog', dialogHost(shell.dialogs));
  registerLogActions(actions, logManager);
  registerWindowActions(actions, settings, shell.windows);
  cleanup.addStep('destroying-views', 'taskCompletionNotifier.stop', () => taskNotifier.stop());

  ready.addPreparation(applySystemProxy);
  ready.add('main-window', () => {
    shell.windows.setThemeSource(settings.loadThemeMode());
    shell.pages.serveFiles(resolveAppFile);
    mainWindow.createMainWindow().page.on('load-finished', () => {
      deepLinks.setReady();
      ready.runBackground();
    });
  });
  ready.add('agent-config-schema', () => void account.injector.refreshSchemaCache());
  ready.add('workspaces', () => {
    const workspaces = getWorkspaceState();
    ensureDefaultWorkspace(workspaces, shell.paths.home, log);
    for (const { path, workspaceType } of workspaces.bootstrap().workspaces) {
      if (workspaceType === 'local' && path) account.injector.removeLegacyControlChrome(path);
    }
    migrateLegacyWorkspaceStore(workspaces, shell.paths.userData, log);
  });
  ready.add('local-interface', () => shell.pages.serveApp((request) => localInterface.handle(request)));
  ready.add('app-context', () => {
    attachActionDispatcher(actions, shell.pages);
    const logManager = startLog(shell);
    new CrashHandlers(logManager, log, shell.dialogs).install();
    publishAppContext({
      logManager,
      userManager,
      globalManager,
      get win() {
        return mainWindow.current;
      },
    });
    globalThis.logAtWeb = (message) => pages.sendToMainWindow('logAtWeb', { message });
    void userManager.loadUserInfo();
  });
  ready.add('power-events', () => powerEvents.wire(shell, actions));
  ready.add('menus', () => {
    shell.windows.setApplicationMenu(applicationMenu(shell, mainWindow, closePolicy));
    if (process.platform === 'win32') createTray(shell, mainWindow, closePolicy);
  });

  return { deepLinks, mainWindow, ready, quitHandlers };
}

/** Where nobody catches it, a failure reaches the crash handlers, which are in place by the end of the turn. */
function throwUncaught(failure: unknown): void {
  queueMicrotask(() => {
    throw failure;
  });
}

function startLog(shell: DesktopShell): LogManager {
  const logManager = new LogManager(shell.paths.userData, getAppInfo(shell));
  logManager.boot();
  logManager.cleanupZarnServerLogs();
  publishLogManager(logManager);
  log.info(`日志目录: ${logManager.getLogDirectory()}`);
  return logManager;
}
