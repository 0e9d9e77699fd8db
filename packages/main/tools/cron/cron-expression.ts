import type { CronValidation } from '@velmor/shared/actions/cron';
import { followTimeZone } from '@velmor/shared/time-zone';
import { Cron } from 'croner';

const PREVIEWED_RUNS = 3;
const INVALID = '无效的 cron 表达式';

export function validateCronExpression(expr = ''): CronValidation {
  const text = expr.trim();
  if (!text) return { valid: false, error: 'cron 表达式不能为空' };
  followTimeZone();
  try {
    const nextRuns = new Cron(text).nextRuns(PREVIEWED_RUNS).map(Number);
    // The library also accepts a date that never comes, such as 31 February, and a single instant.
    return nextRuns.length === PREVIEWED_RUNS ? { valid: true, nextRuns } : { valid: false, error: INVALID };
  } catch {
    return { valid: false, error: INVALID };
  }
}

/** The first local time after the given one that matches, or infinity. Throws when the expression is invalid. */
export function nextFireTime(expression: string, after: number): number {
  return new Cron(expression.trim()).nextRun(new Date(after))?.getTime() ?? Number.POSITIVE_INFINITY;
}
