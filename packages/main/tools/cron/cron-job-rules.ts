/*
 * Builds new job records and holds the rules that a job is checked against: whether it can run,
 * whether its name is free, when it fires and when it has expired. The checks throw an error with
 * a text on the first broken rule and return nothing otherwise.
 */
import { randomUUID } from 'node:crypto';
import type { CronJob, CronJobInput } from '@velmor/shared/actions/cron';
import { momentOfOneTimeJob } from '@velmor/shared/one-time-job';
import { trimmedText } from '../../core/base/json-texts.ts';
import { validateCronExpression } from './cron-expression.ts';
import { jobOf } from './cron-job-store.ts';

const MAX_PROPOSAL_ID_LENGTH = 240;

/** Takes only the fields of an input, in the order in which they are written. */
export function newJob(workspaceId: string, slug: string, input: CronJobInput): CronJob {
  const { description, cron, prompt, enabled, source, outputPath, validFrom, validUntil } = input;
  const now = Date.now();
  return jobOf({
    id: randomUUID(),
    slug,
    workspaceId,
    name: trimmedText(input.name),
    description,
    cron,
    prompt,
    enabled: enabled ?? true,
    source,
    outputPath,
    validFrom,
    validUntil,
    automationProposalId: trimmedText(input.automationProposalId) || undefined,
    createdAt: now,
    updatedAt: now,
  });
}

/**
 * The expression is checked first, so a job with a bad expression and no name reports only the
 * expression. A proposal id of 240 characters passes, one of 241 does not.
 */
export function assertRunnable({ cron, name, prompt, automationProposalId = '' }: CronJob): void {
  const validation = validateCronExpression(cron);
  if (!validation.valid) throw new Error(validation.error);
  if (!name.trim()) throw new Error('name 不能为空');
  if (!prompt.trim()) throw new Error('prompt 不能为空');
  if (automationProposalId.length > MAX_PROPOSAL_ID_LENGTH) throw new Error('automationProposalId 过长');
}

/**
 * `others` must not contain the job itself, or it would clash with its own name. Names that differ
 * in letter case count as different.
 */
export function assertNameIsFree({ name }: CronJob, others: CronJob[]): void {
  if (others.some((other) => other.name === name)) throw new Error(`该工作区已存在同名任务：${name}`);
}

/** What the timetable gets: the moment of a one-time job, and the cron expression of any other. */
export function timeOfJob(job: CronJob): string {
  return momentOfOneTimeJob(job)?.toISOString() ?? job.cron;
}

/**
 * The last moment still counts as valid: with `validUntil` 1000, a job is not expired at 1000 but
 * is at 1001. Without a `validUntil`, or with 0, it does not expire.
 */
export function isExpired({ validUntil }: CronJob, now = Date.now()): boolean {
  return Boolean(validUntil) && now > Number(validUntil);
}
