/*
 * Maps a workspace and session to the start of the latest run that was marked for them. An entry
 * leaves the map through `consume`, or through a sweep once it is older than fifteen minutes.
 */
import type { Logger } from '../../core/base/host-logger.ts';

const SWEEP_INTERVAL_MS = 60_000;
const MAX_AGE_MS = 15 * 60_000;

interface PendingRun {
  startedAt: number;
  deviceId?: string;
}

/** Remembers the runs that phones have started, because only their end is reported to the phones. */
export class PendingRunTracker {
  private readonly runs = new Map<string, PendingRun>();
  private sweeping: NodeJS.Timeout | undefined;

  constructor(private readonly log: Logger) {}

  /**
   * A second mark for the same session replaces the first, with a new start time and device.
   */
  markRunStarted(workspaceId: string, sessionId: string, deviceId?: string): void {
    if (!workspaceId || !sessionId) return;
    const key = keyOf(workspaceId, sessionId);
    this.runs.set(key, { startedAt: Date.now(), deviceId });
    // One timer serves all entries, and `unref` lets the process exit while it is pending.
    this.sweeping ??= setInterval(() => this.sweep(), SWEEP_INTERVAL_MS).unref();
    this.log.info(`[PendingRunTracker] Marked ${key} (deviceId=${deviceId ?? 'unknown'})`);
  }

  /** Returns the run and forgets it. Null when no phone started the session's last run. */
  consume(workspaceId: string, sessionId: string): PendingRun | null {
    const key = keyOf(workspaceId, sessionId);
    const run = this.runs.get(key);
    if (!run) return null;
    this.runs.delete(key);
    this.log.info(`[PendingRunTracker] Consumed ${key} (age=${Date.now() - run.startedAt}ms)`);
    return run;
  }

  private sweep(): void {
    const stale = [...this.runs].filter(([, { startedAt }]) => Date.now() - startedAt > MAX_AGE_MS);
    for (const [key] of stale) this.runs.delete(key);
    if (stale.length > 0) this.log.info(`[PendingRunTracker] Swept ${stale.length} stale entries`);
    if (this.runs.size > 0) return;
    clearInterval(this.sweeping);
    // Must be reset, or `??=` in `markRunStarted` would not start a new timer.
    this.sweeping = undefined;
  }
}

function keyOf(workspaceId: string, sessionId: string): string {
  return `${workspaceId}:${sessionId}`;
}
