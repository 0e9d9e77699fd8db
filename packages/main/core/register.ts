/*
 * Builds the core services, connects them to each other and to the actions that pages can send,
 * and hands them out for other subsystems to register with. Several services need one another, so
 * they are joined by functions that look up their target when called. `registerCore` itself opens
 * no window: that, the log and the menus wait in steps of the ready sequence. The log manager is
 * the one service that comes into being later, and it is reached through a getter.
 */
import { join } from 'node:path';
import type { DesktopShell } from '@velmor/desktop-shell';
import { getAppInfo } from './base/app-info.ts';
import type { Logger } from './base/host-logger.ts';
import { hostLogger as log, publishLogManager } from './base/host-logger.ts';
import { ActionDispatcher, attachActionDispatcher } from './channel/action-dispatcher.ts';
import { LocalAppInterface } from './channel/local-app-interface.ts';
import { PageAddressing } from './channel/page-addressing.ts';
import { CrashHandlers } from './life-cycle/crash-handlers.ts';
import { NetworkRecovery } from './life-cycle/network-recovery.ts';
import { PowerEvents } from './life-cycle/power-events.ts';
import { ProcessLifecycleCleanup } from './life-cycle/process-lifecycle-cleanup.ts';
import { QuitHandlers } from './life-cycle/quit-handlers.ts';
import { ReadySequence } from './life-cycle/ready-sequence.ts';
import { logShellEvents } from './life-cycle/shell-event-log.ts';
import { applySystemProxy } from './life-cycle/system-proxy.ts';
import { resolveAppFile } from './local-files/appfile-handler.ts';
import { dialogHost } from './local-files/dialog-host.ts';
import { registerFileOperations } from './local-files/file-operations.ts';
import { FilePreviewWindows, registerFilePreviewActions } from './local-files/file-preview-windows.ts';
import { registerLocalFileActions } from './local-files/local-file-actions.ts';
import { LogManager, registerLogActions } from './log/log-manager.ts';
import { registerCleanupActions, registerFeedbackAction } from './maintenance/maintenance-actions.ts';
import { AppSettings, settingsStoreName } from './storage/app-settings.ts';
import { KeyValueStore } from './storage/key-value-store.ts';
import { TemporaryFiles } from './storage/temporary-files.ts';
import { registerUpdaterActions } from './updater/updater-actions.ts';
import { applicationMenu } from './windows/application-menu.ts';
import { ClosePolicy } from './windows/close-policy.ts';
import { DeepLinkRouter, showDeepLink } from './windows/deep-link-router.ts';
import { afterFirstLoadAttempt } from './windows/first-load.ts';
import { MainWindow } from './windows/main-window.ts';
import { TaskNotifier } from './windows/task-notifier.ts';
import { createTray } from './windows/tray.ts';
import { registerWindowActions } from './windows/window-actions.ts';

/** The services that `host.ts` needs to finish start-up. */
export interface Host {
  deepLinks: DeepLinkRouter;
  mainWindow: MainWindow;
  ready: ReadySequence;
  quitHandlers: QuitHandlers;
}

/** What every other subsystem may use of the core, and the places where it registers. */
export interface CoreServices {
  shell: DesktopShell;
  actions: ActionDispatcher;
  localInterface: LocalAppInterface;
  ready: ReadySequence;
  cleanup: ProcessLifecycleCleanup;
  recovery: NetworkRecovery;
  powerEvents: PowerEvents;
  mainWindow: MainWindow;
  closePolicy: ClosePolicy;
  taskNotifier: TaskNotifier;
  pages: PageAddressing;
  settings: AppSettings;
  temporaryFiles: TemporaryFiles;
  log: Logger;
  /** Undefined until the "app-context" step of the ready sequence. */
  logManager: () => LogManager | undefined;
  host: Host;
}

