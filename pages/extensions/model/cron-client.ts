import type { CronJobInput, CronJobPatch } from '@velmor/shared/actions/cron';
import { callHost } from '../../shell/host/page-bridge.ts';

/** The scheduled jobs of a workspace. A refusal shows the host's message, and its code is returned. */
export const cronClient = {
  listJobs: (workspaceId: string) => callHost('cron:listJobs', { workspaceId }),
  createJob: (workspaceId: string, input: CronJobInput) => callHost('cron:createJob', { workspaceId, input }),
  updateJob: (workspaceId: string, id: string, patch: CronJobPatch) =>
    callHost('cron:updateJob', { workspaceId, id, patch }),
  deleteJob: (workspaceId: string, id: string) => callHost('cron:deleteJob', { workspaceId, id }),
  toggleJob: (workspaceId: string, id: string, enabled: boolean) =>
    callHost('cron:toggleJob', { workspaceId, id, enabled }),
  runNow: (workspaceId: string, id: string) => callHost('cron:runNow', { workspaceId, id }),
  /** Newest first. */
  listRuns: (workspaceId: string, id: string, limit: number) => callHost('cron:listRuns', { workspaceId, id, limit }),
  listTemplates: () => callHost('cron:listTemplates'),
  validateCron: (expr: string) => callHost('cron:validateCron', { expr }),
  previewTemplate: (templateId: string, fields: Record<string, string>) =>
    callHost('cron:previewTemplate', { templateId, fields }),
};
