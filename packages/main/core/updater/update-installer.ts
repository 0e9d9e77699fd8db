/*
 * Takes an install from the request to the call that quits the program. The steps run from
 * harmless to irreversible: look for a downloaded update, ask for consent, stop the services, then
 * quit and install. A refusal in the first two therefore leaves the services running. Along the
 * way `request` tells the quit handlers the current phase, and the windows get each stage as a
 * broadcast.
 */
import type { UpdateClient } from '@velmor/desktop-shell';
import { INSTALL_DECLINED, type Outcome, type UpdaterMessages } from '@velmor/shared/actions/updater';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';
import type { PageAddressing } from '../channel/page-addressing.ts';
import type { ProcessLifecycleCleanup } from '../life-cycle/process-lifecycle-cleanup.ts';
import type { InstallRequest } from '../life-cycle/quit-handlers.ts';
import type { ClosePolicy } from '../windows/close-policy.ts';

const CLEANUP_STEP_LIMIT_MS = 5000;

/**
 * Narrowed to the methods used here, so that a test can pass small plain objects.
 */
interface InstallerParts {
  client: UpdateClient;
  cleanup: Pick<ProcessLifecycleCleanup, 'run'>;
  closePolicy: Pick<ClosePolicy, 'confirmLeaving'>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  currentVersion: string;
  log: Logger;
}

/** Stops the host's services, and then lets the update client quit and install. */
export class UpdateInstaller {
  /** Read by the quit handlers. */
  request: InstallRequest | null = null;
  /**
   * The attempt under way, or null between attempts.
   */
  private running: Promise<Outcome> | null = null;

  constructor(private readonly parts: InstallerParts) {
    const { client, log, currentVersion } = parts;
    // Reads `request` when the event fires, not now; it is null if the event comes without a
    // request made here.
    client.on('before-quit-for-update', () =>
      log.info('[updater] before-quit-for-update received', {
        installRequestSource: this.request?.source ?? null,
        installRequestAt: this.request?.requestedAt ?? null,
        currentVersion,
      }),
    );
  }

  /** A request during another one gets that one's result. */
  requestUpdateInstall(source: string): Promise<Outcome> {
    // Cleared once the attempt settles, so a declined or failed one can be repeated. A second
    // click while the user is still being asked gets the same promise, and its own `source` is not
    // logged.
    this.running ??= this.install(source).finally(() => (this.running = null));
    return this.running;
  }

  private async install(source: string): Promise<Outcome> {
    const { client, cleanup, closePolicy, log, currentVersion } = this.parts;
    const asked = { source, requestedAt: new Date().toISOString() };
    log.info('[updater] install request received', { ...asked, currentVersion });
    // The services that the clean-up stops stay stopped, so it must not run for nothing.
    if (!client.hasDownloadedUpdate()) {
      log.error('[updater] install request ignored: no update is downloaded');
      return { code: -1, msg: '安装更新失败' };
    }
    if (!(await closePolicy.confirmLeaving('update'))) {
      log.info('[updater] install request declined: work is under way');
      // A code of its own lets callers tell a refusal by the user from a failure.
      return { code: INSTALL_DECLINED };
    }

    // Set only after consent, so the quit handlers see no install request while the question is
    // open.
    this.request = { ...asked, phase: 'preparing', cleanupComplete: false };
    this.report('stopping-services');
    await cleanup.run({ timeoutMs: CLEANUP_STEP_LIMIT_MS, onStage: (stage) => this.report(stage) });
    // Must precede `quitAndInstall`, so that handlers running during the quit find the clean-up
    // complete.
    this.request = { ...asked, phase: 'installing', cleanupComplete: true };
    this.report('installing');
    try {
      // Logged first: the process may end inside the call.
      log.info('[updater] quitAndInstall invoked', asked);
      client.quitAndInstall();
      // Means only that the call returned without throwing, not that the update is installed.
      return { code: 0 };
    } catch (error) {
      log.error('[updater] quitAndInstall threw', error);
      // Withdraws the request, so a later ordinary quit does not find it.
      this.request = null;
      return { code: -1, msg: messageOf(error) || '安装更新失败' };
    }
  }

  private report(stage: UpdaterMessages['updater:install-progress']['stage']): void {
    // A failed delivery is only logged; the install goes on without the page.
    this.parts.pages.broadcastToWindows('updater:install-progress', { stage }, (error) =>
      this.parts.log.debug('[updater] install progress not delivered:', error),
    );
  }
}
