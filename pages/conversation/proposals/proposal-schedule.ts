/*
 * Translates a proposal's schedule into a cron expression, a readable description and a job.
 * proposalToJobDraft first rules out what this computer cannot run, then lets timingOf build the
 * expression, and buildProposalJobInput completes that draft into the input for creation.
 * cronOfSchedule also serves on its own, for comparing a plan with the job made from it. The clock
 * matters to one-time plans alone, so their conversion can change from one call to the next.
 */
import type { CronJobInput } from '@velmor/shared/actions/cron';
import { ONCE_MARGIN_MS } from '@velmor/shared/one-time-job';
import { clockText, cronOfInstant } from '../../extensions/model/cron/visual-schedule.ts';
import type { Translate } from '../../shell/base/translation.ts';
import type { AutomationProposal, ProposalSchedule } from './automation-proposal.ts';

const DAYS_PER_WEEK = 7;

type Timing = Pick<CronJobInput, 'cron' | 'validFrom' | 'validUntil'>;
type ProposalJobDraft = Timing & { workspaceId: string; name: string; prompt: string };

export type ProposalConversion =
  | { supported: true; draft: ProposalJobDraft }
  | { supported: false; reason: 'cloud' | 'calendar' | 'timezone' | 'model' | 'workspace' | 'schedule' };

/**
 * The job that a proposal would become at this moment, or why this computer cannot run it.
 * @param workspaceId The workspace of the conversation, the only one in which the proposal may create a job.
 */
export function proposalToJobDraft(
  proposal: AutomationProposal,
  workspaceId: string,
  localTimeZone = Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC',
): ProposalConversion {
  const { name, instructions, schedule } = proposal;
  // The first reason that applies is the one reported, so the order decides what the user reads.
  if (proposal.executionTarget === 'cloud') return { supported: false, reason: 'cloud' };
  if (schedule.kind === 'calendar') return { supported: false, reason: 'calendar' };
  // Names are compared, not offsets: Asia/Taipei is refused on a computer set to Asia/Shanghai.
  if (schedule.timezone !== localTimeZone) return { supported: false, reason: 'timezone' };
  // The draft has no field for a model, so a plan that names one would lose it.
  if (proposal.model) return { supported: false, reason: 'model' };
  const isOwn = !proposal.workspaceId || proposal.workspaceId === workspaceId;
  if (!workspaceId || !isOwn) return { supported: false, reason: 'workspace' };
  const timing = timingOf(schedule);
  if (!timing) return { supported: false, reason: 'schedule' };
  return { supported: true, draft: { workspaceId, name, prompt: instructions, ...timing } };
}

export function buildProposalJobInput(
  proposal: AutomationProposal,
  { workspaceId, ...draft }: ProposalJobDraft,
  description: string,
): CronJobInput {
  // The workspaceId is taken out of the draft because createJob gets it as a separate argument.
  return {
    ...draft,
    description,
    enabled: true,
    source: { type: 'custom' },
    automationProposalId: proposal.proposalId,
  };
}

export function describeProposalSchedule(schedule: ProposalSchedule, language: string, t: Translate): string {
  const dayNames = (days: number[]) =>
    days.map((day) => weekdayName(day, language)).join(t('halden.automations.proposal.schedule.daySeparator'));
  switch (schedule.kind) {
    case 'once':
      return new Date(schedule.at).toLocaleString(language, { dateStyle: 'medium', timeStyle: 'short' });
    case 'daily':
      return t('halden.automations.proposal.schedule.daily', { time: clockText(schedule.hour, schedule.minute) });
    case 'weekly':
      return t('halden.automations.proposal.schedule.weekly', {
        days: dayNames(schedule.daysOfWeek),
        time: clockText(schedule.hour, schedule.minute),
      });
    case 'interval': {
      const days = selectedDays(schedule.daysOfWeek);
      return t('halden.automations.proposal.schedule.intervalWindow', {
        days: days
          ? t('halden.automations.proposal.schedule.selectedDays', { days: dayNames(days) })
          : t('halden.automations.proposal.schedule.everyDay'),
        start: clockText(schedule.startHour, 0),
        end: clockText(schedule.endHour, 0),
        hours: schedule.everyHours,
      });
    }
    case 'calendar':
      return t('halden.automations.proposal.schedule.calendar');
  }
}

/** "" for a calendar schedule, which has no expression. */
export function cronOfSchedule(schedule: ProposalSchedule): string {
  switch (schedule.kind) {
    case 'once':
      return cronOfInstant(new Date(schedule.at));
    case 'daily':
      return `${schedule.minute} ${schedule.hour} * * *`;
    case 'weekly':
      return `${schedule.minute} ${schedule.hour} * * ${schedule.daysOfWeek.join(',')}`;
    case 'interval': {
      const { startHour, endHour, everyHours, daysOfWeek } = schedule;
      // The end hour is left out: 9 to 18 every 3 hours gives ceil(9 / 3) = 3 runs, at 9, 12 and
      // 15. Every 4 hours gives ceil(9 / 4) = 3 runs, at 9, 13 and 17.
      const length = Math.ceil((endHour - startHour) / everyHours);
      const hours = Array.from({ length }, (_, step) => startHour + step * everyHours);
      return `0 ${hours.join(',')} * * ${selectedDays(daysOfWeek)?.join(',') ?? '*'}`;
    }
    case 'calendar':
      return '';
  }
}

/**
 * Null for a one-time plan whose minute has begun: 09:05:30 asked for at 09:05:10 is refused,
 * because 09:05:00 has passed.
 */
function timingOf(schedule: ProposalSchedule): Timing | null {
  const cron = cronOfSchedule(schedule);
  if (schedule.kind !== 'once') return { cron };
  const { at } = schedule;
  // The job fires at the start of the minute. A time that is out of range compares as false.
  const isAhead = new Date(at).setSeconds(0, 0) > Date.now();
  // The expression has no year and would match again a year later. The validity window around the
  // moment confines it to one.
  return isAhead ? { cron, validFrom: at - ONCE_MARGIN_MS, validUntil: at + ONCE_MARGIN_MS } : null;
}

/** Nothing when the schedule holds on every day. */
function selectedDays(days: number[] | undefined): number[] | undefined {
  // Validated days are distinct and lie between 0 and 6, so seven of them are the whole week and
  // "*" can stand for them.
  return days?.length === DAYS_PER_WEEK ? undefined : days;
}

function weekdayName(day: number, language: string): string {
  // 1 January 2023 was a Sunday.
  return new Date(2023, 0, 1 + day).toLocaleDateString(language, { weekday: 'short' });
}
