/*
 * Wraps the host's calls for scheduled jobs in small functions that name their parameters and
 * return the host's answer unchanged. Nothing is cached or retried here, so a caller must look at
 * the returned code before it goes on.
 */
import type { CronJob, CronJobInput, CronJobPatch } from '@velmor/shared/actions/cron';
import { callHost } from '../../shell/host/page-bridge.ts';

/** The scheduled jobs of a workspace. A refusal shows the host's message, and its code is returned. */
export const cronClient = {
  listJobs: (workspaceId: string) => callHost('cron:listJobs', { workspaceId }),
  createJob: (workspaceId: string, input: CronJobInput) => callHost('cron:createJob', { workspaceId, input }),
  // Takes the whole job, not just its id: the prompt that the caller holds goes along as
  // `shownPrompt`, even when `patch` brings a new one. Pass the job as it was shown, without the
  // edits.
  updateJob: ({ workspaceId, id, prompt }: CronJob, patch: CronJobPatch) =>
    callHost('cron:updateJob', { workspaceId, id, patch, shownPrompt: prompt }),
  deleteJob: (workspaceId: string, id: string) => callHost('cron:deleteJob', { workspaceId, id }),
  toggleJob: ({ workspaceId, id, prompt }: CronJob, enabled: boolean) =>
    callHost('cron:toggleJob', { workspaceId, id, enabled, shownPrompt: prompt }),
  runNow: (workspaceId: string, id: string) => callHost('cron:runNow', { workspaceId, id }),
  /** Newest first. */
  listRuns: (workspaceId: string, id: string, limit: number) => callHost('cron:listRuns', { workspaceId, id, limit }),
  listTemplates: () => callHost('cron:listTemplates'),
  validateCron: (expr: string) => callHost('cron:validateCron', { expr }),
  previewTemplate: (templateId: string, fields: Record<string, string>) =>
    callHost('cron:previewTemplate', { templateId, fields }),
};
