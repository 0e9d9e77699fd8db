import type { DesktopShell, ShellWindow } from '@velmor/desktop-shell';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';

const DOCK_BOUNCES_AT_MS = [0, 1100, 2200];
const FLASH_MS = 5000;

/**
 * Draws the user's attention when an agent session ends while the app is in the background: the dock icon bounces on
 * macOS, the task-bar button flashes on Windows. Linux has no such custom.
 */
export class TaskNotifier {
  private dockTimers: NodeJS.Timeout[] = [];
  private endFlash: (() => void) | null = null;

  constructor(
    private readonly shell: Pick<DesktopShell, 'isReady' | 'windows' | 'system'>,
    private readonly log: Logger,
    private readonly platform: NodeJS.Platform = process.platform,
  ) {}

  onTaskCompleted(): void {
    if (!this.shell.isReady() || this.isApplicationInForeground()) return;
    if (this.platform === 'darwin') this.bounceDock();
    if (this.platform === 'win32') this.flashWindowsTaskbar();
  }

  isApplicationInForeground(): boolean {
    const window = this.shell.windows.focused();
    return window !== null && !window.isDestroyed() && window.isVisible() && window.isFocused();
  }

  stop(): void {
    this.stopDockBounce();
    this.stopWindowsFlash();
  }

  private bounceDock(): void {
    this.stopDockBounce();
    this.dockTimers = DOCK_BOUNCES_AT_MS.map((delay) =>
      setTimeout(() => this.attempt('Dock bounce', () => this.shell.system.bounceDock()), delay),
    );
  }

  private stopDockBounce(): void {
    for (const timer of this.dockTimers) clearTimeout(timer);
    this.dockTimers = [];
  }

  private flashWindowsTaskbar(): void {
    const window = this.shell.windows.all().find((candidate) => !candidate.isDestroyed());
    if (!window) return;
    this.stopWindowsFlash();
    const forgetFocus = window.on('focused', () => this.stopWindowsFlash());
    const timer = setTimeout(() => this.stopWindowsFlash(), FLASH_MS);
    this.endFlash = () => {
      clearTimeout(timer);
      forgetFocus();
      this.attempt('Taskbar flash', () => stopFlashing(window));
    };
    this.attempt('Taskbar flash', () => window.flash(true));
  }

  private stopWindowsFlash(): void {
    const endFlash = this.endFlash;
    this.endFlash = null;
    endFlash?.();
  }

  /** The notice is optional, so a refusal by the system is only logged at the debug level. */
  private attempt(what: string, action: () => void): void {
    try {
      action();
    } catch (error) {
      this.log.debug(`[TaskNotifier] ${what} unavailable:`, messageOf(error));
    }
  }
}

function stopFlashing(window: ShellWindow): void {
  if (!window.isDestroyed()) window.flash(false);
}
