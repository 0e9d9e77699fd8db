import type { SessionStore } from '../session-store.ts';
import { type RunTimingTracker, runTimingKey } from './run-timing.ts';

const TICK_MS = 1000;

/** Publishes the open session's `runTiming`: at each change, and every second while a run is open. */
export class RunClock {
  private readonly key: string;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly store: SessionStore,
    private readonly tracker: RunTimingTracker,
  ) {
    this.key = runTimingKey(store.workspaceId, store.sessionId);
    store.closed.addEventListener('abort', () => clearTimeout(this.timer));
    this.publish();
  }

  /** @param elapsedMs How long the turn has been going on already. */
  begin(elapsedMs = 0): void {
    this.tracker.begin(this.key, performance.now() - elapsedMs);
    this.publish();
  }

  beginUnlessActive(elapsedMs: number): void {
    if (!this.tracker.snapshot(this.key, performance.now()).active) this.begin(elapsedMs);
  }

  markMessage(messageId: string): void {
    // This is called for every token; the timing keeps its identity unless the message is new.
    if (this.store.state.runTiming.messageIds.includes(messageId)) return;
    if (this.tracker.markMessage(this.key, messageId)) this.publish();
  }

  finish(): void {
    if (this.tracker.finish(this.key, performance.now())) this.publish();
  }

  discardOpen(): void {
    if (this.tracker.discardOpen(this.key)) this.publish();
  }

  private publish(): void {
    clearTimeout(this.timer);
    if (this.store.closed.aborted) return;
    const runTiming = this.tracker.snapshot(this.key, performance.now());
    this.store.update({ runTiming });
    if (runTiming.active) this.timer = setTimeout(() => this.publish(), TICK_MS - (runTiming.durationMs % TICK_MS));
  }
}
