/*
 * Assembles the updater's parts for one feed and connects them to the host. One session serves
 * both as the client's network and as the updater's means to leave a proxy, so a switch there
 * affects the client's next requests. The client is shared as well: the updater and the installer
 * act on the same download.
 */
import { resolve } from 'node:path';
import type { DesktopShell } from '@velmor/desktop-shell';
import { proxySettingsOf } from '@velmor/shared/proxy-settings';
import isAbove from 'semver/functions/gt.js';
import type { Logger } from '../base/host-logger.ts';
import { serviceOrigins } from '../base/service-origins.ts';
import type { PageAddressing } from '../channel/page-addressing.ts';
import type { ProcessLifecycleCleanup } from '../life-cycle/process-lifecycle-cleanup.ts';
import type { QuitHandlers } from '../life-cycle/quit-handlers.ts';
import type { AppSettings } from '../storage/app-settings.ts';
import type { ClosePolicy } from '../windows/close-policy.ts';
import type { MainWindow } from '../windows/main-window.ts';
import { UpdateInstaller } from './update-installer.ts';
import { UpdateSession } from './update-session.ts';
import type { UpdateTarget } from './update-target.ts';
import { UpdateWindow } from './update-window.ts';
import { Updater } from './updater.ts';

export interface UpdaterServices {
  shell: DesktopShell;
  mainWindow: MainWindow;
  pages: PageAddressing;
  cleanup: ProcessLifecycleCleanup;
  closePolicy: ClosePolicy;
  quitHandlers: QuitHandlers;
  settings: AppSettings;
  log: Logger;
}

export interface LoadedUpdater {
  updater: Updater;
  installer: UpdateInstaller;
}

/** Builds the updater around the shell's update client. */
export async function loadUpdater(services: UpdaterServices, target: UpdateTarget): Promise<LoadedUpdater> {
  const { shell, mainWindow, pages, cleanup, closePolicy, quitHandlers, settings, log } = services;
  const currentVersion = shell.version;
  // `releasePath` has no leading slash, so the one here is the only separator.
  const feedUrl = `${serviceOrigins().update}/${target.releasePath}`;
  // An unusable proxy address was reported at the start.
  const session = new UpdateSession(proxySettingsOf(process.env, () => {}));
  // Awaited before anything is registered: if it rejects, no quit handler source or page listener
  // is left behind.
  const client = await shell.loadUpdateClient({
    feedUrl,
    versionFolder: resolve(shell.paths.app, '../..'),
    network: session,
    // Strictly newer by version order, not by text: against 1.9.0, 1.10.0 is newer, and 1.9.0
    // itself is not.
    isNewer: (version) => isAbove(version, currentVersion),
    // A function, so the setting is read when the client asks and not fixed at loading.
    language: () => settings.loadLanguage(),
  });
  log.info('[updater-index] update client loaded');
  log.info(`[updater-index] setting feed URL (${target.channel}): ${feedUrl}`);

  const updateWindow = new UpdateWindow(shell.windows, shell.pages, currentVersion);
  const updater = new Updater({ client, session, updateWindow, mainWindow, pages, currentVersion, log });
  const installer = new UpdateInstaller({ client, cleanup, closePolicy, pages, currentVersion, log });
  // Passes a function because `request` starts as null and is replaced by a new object in each
  // phase.
  quitHandlers.setInstallRequestSource(() => installer.request);
  // The outcome is dropped here; the pages learn of the stages from the installer's broadcasts.
  shell.pages.onMessage('update-install', () => void installer.requestUpdateInstall('ipc:update-install'));
  return { updater, installer };
}
