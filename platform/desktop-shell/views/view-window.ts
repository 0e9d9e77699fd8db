import type { PageTarget } from '../chromium/page-target.ts';
import type { Size } from '../windows/window-frame.ts';

/** Long enough for what a click or a load sets in motion. */
const MINIMISE_AFTER_MS = 2000;
/** Longer than the agent thinks between two steps, as a page closes its menus when it loses the focus. */
const BACKGROUND_AFTER_MS = 60_000;

/**
 * The headless window of a view, which rests in two stages while the view is neither shown nor used. Minimised, it is
 * no longer painted, but its page stays visible and focused. Later the page becomes a background tab, which also ends
 * the animations that paint nothing. Its timers continue to run.
 */
export class ViewWindow {
  private windowId: number | undefined;
  /** One at a time, as the browser works out each step from the state before it. */
  private steps: Promise<unknown> = Promise.resolve();
  private users = 0;
  private minimised = false;
  private focused = false;
  private restTimers: NodeJS.Timeout[] = [];

  constructor(private readonly target: PageTarget) {
    target.session.onEnd(() => this.cancelRest());
  }

  /** Keeps the page painting until `use` has settled. Uses begin in the order of the calls. */
  async whileAwake<Result>(use: () => Promise<Result>): Promise<Result> {
    this.users += 1;
    this.cancelRest();
    this.setFocused(true);
    this.setMinimised(false);
    try {
      await this.steps;
      return await use();
    } finally {
      this.users -= 1;
      if (this.users === 0 && !this.target.session.isEnded()) this.planRest();
    }
  }

  /** The real window, not an emulated one: a capture of the whole page through the debugger would reset that. */
  resize(size: Size): Promise<unknown> {
    const { browser } = this.target.client;
    return this.whileAwake(() =>
      this.step((windowId) => browser.send('Browser.setContentsSize', { windowId, ...size })),
    );
  }

  private planRest(): void {
    this.restTimers = [
      setTimeout(() => this.setMinimised(true), MINIMISE_AFTER_MS),
      setTimeout(() => this.setFocused(false), BACKGROUND_AFTER_MS),
    ];
  }

  private cancelRest(): void {
    for (const timer of this.restTimers.splice(0)) clearTimeout(timer);
  }

  /** Emulated focus also keeps a page visible. The answer is not awaited, because a busy page would delay it. */
  private setFocused(focused: boolean): void {
    if (focused === this.focused) return;
    this.focused = focused;
    this.target.session.post('Emulation.setFocusEmulationEnabled', { enabled: focused });
  }

  private setMinimised(minimised: boolean): void {
    if (minimised === this.minimised) return;
    this.minimised = minimised;
    const bounds = { windowState: minimised ? 'minimized' : 'normal' } as const;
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
