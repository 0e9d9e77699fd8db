import type { Logger } from '../base/host-logger.ts';

/** Restores one connection or its data. The reason is for the log. */
export type RecoveryHandler = (reason: string) => unknown;

/** One event often comes as several: wake-up and unlock, or every window that is online again. */
const ONE_EVENT_MS = 2000;

/** Runs every recovery handler once after the machine wakes up or the network returns. */
export class NetworkRecovery {
  private readonly handlers = new Map<string, RecoveryHandler>();
  private running: Promise<void> | null = null;
  private lastStart = 0;

  constructor(
    private readonly log: Logger,
    private readonly now: () => number = Date.now,
  ) {}

  /** Each name has one handler: a later one replaces the earlier, and removing the earlier one then does nothing. */
  register(name: string, handler: RecoveryHandler): () => void {
    this.handlers.set(name, handler);
    return () => {
      if (this.handlers.get(name) === handler) this.handlers.delete(name);
    };
  }

  /** Joins a recovery in progress. Does nothing shortly after the last start. Never rejects. */
  recover(reason: string): Promise<void> {
    if (this.running !== null) return this.running;
    const sinceStart = this.now() - this.lastStart;
    // A clock that was set back must not keep the connections down.
    if (sinceStart >= 0 && sinceStart < ONE_EVENT_MS) return Promise.resolve();
    this.lastStart = this.now();
    this.running = this.runAll(reason).finally(() => {
      this.running = null;
    });
    return this.running;
  }

  private async runAll(reason: string): Promise<void> {
    await Promise.all(
      [...this.handlers].map(async ([name, handler]) => {
        try {
          await handler(reason);
        } catch (error) {
          const failure = error instanceof Error && error.message ? error.message : error;
          this.log.warn(`[NetworkRecovery] ${name} failed:`, failure);
        }
      }),
    );
  }
}
