import type { UntypedRequests } from './action.ts';

export type CronActions = UntypedRequests<
  | 'cron:listJobs'
  | 'cron:createJob'
  | 'cron:updateJob'
  | 'cron:deleteJob'
  | 'cron:toggleJob'
  | 'cron:runNow'
  | 'cron:listRuns'
  | 'cron:listTemplates'
  | 'cron:validateCron'
  | 'cron:previewTemplate'
>;

export interface CronMessages {
  'cron:jobChanged': unknown;
  'cron:runStarted': unknown;
  'cron:runFinished': unknown;
}
