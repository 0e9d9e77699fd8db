import type { CronJob, CronJobInput, CronJobPatch } from '@velmor/shared/actions/cron';
import { momentOfOneTimeJob } from '@velmor/shared/one-time-job';
import dayjs, { type Dayjs } from 'dayjs';
import {
  defaultSchedule,
  MAX_INTERVAL,
  parseCronSchedule,
  scheduleToCron,
  type VisualSchedule,
} from './visual-schedule.ts';

/** Prefills the form of a new job. */
export type AutomationPreset = Partial<Omit<CronJobInput, 'enabled'>>;

export interface JobForm extends Pick<CronJobInput, 'source' | 'automationProposalId'> {
  name: string;
  description: string;
  prompt: string;
  outputPath: string;
  enabled: boolean;
  workspaceId: string;
  schedule: VisualSchedule;
  /** The time field holds a text that is no time, so the schedule is not what the user sees. */
  unreadableTime: boolean;
  /** An expression that has no visual form. Unless it is empty, it takes the schedule's place. */
  rawCron: string;
  /** The first and the last day. */
  range: [Dayjs | null, Dayjs | null];
  /** Which of the range's fields hold a text that is no date. */
  unreadableDates: [boolean, boolean];
}

type Times = Pick<JobForm, 'schedule' | 'range'>;

const TIMES = ['cron', 'validFrom', 'validUntil'] as const;

export const NO_RANGE: JobForm['range'] = [null, null];

export function fillJobForm(from: Partial<CronJob>, workspaceId: string): JobForm {
  const { name = '', description = '', prompt = '', outputPath = '', enabled = true, cron = '' } = from;
  const moment = momentOfOneTimeJob(from);
  const schedule = moment ? ({ mode: 'once', datetime: moment.toISOString() } as const) : parseCronSchedule(cron);
  const dayOf = (time?: number) => (time ? dayjs(time) : null);
  return {
    name,
    description,
    prompt,
    outputPath,
    enabled,
    source: from.source ?? { type: 'custom' },
    automationProposalId: from.automationProposalId,
    workspaceId: from.workspaceId || workspaceId,
    schedule: schedule ?? defaultSchedule,
    unreadableTime: false,
    rawCron: schedule ? '' : cron,
    // The dates of a one-time job follow from its time. Kept as a range, they would outlast a move to a later day.
    range: schedule?.mode === 'once' ? NO_RANGE : [dayOf(from.validFrom), dayOf(from.validUntil)],
    unreadableDates: [false, false],
  };
}

/** A job is switched off once its time is over. A new time switches it on again. */
export function changeTimes(form: JobForm, change: Partial<Times>): Partial<Times> & Pick<JobForm, 'enabled'> {
  return { ...change, enabled: form.enabled || (isOver(form) && !isOver({ ...form, ...change })) };
}

function isOver({ schedule, range }: Times): boolean {
  const now = dayjs();
  const next = schedule.mode === 'once' ? dayjs(schedule.datetime) : now;
  const [, last] = inOrder(range);
  return (schedule.mode === 'once' && !next.isAfter(now)) || last?.endOf('day').isBefore(next) === true;
}

function inOrder(range: JobForm['range']): JobForm['range'] {
  const [first, last] = range;
  return first && last?.isBefore(first) ? [last, first] : range;
}

/** The catalogue key of what keeps the form from being saved. */
export function faultOfJobForm(form: JobForm) {
  const { name, prompt, workspaceId, schedule, unreadableTime, unreadableDates } = form;
  if (!name.trim()) return 'halden.automations.fillName';
  if (!prompt.trim()) return 'halden.automations.fillPrompt';
  if (!workspaceId) return 'halden.automations.fillWorkspace';
  if (unreadableTime && schedule.mode === 'once') return 'halden.automations.unreadableDateTime';
  if (unreadableTime) return 'halden.automations.unreadableTime';
  if (unreadableDates.includes(true)) return 'halden.automations.unreadableDate';
  if (schedule.mode === 'interval' && schedule.value > MAX_INTERVAL[schedule.unit]) {
    return 'halden.automations.intervalTooLong';
  }
  // One that is over can be edited, but not switched on again without a new time.
  return form.enabled && isOver(form) ? 'halden.automations.proposal.unsupported.schedule' : undefined;
}

export function inputOfJobForm(form: JobForm): CronJobInput {
  const { prompt, enabled, source, automationProposalId } = form;
  const outputPath = form.outputPath.trim();
  const [first, last] = inOrder(form.range);
  const { cron, validFrom, validUntil } = form.rawCron ? { cron: form.rawCron } : scheduleToCron(form.schedule);
  return {
    name: form.name.trim(),
    description: form.description.trim() || undefined,
    cron,
    prompt,
    enabled,
    // The form has no field for it, and the agent follows the prompt: once that names another file, this one is wrong.
    outputPath: outputPath && prompt.includes(outputPath) ? outputPath : undefined,
    source,
    validFrom: validFrom ?? first?.startOf('day').valueOf(),
    validUntil: last?.endOf('day').valueOf() ?? validUntil,
    automationProposalId,
  };
}

/** Only what the user has changed: the agent or an editor may have changed the rest since the form was filled. */
export function patchOfJobForm(form: JobForm, edited: CronJob): CronJobPatch {
  const filled = fillJobForm(edited, edited.workspaceId);
  const before = fieldsOfJobForm(filled);
  const after = fieldsOfJobForm(form);
  const isChanged = (field: keyof CronJobPatch) => after[field] !== before[field];
  // The dates of a one-time job follow from its time, and the form does not show them.
  const isOnce = filled.schedule.mode === 'once' || form.schedule.mode === 'once';
  const times = isOnce && TIMES.some(isChanged) ? TIMES : TIMES.filter(isChanged);
  const texts = (['name', 'description', 'prompt', 'outputPath', 'enabled', 'workspaceId'] as const).filter(isChanged);
  return Object.fromEntries([...texts, ...times].map((field) => [field, after[field]]));
}

/** A cleared field is sent as null, since the channel drops undefined ones. */
function fieldsOfJobForm(form: JobForm): CronJobPatch {
  const { source, automationProposalId, ...fields } = inputOfJobForm(form);
  const { description = null, outputPath = null, validFrom = null, validUntil = null } = fields;
  return { ...fields, description, outputPath, validFrom, validUntil, workspaceId: form.workspaceId };
}
