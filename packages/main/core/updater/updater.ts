/*
 * Drives the update client through checks, downloads and failures, and turns its events into
 * messages for the main window's page, the window title and the update window. A page's request
 * returns an Outcome that says only whether the step could be carried out; findings, progress and
 * errors arrive through the events wired up in the constructor. A download is tracked by an abort
 * token and a task, which are dropped together once the client's promise settles. Errors other
 * than a cancellation take one of three ways: a network error during a download pauses it, the
 * first proxy error restarts it over direct connections, and the rest end it.
 */
import type { UpdateClient } from '@velmor/desktop-shell';
import type { Outcome } from '@velmor/shared/actions/updater';
import type { DownloadProgress } from '@velmor/shared/update-status';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';
import type { PageAddressing } from '../channel/page-addressing.ts';
import type { MainWindow } from '../windows/main-window.ts';
import { StallWatch } from './stall-watch.ts';
import type { UpdateSession } from './update-session.ts';
import type { UpdateWindow } from './update-window.ts';

/** Failures that pause a download instead of ending it. */
const NETWORK_ERROR =
  /ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|ECONNRESET|ECONNABORTED|ECONNREFUSED|ETIMEDOUT|ERR_INTERNET_DISCONNECTED|ERR_PROXY_CONNECTION_FAILED|net::ERR_|socket hang up/;

interface UpdaterParts {
  client: UpdateClient;
  session: Pick<UpdateSession, 'switchToDirectConnections'>;
  updateWindow: UpdateWindow;
  mainWindow: Pick<MainWindow, 'current' | 'bringForward'>;
  pages: Pick<PageAddressing, 'sendToMainWindow'>;
  currentVersion: string;
  log: Logger;
}

/** Checks and downloads when a page or the menu asks, and reports each step of the update client to the pages. */
export class Updater {
  /** The running check was not asked for by the user, so its error is only logged. */
  private silentMode = false;
  /** Only for a check of the update window. */
  private checkInProgress = false;
  /**
   * Set once and not reset, so this object switches away from the proxy at most once; a later
   * proxy error pauses the download like other network errors.
   */
  private proxyFallbackUsed = false;
  /**
   * Held until the client's promise settles, so an aborted download still counts as in progress
   * while it winds down.
   */
  private downloadToken: AbortController | null = null;
  /**
   * Does not reject, because success and failure both run forget. restartDownload can therefore
   * wait for it without handling an error.
   */
  private downloadTask: Promise<void> | null = null;
  private restartTask: Promise<Outcome> | null = null;
  private readonly stallWatch = new StallWatch((seconds) => this.onStall(seconds));

  constructor(private readonly parts: UpdaterParts) {
    const { client } = parts;
    client.on('update-available', ({ version }) => this.onAvailable(version));
    client.on('update-not-available', () => this.onNotAvailable());
    client.on('download-progress', (progress) => this.onProgress(progress));
    client.on('update-downloaded', ({ version }) => this.onDownloaded(version));
    client.on('error', (error) => this.onError(error));
  }

  private get downloadInProgress(): boolean {
    return this.downloadToken !== null;
  }

  /**
   * Code 0 means only that the check ran to its end; whether there is an update reaches the page
   * through the client's events. When one is found, silentMode keeps its value until a download, a
   * later event or another check sets it.
   */
  async checkForUpdate(manual: boolean): Promise<Outcome> {
    this.silentMode = !manual;
    try {
      await this.parts.client.check();
      return { code: 0, data: null };
    } catch (error) {
      this.silentMode = false;
      return { code: -1, message: messageOf(error) || '检查更新失败' };
    }
  }

  async checkForUpdatesFromMenu(): Promise<void> {
    const { client, mainWindow, updateWindow, pages, log } = this.parts;
    if (mainWindow.current) return pages.sendToMainWindow('updater:menu-check', {});
    updateWindow.openUpdateWindow();
    // Comes before the early return, so a menu click during a download brings the window back with
    // that state and starts no second check.
    updateWindow.setStatus({ type: this.downloadInProgress ? 'downloading' : 'checking' });
    if (this.checkInProgress || this.downloadInProgress) return;

    this.checkInProgress = true;
    try {
      if (await client.check()) {
        // Only the main window can start a download. Its own first check offers this one.
        mainWindow.bringForward();
        updateWindow.close();
      } else {
        updateWindow.setStatus({ type: 'not-available' });
      }
    } catch (error) {
      updateWindow.setStatus({ type: 'error', error: messageOf(error) });
      log.error('Check for updates error:', error);
    } finally {
      this.checkInProgress = false;
    }
  }

  downloadUpdate(): Outcome {
    // Ends the silence that an automatic check may have left behind; otherwise fail would only log
    // an error of this download.
    this.silentMode = false;
    return this.startUpdateDownload();
  }

  /** Cancels the download. A paused download would be started again by the page when the network returns. */
  cancelUpdate(): Outcome {
    this.cancelUpdateDownload();
    this.endDownload();
    return { code: 0 };
  }

  /** A call during a restart gets that one's result. */
  restartDownload(source: 'renderer' | 'proxy-fallback'): Promise<Outcome> {
    const { log } = this.parts;
    if (this.restartTask !== null) {
      log.info(`[updater] restartDownload: already in progress, skipping (${source})`);
      return this.restartTask;
    }
    log.info(`[updater] restartDownload: ${source}`);
    this.downloadToken?.abort();
    // The aborted download has to settle first, so that the old and the new one do not overlap and
    // forget has already cleared the old token. With no task, the null resolves and the start
    // follows right away.
    this.restartTask = Promise.resolve(this.downloadTask)
      .then(() => this.startUpdateDownload())
      .finally(() => (this.restartTask = null));
    return this.restartTask;
  }

