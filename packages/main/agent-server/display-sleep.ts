/*
 * Holds one system blocker against display sleep while the count of requests is above zero. After
 * two calls of `prevent`, the first `allow` leaves the count at 1 and the blocker running, and the
 * second stops it.
 */
import type { SystemServices } from '@velmor/desktop-shell';
import type { Logger } from '../core/base/host-logger.ts';

/** Keeps the display awake while at least one page asks for it. All windows share one count. */
export class DisplaySleep {
  private refCount = 0;
  private blocker: number | null = null;

  constructor(
    private readonly system: Pick<SystemServices, 'startSleepBlocker' | 'isSleepBlockerStarted' | 'stopSleepBlocker'>,
    private readonly log: Logger,
  ) {}

  prevent(): { refCount: number } {
    if (this.blocker === null) {
      this.blocker = this.system.startSleepBlocker('prevent-display-sleep');
      this.log.info(`[HaldenBridge] powerSaveBlocker started, id=${this.blocker}`);
    }
    this.refCount += 1;
    return { refCount: this.refCount };
  }

  allow(): { refCount: number } {
    // Stops at 0 for a surplus `allow`. At -1, the next pair of calls would miss zero and leave
    // the blocker running.
    this.refCount = Math.max(0, this.refCount - 1);
    if (this.refCount === 0 && this.blocker !== null) {
      if (this.system.isSleepBlockerStarted(this.blocker)) this.system.stopSleepBlocker(this.blocker);
      this.log.info(`[HaldenBridge] powerSaveBlocker stopped, id=${this.blocker}`);
      this.blocker = null;
    }
    return { refCount: this.refCount };
  }
}
