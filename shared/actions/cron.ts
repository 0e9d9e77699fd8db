import type { Request, UntypedRequests } from './action.ts';

/** One run of a scheduled job. */
export interface CronRun {
  /** "no-session" when the run's session could not be created. */
  sessionId?: string;
  /** Milliseconds since the epoch. */
  startedAt: number;
}

export type CronActions = {
  'cron:listJobs': Request<{ workspaceId: string }, { items: { id: string; name: string }[] }>;
  'cron:listRuns': Request<{ workspaceId: string; id: string; limit?: number }, { items: CronRun[] }>;
} & UntypedRequests<
  | 'cron:createJob'
  | 'cron:updateJob'
  | 'cron:deleteJob'
  | 'cron:toggleJob'
  | 'cron:runNow'
  | 'cron:listTemplates'
  | 'cron:validateCron'
  | 'cron:previewTemplate'
>;

export interface CronMessages {
  'cron:jobChanged': unknown;
  'cron:runStarted': unknown;
  'cron:runFinished': unknown;
}
