import type { RunTiming } from '../message-model.ts';
import { NO_RUN } from '../runtime-state.ts';

/** A session whose record is gone shows the duration that its messages' own times give. */
const MAX_RECORDS = 100;

interface RunTimingRecord {
  startedAt: number;
  endedAt: number | null;
  messageIds: readonly string[];
}

export function runTimingKey(workspaceId: string, sessionId: string): string {
  return `${workspaceId}\0${sessionId}`;
}

/** Keeps the last run of each session. Times are readings of a monotonic clock. */
export class RunTimingTracker {
  /** The run that began last comes last. */
  private readonly records = new Map<string, RunTimingRecord>();

  begin(key: string, now: number): void {
    this.records.delete(key);
    this.records.set(key, { startedAt: now, endedAt: null, messageIds: [] });
    const [oldest = ''] = this.records.keys();
    if (this.records.size > MAX_RECORDS) this.records.delete(oldest);
  }

  /** Returns whether a run is open. */
  markMessage(key: string, messageId: string): boolean {
    const record = this.openRecord(key);
    if (record && !record.messageIds.includes(messageId)) record.messageIds = [...record.messageIds, messageId];
    return record !== undefined;
  }

  /** Returns whether a run was open. */
  finish(key: string, now: number): boolean {
    const record = this.openRecord(key);
    if (record) record.endedAt = Math.max(record.startedAt, now);
    return record !== undefined;
  }

  /** Forgets an open run whose end was missed, since its duration is unknown. Returns whether there was one. */
  discardOpen(key: string): boolean {
    return this.openRecord(key) !== undefined && this.records.delete(key);
  }

  snapshot(key: string, now: number): RunTiming {
    const record = this.records.get(key);
    if (!record) return NO_RUN;
    const { startedAt, endedAt, messageIds } = record;
    return { active: endedAt === null, durationMs: Math.max(0, Math.round((endedAt ?? now) - startedAt)), messageIds };
  }

  private openRecord(key: string): RunTimingRecord | undefined {
    const record = this.records.get(key);
    return record?.endedAt === null ? record : undefined;
  }
}
