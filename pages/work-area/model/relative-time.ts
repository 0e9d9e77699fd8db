import type { Translate } from '../../shell/base/translation.ts';

const MINUTE_MS = 60_000;

/** The age of a time as a text; "" for an invalid time. A time in the future counts as now. */
export function formatRelativeTime(time: string | number, t: Translate, now = Date.now()): string {
  const minutes = Math.floor((now - new Date(time).getTime()) / MINUTE_MS);
  if (Number.isNaN(minutes)) return '';
  if (minutes < 1) return t('time.justNow');
  if (minutes < 60) return t('time.minutesAgo', { count: minutes });
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? t('time.hoursAgo', { count: hours }) : t('time.daysAgo', { count: Math.floor(hours / 24) });
}
