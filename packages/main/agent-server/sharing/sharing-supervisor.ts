import type { Logger } from '../../core/base/host-logger.ts';

/** Checks the shared workspaces regularly while the agent server runs. */
export class SharingSupervisor {
  private interval: NodeJS.Timeout | undefined;
  private checking = false;
  private lastKickAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly healthCheck: (reason: string) => Promise<void>,
    private readonly log: Logger,
    private readonly intervalMs = 60_000,
    private readonly throttleMs = 1000,
  ) {}

  start(): void {
    this.interval ??= setInterval(() => void this.kick('interval'), this.intervalMs);
  }

  stop(): void {
    clearInterval(this.interval);
    this.interval = undefined;
  }

  /** Does nothing while a check runs, or shortly after the last one started. Never rejects. */
  async kick(reason: string): Promise<void> {
    const now = performance.now();
    if (this.checking || now - this.lastKickAt < this.throttleMs) return;
    this.lastKickAt = now;
    this.checking = true;
    try {
      await this.healthCheck(reason);
    } catch (error) {
      this.log.warn('[SharingSupervisor] healthCheck error:', error);
    } finally {
      this.checking = false;
    }
  }
}
