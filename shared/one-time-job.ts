import type { CronJobInput } from './actions/cron.ts';

/** A cron expression repeats every year. A one-time job expires this long after its time, and so runs once. */
export const ONCE_MARGIN_MS = 60_000;

/** Time zones are up to 14 hours ahead of UTC. */
const MAX_ZONE_OFFSET_MS = 14 * 60 * 60_000;

/**
 * The moment at which a one-time job runs, and nothing for a repeated job. The expression names it in the time zone in
 * which the job was saved, so after a journey only the end of its dates tells it.
 */
export function momentOfOneTimeJob({
  cron = '',
  validUntil,
}: Partial<Pick<CronJobInput, 'cron' | 'validUntil'>>): Date | undefined {
  const fields = /^(\d+) (\d+) (\d+) (\d+) \*$/.exec(cron.trim())?.slice(1).map(Number);
  if (!fields || !validUntil) return undefined;
  const [minute = 0, hour, day, month = 1] = fields;
  const moment = new Date(validUntil - ONCE_MARGIN_MS);
  // The dates of a yearly job can end at any other time.
  const isOfExpression = [-1, 0, 1].some((years) => {
    const inUtc = Date.UTC(moment.getUTCFullYear() + years, month - 1, day, hour, minute);
    return Math.abs(inUtc - moment.getTime()) <= MAX_ZONE_OFFSET_MS;
  });
  return isOfExpression && moment.getUTCSeconds() === 0 ? moment : undefined;
}
