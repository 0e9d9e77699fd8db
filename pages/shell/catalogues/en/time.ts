/*
 * English wording for how long ago something happened, in counted and fixed forms.
 */
import type { Translated } from '../translated.ts';
import type { time as zh } from '../zh/time.ts';

/**
 * With a count of 1, `daysAgo_one` gives "1 day ago". The abbreviations "min" and "hr" read the
 * same for one and many.
 */
export const time: Translated<typeof zh> = {
  today: 'Today',
  yesterday: 'Yesterday',
  justNow: 'Just now',
  minutesAgo: '{{count}} min ago',
  hoursAgo: '{{count}} hr ago',
  daysAgo: '{{count}} days ago',
  daysAgo_one: '{{count}} day ago',
  dayBeforeYesterday: 'Day before yesterday',
  daysAgo3: '3 days ago',
  daysAgo4: '4 days ago',
  daysAgo5: '5 days ago',
  daysAgo6: '6 days ago',
  lastWeek: 'Last week',
  weeksAgo2: '2 weeks ago',
  weeksAgo3: '3 weeks ago',
  weeksAgo4: '4 weeks ago',
  lastMonth: 'Last month',
};