  private startUpdateDownload(): Outcome {
    const token = new AbortController();
    this.downloadToken = token;
    const forget = () => {
      // A download that settles late must not clear the token and task of the one that replaced
      // it.
      if (this.downloadToken !== token) return;
      this.downloadToken = null;
      this.downloadTask = null;
    };
    try {
      // A failure arrives as the client's "error" event.
      this.downloadTask = this.parts.client.download(token.signal).then(forget, forget);
      this.parts.log.info('Download started');
      return { code: 0 };
    } catch (error) {
      forget();
      return { code: -1, msg: messageOf(error) || '启动下载失败' };
    }
  }

  private cancelUpdateDownload(): void {
    if (!this.downloadToken) return;
    this.parts.log.info('[updater] cancellationToken.cancel() triggered');
    this.downloadToken.abort();
  }

  private onAvailable(version: string): void {
    this.parts.log.info('Update available:', version);
    this.parts.pages.sendToMainWindow('updater:update-available', { version });
  }

  private onNotAvailable(): void {
    this.parts.log.info('No updates available');
    this.parts.pages.sendToMainWindow('updater:update-not-available', { version: this.parts.currentVersion });
    this.silentMode = false;
  }

  private onProgress(reported: DownloadProgress): void {
    const { pages, mainWindow, updateWindow } = this.parts;
    // A last report of a cancelled download must not start the stall check again.
    if (this.downloadToken?.signal.aborted) return;
    // The page, the title and the update window share one rounded figure: 42.6 becomes 43 in all
    // three.
    const progress = { ...reported, percent: Math.round(reported.percent) };
    // Unpacking follows the last byte, and may take longer than a stall.
    if (progress.transferred < progress.total) this.stallWatch.noteProgress();
    else this.stallWatch.stop();
    pages.sendToMainWindow('updater:download-progress', progress);
    mainWindow.current?.setTitle(`Velmor - 正在下载更新 ${progress.percent}%`);
    updateWindow.setStatus({ type: 'downloading', progress });
  }

  private onDownloaded(version: string): void {
    const { pages, mainWindow, updateWindow, currentVersion, log } = this.parts;
    log.info('Update downloaded:', { version, currentVersion });
    this.endDownload();
    this.silentMode = false;
    pages.sendToMainWindow('updater:update-downloaded', { version });
    // The update window cannot offer the restart, and would stay at 100%.
    if (mainWindow.current) updateWindow.close();
  }

  private onError(error: Error): void {
    const { log } = this.parts;
    if (error.name === 'CancellationError') {
      log.info('[updater] error suppressed: CancellationError (intentional cancel)');
      return;
    }
    const text = error.message;
    log.error('Update error:', text);
    // The order decides. A network error without a download, as during a check, goes to fail.
    // During one, "net::ERR_PROXY_CONNECTION_FAILED" leads to dropProxy the first time and to
    // pause the second, while "ECONNRESET" pauses straight away. The token tells these cases
    // apart, so the event has to arrive before the download's promise settles.
    if (!this.downloadInProgress || !NETWORK_ERROR.test(text)) this.fail(text);
    else if (text.includes('ERR_PROXY_CONNECTION_FAILED') && !this.proxyFallbackUsed) void this.dropProxy();
    else this.pause(`network-error: ${text}`);
  }

  private async dropProxy(): Promise<void> {
    const { session, log } = this.parts;
    // Set before the first await, so another proxy error during the switch pauses the download
    // instead of starting a second fallback.
    this.proxyFallbackUsed = true;
    log.info('[updater] proxy failed, falling back to direct connection');
    try {
      await session.switchToDirectConnections();
      await this.restartDownload('proxy-fallback');
    } catch (error) {
      log.error('[updater] proxy fallback failed:', error);
    }
  }

  private onStall(seconds: number): void {
    this.parts.log.warn(`[updater] no progress for ${seconds}s, cancelling download`);
    this.cancelUpdateDownload();
    this.pause(`stall-${seconds}s`);
  }

  /**
   * Unlike endDownload, this leaves the title at its last percentage, since the download may still
   * go on.
   */
  private pause(reason: string): void {
    this.parts.log.info(`[updater] download paused: ${reason}`);
    this.stallWatch.stop();
    this.parts.pages.sendToMainWindow('updater:download-paused', { reason });
  }

  private fail(message: string): void {
    const { pages, updateWindow, log } = this.parts;
    // Precedes the silent return, so the title and the stall watch are reset even when the error
    // is only logged. The silence covers one error: the next is shown.
    this.endDownload();
    if (this.silentMode) {
      this.silentMode = false;
      log.info('[updater] error suppressed in silent mode');
      return;
    }
    pages.sendToMainWindow('updater:error', { message });
    updateWindow.openUpdateWindow();
    updateWindow.setStatus({ type: 'error', error: message });
  }

  /**
   * Leaves the token alone; forget drops it when the promise settles.
   */
  private endDownload(): void {
    this.stallWatch.stop();
    this.parts.mainWindow.current?.setTitle(`Velmor(v${this.parts.currentVersion})`);
  }
}
