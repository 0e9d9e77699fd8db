import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CronJob, CronJobPatch } from '@velmor/shared/actions/cron';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { readRegularText } from '../../core/local-files/regular-file.ts';
import { jsonStems, schedulerPath, withFieldTypes, writeSchedulerFile } from './scheduler-files.ts';

const MAX_SLUG_LENGTH = 60;
/** As the name of a run folder, these would refer to another folder. */
const UNUSABLE_SLUGS = ['', '.', '..'];

const FIELD_TYPES = {
  id: 'string',
  slug: 'string',
  workspaceId: 'string',
  name: 'string',
  description: 'string',
  cron: 'string',
  prompt: 'string',
  enabled: 'boolean',
  source: 'object',
  outputPath: 'string',
  validFrom: 'number',
  validUntil: 'number',
  automationProposalId: 'string',
  createdAt: 'number',
  updatedAt: 'number',
  lastRunAt: 'number',
  lastRunStatus: 'string',
  lastRunSessionId: 'string',
} satisfies Record<keyof CronJob, string>;

const EMPTY_FIELDS = { workspaceId: '', name: '', cron: '', prompt: '', enabled: false, createdAt: 0, updatedAt: 0 };

/**
 * The job files of a workspace, one for each job. Every operation is synchronous, so that the end of a run cannot
 * undo a change that the user makes at the same moment.
 */
export class CronJobStore {
  constructor(private readonly log: Logger) {}

  /** Newest first. Files that cannot be read are skipped and left as they are. */
  loadCronJobs(directory: string): CronJob[] {
    const folder = this.readableFolder(directory);
    if (!folder) return [];
    const jobs = jsonStems(folder)
      .flatMap((slug) => this.readJob(folder, slug) ?? [])
      .sort((a, b) => b.createdAt - a.createdAt);
    // Jobs are addressed by id. Listed beside the first, a second one would have a switch that starts the other.
    const byId = new Map<string, CronJob>();
    for (const job of jobs) {
      if (byId.has(job.id)) this.log.warn(`[cron/jobStore] skip job file with another's id: ${job.slug}.json`);
      else byId.set(job.id, job);
    }
    return [...byId.values()];
  }

  findCronJob(directory: string, id: string): CronJob | undefined {
    return this.loadCronJobs(directory).find((job) => job.id === id);
  }

  /** Includes the files that are no readable job, which a new job must not replace. */
  takenSlugs(directory: string): string[] {
    return jsonStems(schedulerPath(directory, 'jobs'));
  }

  /** The names of the files without a job that can be read. They may be half written. */
  unreadableSlugs(directory: string): string[] {
    const folder = this.readableFolder(directory);
    return folder ? jsonStems(folder).filter((slug) => !this.readJob(folder, slug)) : [];
  }

  writeCronJob(directory: string, job: CronJob): void {
    writeSchedulerFile(directory, ['jobs', `${job.slug}.json`], job);
  }

  patchCronJob(directory: string, id: string, patch: CronJobPatch): CronJob | undefined {
    const stored = this.findCronJob(directory, id);
    if (!stored) return undefined;
    const job = patchedJob(stored, patch);
    this.writeCronJob(directory, job);
    return job;
  }

  deleteCronJobFile(directory: string, id: string): CronJob | undefined {
    const job = this.findCronJob(directory, id);
    if (job) rmSync(schedulerPath(directory, 'jobs', `${job.slug}.json`), { force: true });
    return job;
  }

  private readableFolder(directory: string): string | undefined {
    try {
      return schedulerPath(directory, 'jobs');
    } catch (error) {
      this.log.warn('[cron/jobStore] skip jobs folder:', error);
      return undefined;
    }
  }

  /** The slug is the file's name. The slug inside the file is not trusted, and never used as a path. */
  private readJob(folder: string, slug: string): CronJob | undefined {
    const file = `${slug}.json`;
    try {
      const fields = fieldsOf(JSON.parse(readRegularText(join(folder, file))));
      const isJob = ['id', 'slug', 'cron', 'name'].every((field) => typeof fields[field] === 'string');
      if (isJob && !UNUSABLE_SLUGS.includes(slug)) return jobOf({ ...fields, slug });
      this.log.warn(`[cron/jobStore] skip malformed job file: ${file}`);
    } catch (error) {
      this.log.error(`[cron/jobStore] failed to read ${file}:`, error);
    }
    return undefined;
  }
}

/** Keeps the order of the fields and those of other versions. Required fields that lack a value get an empty one. */
export function jobOf(fields: { slug: string } & Record<string, unknown>): CronJob {
  const typed = withFieldTypes(fields, FIELD_TYPES);
  // Every known field has its type now.
  return { ...typed, ...EMPTY_FIELDS, ...typed } as CronJob;
}

export function patchedJob(job: CronJob, patch: CronJobPatch): CronJob {
  const { id, slug, workspaceId, createdAt } = job;
  return jobOf({ ...job, ...patch, id, slug, workspaceId, createdAt, updatedAt: Date.now() });
}

export function makeJobSlug(name: string, takenSlugs: string[]): string {
  const cleaned = name
    .trim()
    .replace(/[\s/\\:*?"<>|]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/\p{Surrogate}/gu, '');
  const base = UNUSABLE_SLUGS.includes(cleaned) ? 'job' : cleaned;
  let slug = base;
  for (let number = 2; isSlugTaken(slug, takenSlugs); number += 1) slug = `${base}-${number}`;
  return slug;
}

/** On macOS and Windows, names that differ only in letter case are one file. */
export function isSlugTaken(slug: string, takenSlugs: string[]): boolean {
  return takenSlugs.some((taken) => taken.toLowerCase() === slug.toLowerCase());
}
