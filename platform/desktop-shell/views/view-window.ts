import type { PageTarget } from '../chromium/page-target.ts';
import type { Size } from '../windows/window-frame.ts';

/** Long enough for what a click or a load sets in motion. */
const SLEEP_AFTER_MS = 2000;

/**
 * The headless window of a view. It is minimised while nobody shows or uses the view, which stops its painting. The
 * page does not notice: with its focus emulated it stays visible and focused, and its timers run.
 */
export class ViewWindow {
  private windowId: number | undefined;
  /** One at a time, as the browser works out each step from the state before it. */
  private steps: Promise<unknown> = Promise.resolve();
  private users = 0;
  private asleep = false;
  private sleepTimer: NodeJS.Timeout | undefined;

  constructor(private readonly target: PageTarget) {
    target.session.onEnd(() => clearTimeout(this.sleepTimer));
  }

  /** Keeps the page painting until `use` has settled. Uses begin in the order of the calls. */
  async whileAwake<Result>(use: () => Promise<Result>): Promise<Result> {
    this.users += 1;
    clearTimeout(this.sleepTimer);
    this.setAsleep(false);
    try {
      await this.steps;
      return await use();
    } finally {
      this.users -= 1;
      if (this.users === 0) this.sleepTimer = setTimeout(() => this.setAsleep(true), SLEEP_AFTER_MS).unref();
    }
  }

  /** The real window, not an emulated one: a capture of the whole page through the debugger would reset that. */
  resize(size: Size): Promise<unknown> {
    const { browser } = this.target.client;
    return this.whileAwake(() =>
      this.step((windowId) => browser.send('Browser.setContentsSize', { windowId, ...size })),
    );
  }

  private setAsleep(asleep: boolean): void {
    if (asleep === this.asleep) return;
    this.asleep = asleep;
    const bounds = { windowState: asleep ? 'minimized' : 'normal' } as const;
    void this.step((windowId) => this.target.client.browser.send('Browser.setWindowBounds', { windowId, bounds }));
  }

  private step(change: (windowId: number) => Promise<unknown>): Promise<unknown> {
    const { id, client } = this.target;
    this.steps = this.steps
      .then(async () => {
        this.windowId ??= (await client.browser.send('Browser.getWindowForTarget', { targetId: id })).windowId;
        await change(this.windowId);
      })
      // The page has gone.
      .catch(() => undefined);
    return this.steps;
  }
}
