import type { EventEmitter } from 'node:events';
import { writeSync } from 'node:fs';
import type { DesktopShell, Preventable } from '@velmor/desktop-shell';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';
import type { ProcessLifecycleCleanup } from './process-lifecycle-cleanup.ts';

/** An update whose installation the user has requested. */
export interface InstallRequest {
  source: string;
  /** ISO 8601. */
  requestedAt: string;
  phase: 'preparing' | 'installing';
  /** The clean-up has run for it already, so its quit must not wait for another one. */
  cleanupComplete: boolean;
}

/** Handles quit requests, signals and the closing of the last window. */
export class QuitHandlers {
  private quitting = false;
  private cleaningUp = false;
  private signalled = false;
  private installRequest: () => InstallRequest | null = () => null;

  constructor(
    private readonly shell: DesktopShell,
    private readonly cleanup: ProcessLifecycleCleanup,
    private readonly log: Logger,
    /** Writes out and closes the log: the last thing before the end. */
    private readonly closeLog: () => void,
  ) {}

  /** After this, windows may close and crashed pages are not reloaded. */
  isQuitting(): boolean {
    return this.quitting;
  }

  /** False while the program ends only to start again with an update. */
  isEndingForGood(): boolean {
    return this.quitting && this.installRequest() === null;
  }

  quit(): void {
    this.quitting = true;
    this.shell.quit();
  }

  /** Lets the updater report the install request that is in progress. */
  setInstallRequestSource(source: () => InstallRequest | null): void {
    this.installRequest = source;
  }

  install(program: Pick<EventEmitter, 'on'> = process): void {
    this.shell.on('quit-requested', (event) => this.onBeforeQuit(event));
    this.shell.on('about-to-quit', ({ defaultPrevented }) => {
      this.log.info('[ProcessLifecycle] will-quit', { defaultPrevented, ...this.installState() });
    });
    this.shell.on('quit', ({ exitCode }) => {
      this.log.info('[ProcessLifecycle] quit', { exitCode, ...this.installState() });
      // The quit for an update ends here, without `cleanUpAndExit`.
      this.closeLog();
    });
    this.shell.on('all-windows-closed', () => {
      // On other systems the dock or the tray shows the program again.
      if (process.platform !== 'darwin' && process.platform !== 'win32') this.shell.quit();
    });
    // SIGHUP arrives when the terminal that started the program is closed.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) program.on(signal, () => this.onSignal(signal));
  }

  private onBeforeQuit(event: Preventable): void {
    const request = this.installRequest();
    this.log.info('[ProcessLifecycle] before-quit', {
      currentVersion: this.shell.version,
      ...this.installState(),
      installRequestAt: request?.requestedAt ?? null,
      isCleaningUp: this.cleaningUp,
    });
    this.quitting = true;
    if (request?.cleanupComplete) {
      const { installRequestSource } = this.installState();
      this.log.info('[ProcessLifecycle] update quit passed through', { installRequestSource });
      return;
    }
    // A second quit request does not wait for the clean-up.
    if (this.cleaningUp) return;
    this.cleaningUp = true;
    event.preventDefault();
    void this.cleanUpAndExit();
  }

  private async cleanUpAndExit(): Promise<void> {
    try {
      await this.cleanup.run();
      this.log.info('[ProcessLifecycle] cleanup complete; calling app.exit(0)', this.installState());
      this.closeLog();
    } catch {
      // The log could not be closed, and there is no other place to say so.
    }
    this.shell.exit(0);
  }

  /** A signal allows no clean-up, because the sender may soon send SIGKILL. */
  private onSignal(signal: NodeJS.Signals): void {
    if (this.signalled) return;
    this.signalled = true;
    printLine(`[Main] received ${signal}, killing sidecars synchronously`);
    try {
      printLine(`[Main] sync cleanup done, killed=${this.cleanup.killSidecarsNow()}`);
    } catch (error) {
      printLine(`[Main] sync cleanup failed: ${messageOf(error)}`);
    }
    this.shell.exit(0);
  }

  private installState(): { isInstallingUpdate: boolean; installRequestSource: string | null } {
    const request = this.installRequest();
    return { isInstallingUpdate: request !== null, installRequestSource: request?.source ?? null };
  }
}

function printLine(text: string): void {
  try {
    // Written at once: the process ends in this same turn.
    writeSync(process.stdout.fd, `${text}\n`);
  } catch {
    // The terminal that read the output has been closed.
  }
}
