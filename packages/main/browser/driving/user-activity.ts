import { BrowserAutomationError } from './automation-errors.ts';
import { isTabOfRuntime } from './tab-key.ts';

const QUIET_PERIOD_MS = 1500;

/** Keeps the agent off a tab for a short time after each input of the user. */
export class UserActivityTracker {
  private readonly activeUntil = new Map<string, number>();
  private readonly quietPeriodMs: number;
  private readonly now: () => number;

  constructor({ quietPeriodMs = QUIET_PERIOD_MS, now = () => Date.now() } = {}) {
    this.quietPeriodMs = quietPeriodMs;
    this.now = now;
  }

  /** Starts a quiet period and gives its end. */
  record(tabKey: string): number {
    const until = this.now() + this.quietPeriodMs;
    this.activeUntil.set(tabKey, until);
    return until;
  }

  /** What an operation on the tab fails with now; null outside a quiet period. */
  pauseErrorOf(tabKey: string): BrowserAutomationError | null {
    const retryAfterMs = (this.activeUntil.get(tabKey) ?? 0) - this.now();
    if (retryAfterMs <= 0) {
      this.clear(tabKey);
      return null;
    }
    return new BrowserAutomationError('USER_ACTIVE', 'The user is currently interacting with this browser tab', {
      retryAfterMs,
      suggestedAction: 'retry_after_user_is_idle',
    });
  }

  assertAvailable(tabKey: string): void {
    const error = this.pauseErrorOf(tabKey);
    if (error) throw error;
  }

  clear(tabKey: string): void {
    this.activeUntil.delete(tabKey);
  }

  clearRuntime(runtimeId: string): void {
    for (const tabKey of this.activeUntil.keys()) if (isTabOfRuntime(tabKey, runtimeId)) this.clear(tabKey);
  }
}
