import { INSTALL_DECLINED, type Outcome } from '@velmor/shared/actions/updater';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import type { EventHub, PageEvents } from '../../shell/host/event-hub.ts';
import * as host from './updater-client.ts';

export interface UpdateState {
  status: 'idle' | 'checking' | 'downloading' | 'downloaded';
  downloadPercent: number;
  /** "" until the first check has read it. */
  currentVersion: string;
  /** A download has started. */
  showProgressBar: boolean;
  /** An update was found, and the user has not asked to download it. */
  showStartupConfirm: boolean;
  /** The update is downloaded and can be installed. */
  showInstallBar: boolean;
  paused: boolean;
  installing: boolean;
}

export interface UpdateToasts {
  info(text: string): void;
  success(text: string): void;
  error(text: string): void;
  inSlot(slot: string, type: 'loading' | 'error', text: string, seconds?: number): void;
}

/** A manual check downloads what it finds. A manual or menu check also says when it finds nothing. */
interface Check {
  origin: 'startup' | 'manual' | 'menu';
}

const STARTUP_DELAY_MS = 2000;
const STARTUP_CHECK_LIMIT_MS = 15_000;
const MANUAL_CHECK_LIMIT_MS = 10_000;
const RETRY_TOAST_SECONDS = 2;

const DOWNLOAD_STARTED = { status: 'downloading', downloadPercent: 0, showProgressBar: true } as const;

/** The main window's view of the program's updates. The host does the work and reports each step. */
export class UpdaterStore {
  private state: UpdateState = {
    status: 'idle',
    downloadPercent: 0,
    currentVersion: '',
    showProgressBar: false,
    showStartupConfirm: false,
    showInstallBar: false,
    paused: false,
    installing: false,
  };
  private readonly listeners = new Set<() => void>();
  private initialised = false;
  private check: Check | null = null;

  constructor(
    private readonly hub: EventHub<PageEvents>,
    private readonly toasts: UpdateToasts,
  ) {}

  getState = (): UpdateState => this.state;

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  /** Listens to the host for the life of the page, and schedules the first check. Later calls do nothing. */
  initUpdaterEvents(): void {
    if (this.initialised) return;
    this.initialised = true;
    const { hub } = this;
    hub.on('updater:update-available', () => this.onAvailable());
    hub.on('updater:update-not-available', () => this.onNotAvailable());
    hub.on('updater:download-progress', ({ percent }) => this.patch({ downloadPercent: percent, paused: false }));
    hub.on('updater:download-paused', () => this.patch({ paused: true }));
    hub.on('updater:update-downloaded', () =>
      this.patch({
        status: 'downloaded',
        downloadPercent: 100,
        showProgressBar: true,
        showInstallBar: true,
        paused: false,
      }),
    );
    hub.on('updater:install-progress', () => this.patch({ installing: true, showInstallBar: true }));
    hub.on('updater:error', ({ message }) => this.onError(message));
    hub.on('updater:menu-check', () => void this.checkFromMenu());
    setTimeout(() => void this.checkAtStartup(), STARTUP_DELAY_MS);
  }

  checkForUpdate = async (): Promise<void> => {
    const { status } = this.state;
    // In the idle state, a running check was started by the program or the menu. This one replaces it.
    if (this.check && status !== 'idle') return;
    if (status === 'downloading') return this.announceDownload();
    if (status === 'downloaded') return this.patch({ showInstallBar: true });

    const check = this.beginCheck('manual');
    this.patch({ status: 'checking' });
    setTimeout(() => this.abandon(check), MANUAL_CHECK_LIMIT_MS);
    try {
      await this.readVersion();
      if ((await host.requestUpdateCheck({ manual: true })).code !== 0) this.abandon(check);
    } catch {
      this.toasts.error(i18n.t('update.checkFailedToast'));
      this.abandon(check);
    }
  };

  confirmStartupUpdate = (): Promise<void> => {
    this.patch({ showStartupConfirm: false, ...DOWNLOAD_STARTED });
    return this.download();
  };

  installUpdate = async (): Promise<void> => {
    this.patch({ installing: true });
    const reply = await host.installUpdate().catch((error: unknown) => ({ code: -1, message: messageOf(error) }));
    if (reply.code === 0) return;
    this.patch({ installing: false });
    if (reply.code === INSTALL_DECLINED) return;
    this.toasts.error(reasonOf(reply) || i18n.t('update.installFailed'));
  };

