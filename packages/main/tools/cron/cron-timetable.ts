import { followTimeZone } from '@velmor/shared/time-zone';
import { nextFireTime } from './cron-expression.ts';

/** Timers stand still during sleep and ignore a changed clock, so the wall clock is read at least this often. */
const MAX_WAIT_MS = 30_000;
/** A fire that is later than this was missed, by sleep or a clock set forward, and is not made up. */
const MAX_DELAY_MS = 60_000;
/** A clock set back by less repeats no fire. A larger step corrects a wrong clock, and the schedule starts anew. */
const MAX_SET_BACK_MS = 3 * 60 * 60_000;

interface Entry {
  expression: string;
  /** The time from which `due` was computed. */
  after: number;
  due: number;
  fire(): void;
  end?: { time: number; call(): void };
}

/** Calls back at the times of cron expressions. All entries share one timer. */
export class CronTimetable {
  private readonly entries = new Map<string, Entry>();
  private timer: NodeJS.Timeout | undefined;
  private wakeAt = Number.POSITIVE_INFINITY;
  private timeZone = followTimeZone();

  get size(): number {
    return this.entries.size;
  }

  /**
   * Adds an entry, or replaces one whose expression differs. Throws when the expression is invalid.
   * @param lastFire Keeps a fire of an earlier process from being repeated after the clock was set back.
   * @param since A fire that was due after this is late, not missed.
   */
  set(key: string, expression: string, fire: () => void, lastFire = 0, since = Date.now()): void {
    // Computing the time again could skip a fire that is due this moment.
    if (this.entries.get(key)?.expression === expression) return;
    this.entries.delete(key);
    const now = Date.now();
    const after = lastFire - now < MAX_SET_BACK_MS ? Math.max(lastFire, since) : since;
    const due = nextFireTime(expression, after);
    this.entries.set(key, { expression, after, due, fire });
    if (due < this.wakeAt || this.timer === undefined) this.wakeBy(due);
  }

  /** Calls back once after the given time, if there is an entry then. Unlike a fire, this is made up after sleep. */
  setEnd(key: string, time: number, call: () => void): void {
    const known = this.entries.get(key);
    if (known) known.end = { time, call };
  }

  delete(key: string): void {
    this.entries.delete(key);
  }

  keys(): string[] {
    return [...this.entries.keys()];
  }

  clear(): void {
    this.entries.clear();
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private tick(): void {
    this.timer = undefined;
    const now = Date.now();
    const zoneBefore = this.timeZone;
    this.timeZone = followTimeZone();
    const calls: (() => void)[] = [];
    let next = Number.POSITIVE_INFINITY;
    for (const entry of this.entries.values()) {
      if (this.timeZone !== zoneBefore) entry.due = nextFireTime(entry.expression, entry.after);
      // The time that was due may be long past while a later one has just come.
      if (entry.due <= now - MAX_DELAY_MS) entry.due = nextFireTime(entry.expression, now - MAX_DELAY_MS);
      if (entry.due <= now) calls.push(entry.fire);
      if (entry.due <= now || entry.after - now >= MAX_SET_BACK_MS) {
        entry.after = now;
        entry.due = nextFireTime(entry.expression, now);
      }
      if (entry.end && entry.end.time < now) {
        calls.push(entry.end.call);
        entry.end = undefined;
      }
      next = Math.min(next, entry.due);
    }
    if (this.entries.size > 0) this.wakeBy(next);
    for (const call of calls) call();
  }

  private wakeBy(time: number): void {
    clearTimeout(this.timer);
    const now = Date.now();
    this.wakeAt = Math.min(time, now + MAX_WAIT_MS);
    this.timer = setTimeout(() => this.tick(), Math.max(0, this.wakeAt - now));
  }
}
