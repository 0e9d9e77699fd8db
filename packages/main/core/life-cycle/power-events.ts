import type { DesktopShell } from '@velmor/desktop-shell';
import type { NetworkRecovery } from './network-recovery.ts';

/** A connection that is given up for the time the machine sleeps. */
export interface Sleeper {
  pause(): void;
  resume(): void;
}

/** Restores the host's connections after the machine has slept. */
export class PowerEvents {
  private readonly sleepers: Sleeper[] = [];

  constructor(
    private readonly recovery: NetworkRecovery,
    private readonly recordLifecycle: (text: string) => void,
  ) {}

  addSleeper(sleeper: Sleeper): void {
    this.sleepers.push(sleeper);
  }

  wire(shell: Pick<DesktopShell, 'on'>): void {
    shell.on('suspend', () => {
      this.recordLifecycle('系统休眠');
      for (const sleeper of this.sleepers) sleeper.pause();
    });
    shell.on('resume', () => {
      this.recordLifecycle('系统唤醒');
      // Not left to the recovery: one that is still running from before the sleep has passed this point already.
      for (const sleeper of this.sleepers) sleeper.resume();
      return this.recovery.recover('powerMonitor:resume');
    });
    shell.on('screen-unlocked', () => {
      this.recordLifecycle('屏幕解锁');
      return this.recovery.recover('powerMonitor:unlock');
    });
  }
}
