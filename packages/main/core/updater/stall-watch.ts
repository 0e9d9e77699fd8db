const CHECK_INTERVAL_MS = 5000;
const STALL_TIMEOUT_MS = 15_000;

/** Notices a download that makes no progress. */
export class StallWatch {
  private lastProgressAt = 0;
  private stallTimer: NodeJS.Timeout | undefined;

  constructor(private readonly onStall: (seconds: number) => void) {}

  /** Starts the watch, unless it runs. */
  noteProgress(): void {
    this.lastProgressAt = Date.now();
    this.stallTimer ??= setInterval(() => {
      const silentMs = Date.now() - this.lastProgressAt;
      if (silentMs > STALL_TIMEOUT_MS) this.onStall(Math.round(silentMs / 1000));
    }, CHECK_INTERVAL_MS);
  }

  stop(): void {
    clearInterval(this.stallTimer);
    this.stallTimer = undefined;
  }
}
