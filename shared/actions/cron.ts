import type { Request } from './action.ts';

export type CronRunStatus = 'running' | 'succeeded' | 'failed';

/** The origin of a job. The host only stores it. */
export type CronJobSource =
  { type: 'custom' } | { type: 'template'; templateId: string; fields?: Record<string, string> };

export interface CronJobInput {
  /** Unique among the jobs of a workspace. */
  name: string;
  description?: string;
  /** A cron expression, in local time. */
  cron: string;
  prompt: string;
  /** True unless given. */
  enabled?: boolean;
  source?: CronJobSource;
  /** Only shown in the list. */
  outputPath?: string;
  /** Fires before it are skipped. Like all times here, milliseconds since the epoch. */
  validFrom?: number;
  /** The first fire after it switches the job off. */
  validUntil?: number;
  /** A second creation with the same id gives the first job. */
  automationProposalId?: string;
}

/** A scheduled prompt of one workspace. */
export interface CronJob extends CronJobInput {
  id: string;
  /** The name of the job's file, and of the folder of its runs. */
  slug: string;
  workspaceId: string;
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
  lastRunAt?: number;
  lastRunStatus?: CronRunStatus;
  lastRunSessionId?: string;
}

/** Null removes a field. Another `workspaceId` moves the job. */
export type CronJobPatch = { [Field in keyof CronJob]?: CronJob[Field] | null };

/** The `sessionId` of a run whose session could not be created. */
export const NO_SESSION = 'no-session';

/** One run of a scheduled job. */
export interface CronRun {
  /** `startedAt` as text. */
  id: string;
  jobId: string;
  slug: string;
  sessionId: string;
  workspaceId: string;
  startedAt: number;
  status: CronRunStatus;
  error?: string;
  finishedAt?: number;
}

export interface CronTemplate {
  id: string;
  name: string;
  description: string;
  /** The name of an icon of the pages. */
  icon: string;
  defaultCron: string;
  defaultOutputPath: string;
  fields: { key: string; label: string; default: string; required: boolean }[];
  /** Holds placeholders such as "{{outputPath}}". */
  promptTemplate: string;
}

export type CronValidation = { valid: true; nextRuns: number[] } | { valid: false; error: string };

type JobAddress = { workspaceId: string; id: string };
/** The prompt that the page shows. If it has changed since, the job is not switched on. */
type ShownJob = JobAddress & { shownPrompt?: string };

export interface CronActions {
  'cron:listJobs': Request<{ workspaceId: string }, { items: CronJob[] }>;
  'cron:createJob': Request<{ workspaceId: string; input: CronJobInput }, { job: CronJob }>;
  'cron:updateJob': Request<ShownJob & { patch?: CronJobPatch }, { job: CronJob }>;
  'cron:deleteJob': Request<JobAddress, { ok: boolean }>;
  'cron:toggleJob': Request<ShownJob & { enabled: boolean }, { job: CronJob }>;
  /** The session id is "" when the job is off or outside its dates. */
  'cron:runNow': Request<JobAddress, { sessionId: string }>;
  'cron:listRuns': Request<JobAddress & { limit?: number }, { items: CronRun[] }>;
  'cron:listTemplates': Request<undefined, { items: CronTemplate[] }>;
  'cron:validateCron': Request<{ expr?: string }, CronValidation>;
  'cron:previewTemplate': Request<
    { templateId: string; fields?: Record<string, string> },
    { template: CronTemplate; prompt: string; outputPath?: string }
  >;
}

export interface CronMessages {
  'cron:jobChanged':
    | { workspaceId: string; kind: 'created' | 'updated' | 'toggled'; job: CronJob }
    | { workspaceId: string; kind: 'deleted'; id: string; job?: CronJob }
    /** Its job files were read again, because another program may have changed them. */
    | { workspaceId: string; kind: 'reloaded' };
  'cron:runStarted': { run: CronRun };
  'cron:runFinished': { run: CronRun };
}
