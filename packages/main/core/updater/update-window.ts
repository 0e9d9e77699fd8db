/*
 * Keeps the latest update status and at most one window that shows it. The status can change while
 * no window is open; the page's 'update-window-ready' message then fetches the current one.
 */
import type { PageChannel, ShellWindow, WindowSystem } from '@velmor/desktop-shell';
import type { UpdateStatus } from '@velmor/shared/update-status';

/** The small window that shows a check while there is no main window, and every error that is not silenced. */
export class UpdateWindow {
  private window: ShellWindow | null = null;
  private status: UpdateStatus;

  constructor(
    private readonly windows: Pick<WindowSystem, 'open'>,
    channel: Pick<PageChannel, 'onMessage'>,
    currentVersion: string,
  ) {
    const progress = { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0 };
    this.status = { type: 'checking', version: null, currentVersion, error: null, progress };
    channel.onMessage('update-window-ready', () => this.sendStatus());
    channel.onMessage('update-window-close', () => this.close());
  }

  openUpdateWindow(): void {
    if (this.window) {
      this.window.focus();
      return;
    }
    this.window = this.windows.open({
      title: 'Velmor',
      width: 360,
      height: 280,
      resizable: false,
      frame: 'none',
      transparent: true,
      alwaysOnTop: true,
      hash: 'update',
    });
    // Cleared on 'closed' and not in `close`, because a close can be prevented. Afterwards the
    // next call opens a new window.
    this.window.on('closed', () => (this.window = null));
  }

  setStatus(change: Partial<UpdateStatus>): void {
    // A shallow merge: a given `progress` replaces the old one whole, and an earlier `error` stays
    // until it is overwritten.
    this.status = { ...this.status, ...change };
    this.sendStatus();
  }

  close(): void {
    this.window?.close();
  }

  private sendStatus(): void {
    this.window?.page.send('update-status', this.status);
  }
}
