import type { ConversationSummary } from '@velmor/shared/actions/cloud-chat';

/** Each group with the age in calendar days at which the next group begins. */
const GROUPS = [
  ['today', 1],
  ['yesterday', 2],
  ['dayBeforeYesterday', 3],
  ['daysAgo3', 4],
  ['daysAgo4', 5],
  ['daysAgo5', 6],
  ['daysAgo6', 7],
  ['lastWeek', 14],
  ['weeksAgo2', 21],
  ['weeksAgo3', 28],
  ['weeksAgo4', 30],
  ['lastMonth', Number.POSITIVE_INFINITY],
] as const;

const DAY_MS = 86_400_000;

/** All twelve groups, the newest first. A row without a readable time joins none. */
export function groupChatHistory(items: ConversationSummary[], now = Date.now()) {
  const groupOf = ({ createTime }: ConversationSummary) => {
    // Rounded, because a day on which the clocks change is an hour longer or shorter.
    const age = Math.round((startOfDay(now) - startOfDay(createTime)) / DAY_MS);
    return GROUPS.find(([, endsAt]) => age < endsAt)?.[0];
  };
  const groupOfItem = items.map(groupOf);
  return GROUPS.map(([key]) => ({ key, items: items.filter((_, index) => groupOfItem[index] === key) }));
}

const startOfDay = (time: string | number) => new Date(time).setHours(0, 0, 0, 0);
