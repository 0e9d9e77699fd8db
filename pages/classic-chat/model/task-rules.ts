import type { WorkTask, WorkTaskMessage, WorkTaskStatus, WorkTaskWorkspace } from '@velmor/shared/actions/work-task';
import { searchForm } from '@velmor/shared/search-form';
import { i18n, type Translate } from '../../shell/base/translation.ts';

const DAY_MS = 24 * 60 * 60_000;
const RECENT_MS = 7 * DAY_MS;
const MAX_RESULTS = 10;

export const taskTitle = ({ title, prompt }: Pick<WorkTask, 'title' | 'prompt'>): string => title || prompt;

/** The default workspace has an internal name, which is replaced by a translated one. */
export function workspaceName({ name, isDefault }: WorkTaskWorkspace, t: Translate): string {
  return isDefault && name === 'defaultTask' ? t('work.workspace.defaultName') : name;
}

/** Whether a task accepts no further message. A task that waits for the user's answer counts as running. */
export const isAtWork = (status: WorkTaskStatus): boolean => status === 'running' || status === 'pending';

/** The tasks of the last week for a blank query, else those with the query in their title or prompt. */
export function searchTasks(tasks: WorkTask[], query: string, now = Date.now()): WorkTask[] {
  const wanted = searchForm(query);
  const matches = ({ title, prompt, createdAt }: WorkTask) =>
    query.trim() === ''
      ? createdAt > now - RECENT_MS
      : searchForm(title).includes(wanted) || searchForm(prompt).includes(wanted);
  return tasks.filter(matches).slice(0, MAX_RESULTS);
}

export function formatTaskAge(createdAt: number, now = Date.now()): string {
  const days = Math.floor((now - createdAt) / DAY_MS);
  if (days <= 0) return formatTimeOfDay(createdAt);
  if (days === 1) return i18n.t('work.yesterday');
  if (days < 7) return i18n.t('work.daysAgo', { count: days });
  return new Date(createdAt).toLocaleDateString(i18n.language, { month: 'short', day: 'numeric' });
}

export function formatTimeOfDay(time: number): string {
  return new Date(time).toLocaleTimeString('zh-CN', { hour: '2-digit', minute: '2-digit' });
}

/** Every message of the user begins a turn. */
export function groupMessagesByTurn(messages: WorkTaskMessage[]): WorkTaskMessage[][] {
  const turns: WorkTaskMessage[][] = [];
  for (const message of messages) {
    const turn = turns.at(-1);
    if (turn && message.role !== 'user') turn.push(message);
    else turns.push([message]);
  }
  return turns;
}
