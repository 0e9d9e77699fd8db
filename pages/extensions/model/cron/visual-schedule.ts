/*
 * Converts between the schedule that the editor shows and a five-field cron expression.
 * parseCronSchedule tries the interval patterns first, then a fixed time, and gives null for
 * anything else, on which the form keeps the raw expression. scheduleToCron goes the other way and
 * adds validity bounds for a one-time schedule, because cron has no field for a year. Clock times
 * and dates are read and written in the local time zone, while a one-time moment is held as an ISO
 * string.
 */
import type { CronJobInput } from '@velmor/shared/actions/cron';
import { momentOfOneTimeJob, ONCE_MARGIN_MS } from '@velmor/shared/one-time-job';

/** A schedule as the editor shows it. Times are "HH:mm"; weekdays count from 1 for Monday, and none means every day. */
export type VisualSchedule =
  | { mode: 'daily'; time: string; weekdays: number[] }
  | { mode: 'monthly'; time: string; day: number }
  | { mode: 'interval'; unit: IntervalUnit; value: number }
  | { mode: 'once'; datetime: string };

export type IntervalUnit = 'minute' | 'hour';

/**
 * Also stands in for an expression that has no visual form, so this one object is shared between
 * forms and must be replaced, not mutated.
 */
export const defaultSchedule: VisualSchedule = { mode: 'daily', time: '08:30', weekdays: [1, 2, 3, 4, 5] };

/** A step counts within its hour or day: "every 90 minutes" would fire every hour. */
export const MAX_INTERVAL: Record<IntervalUnit, number> = { minute: 59, hour: 24 };

export const LAST_DAY_OF_MONTH = 31;

/**
 * Both 0 and 7 are listed so that a range such as 5-7 or 0-2 reaches Sunday from either end.
 */
const CRON_DAYS = [0, 1, 2, 3, 4, 5, 6, 7];
/** 29 February may be eight years away. */
const YEARS_AHEAD = [0, 1, 2, 3, 4, 5, 6, 7, 8];

const weekdayToCronDay = (weekday: number) => weekday % 7;
/** Sunday is written as 0 or as 7. */
const cronDayToWeekday = (cronDay: number) => cronDay || 7;

/** Null when the editor cannot show the expression. */
export function parseCronSchedule(expression: string, now = new Date()): VisualSchedule | null {
  // Runs of blanks become one space, which the patterns below rely on.
  const fields = expression.trim().split(/\s+/).join(' ');
  const minutes = /^\*\/(\d+) \* \* \* \*$/.exec(fields);
  if (minutes) return { mode: 'interval', unit: 'minute', value: Number(minutes[1]) };
  const hours = /^0 \*\/(\d+) \* \* \*$/.exec(fields);
  if (hours) return { mode: 'interval', unit: 'hour', value: Number(hours[1]) };

  const fixedTime = /^(\d+) (\d+) (\d+|\*) (\d+|\*) (\S+)$/.exec(fields);
  if (!fixedTime) return null;
  const [, minute, hour, day, month, weekday = ''] = fixedTime;
  const time = clockText(Number(hour), Number(minute));
  if (day === '*') {
    // A weekday field combined with a fixed month has no visual form, so the result is null.
    const weekdays = month === '*' && weekdaysOf(weekday);
    return weekdays ? { mode: 'daily', time, weekdays } : null;
  }
  if (weekday !== '*') return null;
  if (month === '*') return { mode: 'monthly', time, day: dayOfMonth(Number(day)) };
  // Tries this year first and takes the first date that is not past: on 10 March 2025, "0 9 1 3 *"
  // gives 1 March 2026, 09:00. The getDate check rejects dates that Date rolls over, such as 29
  // February becoming 1 March in a common year; 31 February never matches and ends as null.
  const next = YEARS_AHEAD.map(
    (years) => new Date(now.getFullYear() + years, Number(month) - 1, Number(day), Number(hour), Number(minute)),
  ).find((date) => date >= now && date.getDate() === Number(day));
  return next ? { mode: 'once', datetime: next.toISOString() } : null;
}

export function scheduleToCron(schedule: VisualSchedule): { cron: string; validFrom?: number; validUntil?: number } {
  switch (schedule.mode) {
    case 'daily': {
      // Sunday becomes 0 and sorts first, so [1, 7] is written as "0,1". The default sort compares
      // text, which suffices for single digits.
      const days = schedule.weekdays.map(weekdayToCronDay).sort();
      return { cron: `${timeFields(schedule.time)} * * ${days.join(',') || '*'}` };
    }
    case 'monthly':
      return { cron: `${timeFields(schedule.time)} ${dayOfMonth(schedule.day)} * *` };
    case 'interval': {
      // Fractions are cut, and NaN or anything below 1 becomes 1, but there is no upper limit
      // here: faultOfJobForm checks MAX_INTERVAL before saving.
      const step = Math.max(1, Math.floor(schedule.value) || 1);
      return { cron: schedule.unit === 'minute' ? `*/${step} * * * *` : `0 */${step} * * *` };
    }
    case 'once': {
      const at = new Date(schedule.datetime);
      if (Number.isNaN(at.getTime())) return { cron: '0 0 1 1 *' };
      const inAYear = new Date();
      inAYear.setFullYear(inAYear.getFullYear() + 1);
      return {
        cron: cronOfInstant(at),
        // The expression has no year: it would fire in an earlier one, too.
        ...(at >= inAYear && { validFrom: at.getTime() - ONCE_MARGIN_MS }),
        validUntil: at.getTime() + ONCE_MARGIN_MS,
      };
    }
  }
}

/** The job's expression in the present time zone. */
export function cronOfJob(job: Pick<CronJobInput, 'cron' | 'validUntil'>): string {
  const moment = momentOfOneTimeJob(job);
  return moment ? cronOfInstant(moment) : job.cron;
}

/**
 * Uses local getters, and getMonth counts from 0: 5 March, 14:07 becomes "7 14 5 3 *".
 */
export function cronOfInstant(at: Date): string {
  return `${at.getMinutes()} ${at.getHours()} ${at.getDate()} ${at.getMonth() + 1} *`;
}

export function clockText(hour: number, minute: number): string {
  return [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');
}

/**
 * Missing or unreadable parts count as 0, so "9" is 9:00; ranges are not checked.
 */
export function readClock(time: string): { hour: number; minute: number } {
  const [hour, minute] = time.split(':').map((part) => Number.parseInt(part, 10));
  return { hour: hour || 0, minute: minute || 0 };
}

function timeFields(time: string): string {
  const { hour, minute } = readClock(time);
  return `${minute} ${hour}`;
}

/**
 * Clamps to 1 to 31: 0 and NaN give 1, 45 gives 31.
 */
function dayOfMonth(day: number): number {
  return Math.min(LAST_DAY_OF_MONTH, Math.max(1, Math.floor(day) || 1));
}

function weekdaysOf(field: string): number[] | null {
  if (field === '*') return [];
  const range = /^(\d+)-(\d+)$/.exec(field);
  const listed = /^\d+(,\d+)*$/.test(field) ? field.split(',').map(Number) : [];
  const days = CRON_DAYS.filter((day) =>
    range ? day >= Number(range[1]) && day <= Number(range[2]) : listed.includes(day),
  );
  // An empty list would turn the schedule into "every day".
  return days.length > 0 ? [...new Set(days.map(cronDayToWeekday))].sort() : null;
}
