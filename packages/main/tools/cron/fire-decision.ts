import type { CronJob } from '@velmor/shared/actions/cron';
import { isExpired, timeOfJob } from './cron-job-rules.ts';

/** Why a job has no file that can be read. */
export type MissingJob = 'folder is away' | 'file is damaged' | 'file is deleted';

export interface FireFacts {
  /** The job as its file is now. */
  job: CronJob | MissingJob;
  /** The time for which the job was scheduled. Nothing when the user starts it. */
  scheduledFor?: string;
  now: number;
  /** The agent server is stopped until the next sign-in. */
  isSignedOut: boolean;
}

/** Whether a job that is due runs, or why not. */
export function decideFire({ job, scheduledFor, now, isSignedOut }: FireFacts) {
  if (isSignedOut) return 'nobody is signed in';
  if (typeof job === 'string') return job;
  if (!job.enabled) return 'is off';
  if (scheduledFor !== undefined && scheduledFor !== timeOfJob(job)) return 'has another time now';
  if (job.validFrom && now < job.validFrom) return 'is not yet effective';
  if (isExpired(job, now)) return 'has expired';
  return 'run';
}
