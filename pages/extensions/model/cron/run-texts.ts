import type { CronJob } from '@velmor/shared/actions/cron';
import cronstrue from 'cronstrue';
import 'cronstrue/locales/zh_CN';
import dayjs from 'dayjs';
import { i18n } from '../../../shell/base/translation.ts';

const BADGES = { succeeded: 'success', failed: 'error', running: 'processing', cancelled: 'default' } as const;

/** In Chinese, whatever the page's language. An expression that cannot be described is given back. */
export function cronToText(expression: string): string {
  try {
    // The editor writes the working days as a list, which would be spelled out one by one.
    const shortened = expression.replace(/ 1,2,3,4,5$/, ' 1-5');
    const text = cronstrue.toString(shortened, { locale: 'zh_CN', use24HourTimeFormat: true });
    return text.replace(/,? 和 /g, '和').replaceAll(', ', '，');
  } catch {
    return expression;
  }
}

function runStatusLabel(status: string): string | undefined {
  return isRunStatus(status) ? i18n.t(`halden.automations.${status}`) : undefined;
}

export function runStatusBadge(status: string) {
  return isRunStatus(status) ? BADGES[status] : undefined;
}

export function lastRunStatusText(status = ''): string {
  return runStatusLabel(status) ?? status;
}

export function formatRunDuration(startedAt: number, finishedAt?: number): string {
  if (finishedAt === undefined) return '-';
  const ms = finishedAt - startedAt;
  if (ms < 1000) return `${ms} ms`;
  return `${ms < 60_000 ? (ms / 1000).toFixed(1) : Math.round(ms / 1000)} s`;
}

export function formatLastRunTime(ms?: number): string {
  return ms ? dayjs(ms).format('YYYY/MM/DD HH:mm') : '-';
}

/** The job's output path, else the path in its prompt. */
export function outputOfJob({ outputPath, prompt }: Pick<CronJob, 'outputPath' | 'prompt'>): string {
  return outputPath || /输出[：:]\s*([^\s,，]+)/.exec(prompt)?.[1] || '-';
}

function isRunStatus(status: string): status is keyof typeof BADGES {
  return Object.hasOwn(BADGES, status);
}