  retryDownload = async (): Promise<void> => {
    this.toasts.inSlot('updater-retry', 'loading', i18n.t('update.retryingToast'), RETRY_TOAST_SECONDS);
    this.patch({ paused: false, status: 'downloading' });
    try {
      if ((await host.restartUpdate()).code !== 0) this.patch({ paused: true });
    } catch {
      this.patch({ paused: true });
      this.toasts.inSlot('updater-retry', 'error', i18n.t('update.retryFailed'));
    }
  };

  /** Call it when the network returns. */
  resumeIfPaused = (): void => {
    if (!this.state.paused) return;
    console.info('[updater] network restored, resuming download...');
    // After a failure the download stays paused, and the button still offers a retry.
    host.restartUpdate().catch(() => {});
  };

  private async checkAtStartup(): Promise<void> {
    if (this.check || this.state.status !== 'idle') return;
    const check = this.beginCheck('startup');
    const limit = setTimeout(() => this.abandon(check), STARTUP_CHECK_LIMIT_MS);
    try {
      await this.readVersion();
      if ((await host.requestUpdateCheck({ manual: false })).code !== 0) this.abandon(check);
    } catch {
      // The user did not start this check, so its failure is not shown.
      this.abandon(check);
    }
    clearTimeout(limit);
  }

  private async checkFromMenu(): Promise<void> {
    if (this.check) return this.toasts.info(i18n.t('update.checkingToast'));
    if (this.state.status === 'downloading') return this.announceDownload();
    if (this.state.status === 'downloaded') {
      this.patch({ showInstallBar: true });
      return this.toasts.info(i18n.t('update.readyToast'));
    }
    const check = this.beginCheck('menu');
    const reply = await host.requestUpdateCheck({ manual: true }).catch(() => null);
    if (reply?.code === 0) return;
    // When "updater:error" has ended the check, its toast has given the reason already.
    if (reply && this.check === check) this.toasts.error(reasonOf(reply) || i18n.t('update.checkFailedToast'));
    this.abandon(check);
  }

  private onAvailable(): void {
    const wanted = this.check?.origin === 'manual';
    this.check = null;
    // A manual check may run beside the one at the start. The later answer must not hide the download.
    if (!wanted && ['downloading', 'downloaded'].includes(this.state.status)) return;
    this.patch({ paused: false, ...(wanted ? DOWNLOAD_STARTED : { showStartupConfirm: true }) });
    if (wanted) void this.download();
  }

  private onNotAvailable(): void {
    if (this.check && this.check.origin !== 'startup') this.toasts.success(i18n.t('update.latest'));
    this.check = null;
    this.patch({ status: 'idle', showProgressBar: false });
  }

  private onError(message: string): void {
    this.check = null;
    this.patch({ status: 'idle', showProgressBar: false, showStartupConfirm: false, paused: false, installing: false });
    this.toasts.inSlot('updater-error', 'error', message || i18n.t('update.checkFailed'));
  }

  /** A download that does not start counts as paused, so that the button offers a retry. */
  private async download(): Promise<void> {
    const reply = await host.downloadUpdate().catch(() => null);
    if (reply?.code !== 0) this.patch({ paused: true });
  }

  private beginCheck(origin: Check['origin']): Check {
    this.check = { origin };
    return this.check;
  }

  /** Does nothing once the check has ended: a late timer must not end a later check or a download. */
  private abandon(check: Check): void {
    if (this.check !== check) return;
    this.check = null;
    this.patch({ status: 'idle' });
  }

  private async readVersion(): Promise<void> {
    const { code, data } = await host.getAppVersion();
    if (code === 0 && data) this.patch({ currentVersion: data.version });
  }

  private announceDownload(): void {
    this.toasts.info(i18n.t('update.downloadingUpdateToast', { percent: this.state.downloadPercent }));
  }

  private patch(change: Partial<UpdateState>): void {
    this.state = { ...this.state, ...change };
    for (const listener of this.listeners) listener();
  }
}

function reasonOf({ message, msg }: Outcome): string | undefined {
  return message || msg;
}