/** Builds the channel to the pages, the log, the life cycle and the main window. */
export function registerCore(shell: DesktopShell): CoreServices {
  const actions = new ActionDispatcher();
  const localInterface = new LocalAppInterface();
  // Failures given to `throwUncaught` surface as uncaught errors, not as an exception in the
  // middle of the sequence.
  const ready = new ReadySequence(throwUncaught);
  const cleanup = new ProcessLifecycleCleanup(log);
  const recovery = new NetworkRecovery(log);
  const settings = new AppSettings(
    new KeyValueStore(shell.paths.userData, settingsStoreName(shell.packaged), log),
    log,
  );
  const temporaryFiles = new TemporaryFiles(join(shell.paths.userData, 'temp'));
  // Set by the "app-context" step. The functions below read it at each call, so they can be handed
  // out now; life-cycle events that come before that step are dropped.
  let startedLog: LogManager | undefined;
  const logManager = () => startedLog;
  const recordLifecycle = (event: string) => startedLog?.lifecycle(event);

  // A quit before the log has started finds nothing to destroy.
  const quitHandlers = new QuitHandlers(shell, cleanup, log, () => startedLog?.destroy());
  const isQuitting = () => quitHandlers.isQuitting();
  const closePolicy = new ClosePolicy({
    dialogs: shell.dialogs,
    // The close policy and the main window need each other. `mainWindow` is declared further down,
    // so reading it here directly would throw; the function reads it only when the policy asks.
    mainWindow: () => mainWindow.current,
    loadCloseBehavior: () => settings.loadCloseBehavior(),
    isQuitting,
    quit: () => quitHandlers.quit(),
  });
  // Looks up the current window at each call, for the same reason.
  const pages = new PageAddressing(shell.windows, () => mainWindow.current, log);
  // The type is written out because the arguments lead back to `mainWindow` itself, which
  // inference can't resolve.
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
  const taskNotifier = new TaskNotifier(shell, log);
  const powerEvents = new PowerEvents(recovery, recordLifecycle);

  logShellEvents(shell, log);
  localInterface.addHost('dialog', dialogHost(shell.dialogs));
  // A page that notices the network is back starts the same recovery object that the power events
  // are given.
  actions.on('network-online', () => recovery.recover('renderer:online'));
  registerLogActions(actions, logManager);
  registerWindowActions(actions, settings, shell.windows, log);
  actions.on('window:setUnsavedInput', ({ params }) => closePolicy.setUnsavedInput(params.unsaved));
  // Kept here and offered to the close policy as a further source of input, apart from the unsaved
  // input that a page reports.
  let dictating = false;
  actions.on('window:setDictating', ({ params }) => {
    dictating = params.dictating;
  });
  closePolicy.addInputSource(() => dictating);
  // Registered for each main window that is created, not only for the first.
  mainWindow.onCreated(({ page }) => {
    // A page that navigates away, crashes or is destroyed can no longer take back what it
    // reported. Without this reset, its unsaved input or dictation would go on counting for a page
    // that is gone.
    for (const end of ['navigation-started', 'process-gone', 'destroyed'] as const) {
      page.on(end, () => {
        closePolicy.setUnsavedInput(false);
        dictating = false;
      });
    }
  });
  registerFileOperations(actions, shell.dialogs, log);
  registerLocalFileActions(actions, shell, log);
  registerFilePreviewActions(actions, new FilePreviewWindows(shell.windows, temporaryFiles), log);
  // Gets the getter, not the manager, which does not exist yet. Until it does, the action answers
  // with an error.
  registerFeedbackAction(actions, logManager);
  registerCleanupActions(actions, {
    shell,
    settings,
    // Resetting the data runs the same cleanup that the quit handlers hold, so that services are
    // stopped before their files are deleted.
    stopServices: () => cleanup.run(),
    quit: () => quitHandlers.quit(),
    log,
  });
  // The returned function serves both the application menu and the tray.
  const checkForUpdates = registerUpdaterActions(actions, {
    shell,
    mainWindow,
    pages,
    cleanup,
    closePolicy,
    quitHandlers,
    settings,
    log,
  });
  // Modules add their own stops in this way, each under a phase and a label.
  cleanup.addStep('destroying-views', 'taskCompletionNotifier.stop', () => taskNotifier.stop());

  // Preparations are waited for before the main window, so only what it can't do without belongs
  // here.
  ready.addPreparation(applySystemProxy);
  // The theme and the file handler are set before the window is created, so that its first page
  // already has them.
  ready.add('main-window', () => {
    shell.windows.setThemeSource(settings.loadThemeMode());
    shell.pages.serveFiles(resolveAppFile);
    // The callback lets deep links through and starts the background steps. Neither happens while
    // the window is being created.
    afterFirstLoadAttempt(mainWindow.createMainWindow().page, () => {
      deepLinks.setReady();
      ready.runBackground();
    });
  });
  // The handler looks up hosts when a request comes, so subsystems may add theirs after this
  // registration.
  ready.add('local-interface', () => shell.pages.serveApp((request) => localInterface.handle(request)));
  ready.add('app-context', () => {
    attachActionDispatcher(actions, shell.pages);
    // The log must be started before the crash handlers are built, since they take it. From here
    // on `logManager` gives a value.
    startedLog = startLog(shell);
    new CrashHandlers(startedLog, log, shell.dialogs).install();
    // A program that crashed has left its files.
    temporaryFiles.clear();
    // Only synchronous work is done in an `exit` listener; anything left pending would be lost.
    process.once('exit', () => temporaryFiles.clear());
  });
  ready.add('power-events', () => powerEvents.wire(shell));
  ready.add('menus', () => {
    shell.windows.setApplicationMenu(applicationMenu(shell, mainWindow, closePolicy, checkForUpdates));
    // The tray exists on Windows only; the application menu is set on every platform.
    if (process.platform === 'win32') createTray(shell, mainWindow, closePolicy, log, checkForUpdates);
  });

  // `host` holds the same objects as the outer fields, plus the deep links and quit handlers,
  // which other subsystems don't get directly.
  return {
    shell,
    actions,
    localInterface,
    ready,
    cleanup,
    recovery,
    powerEvents,
    mainWindow,
    closePolicy,
    taskNotifier,
    pages,
    settings,
    temporaryFiles,
    log,
    logManager,
    host: { deepLinks, mainWindow, ready, quitHandlers },
  };
}

/** Passes a failure to the crash handlers, which are installed by the end of the same turn. */
function throwUncaught(failure: unknown): void {
  // The throw happens in a microtask, so the caller carries on with its remaining work first.
  // Thrown directly, the error would end up in the caller and break off what follows there.
  queueMicrotask(() => {
    throw failure;
  });
}

/**
 * Runs within the "app-context" step. If it throws, `startedLog` stays undefined, and actions that
 * ask for the log manager go on finding none.
 */
function startLog(shell: DesktopShell): LogManager {
  const logManager = new LogManager(shell.paths.userData, getAppInfo(shell));
  logManager.boot();
  logManager.cleanupZarnServerLogs();
  publishLogManager(logManager);
  log.info(`日志目录: ${logManager.getLogDirectory()}`);
  logManager.lifecycle('主进程就绪');
  return logManager;
}
