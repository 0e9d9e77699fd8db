import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CronJob, CronRun } from '@velmor/shared/actions/cron';
import { fieldsOf } from '@velmor/shared/is-record';
import { AGENT_FOLDER } from '../../agent-config/files/agent-folder.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { readRegularText } from '../../core/local-files/regular-file.ts';
import { jsonStems, schedulerPath, withFieldTypes, writeSchedulerFile } from './scheduler-files.ts';

const KEPT_RUNS = 50;
const DEFAULT_LIMIT = 20;

const FIELD_TYPES = {
  id: 'string',
  jobId: 'string',
  slug: 'string',
  sessionId: 'string',
  workspaceId: 'string',
  startedAt: 'number',
  status: 'string',
  error: 'string',
  finishedAt: 'number',
} satisfies Record<keyof CronRun, string>;

export type RunOutcome = { status: 'succeeded'; error?: undefined } | { status: 'failed'; error: string };

/** The run files of a workspace, in one folder for each job slug. They outlive their job. */
export class CronRunHistory {
  constructor(private readonly log: Logger) {}

  newCronRun(directory: string, { id: jobId, slug, workspaceId }: CronJob, sessionId: string): CronRun {
    let startedAt = Date.now();
    // The time is the file's name, so two runs must not share it.
    while (existsSync(join(directory, AGENT_FOLDER, 'scheduler', 'runs', slug, `${startedAt}.json`))) startedAt += 1;
    return { id: String(startedAt), jobId, slug, sessionId, workspaceId, startedAt, status: 'running' };
  }

  writeCronRun(directory: string, run: CronRun): void {
    writeSchedulerFile(directory, ['runs', run.slug, `${run.id}.json`], run);
  }

  finishCronRun(directory: string, run: CronRun): void {
    this.writeCronRun(directory, run);
    this.pruneCronRuns(directory, run.slug);
  }

  /** Newest first. */
  readCronRuns(directory: string, slug: string, limit = DEFAULT_LIMIT): CronRun[] {
    const folder = schedulerPath(directory, 'runs', slug);
    return newestFirst(folder)
      .slice(0, limit)
      .flatMap((id) => this.readRun(folder, slug, id) ?? []);
  }

  /** Id and slug come from the path, since the run may be written back under them. */
  private readRun(folder: string, slug: string, id: string): CronRun | undefined {
    try {
      const fields = withFieldTypes(fieldsOf(JSON.parse(readRegularText(join(folder, `${id}.json`)))), FIELD_TYPES);
      if (!fields.status || !fields.startedAt) throw new Error('status or startedAt is missing');
      // Every known field has its type now.
      return { ...fields, id, slug } as CronRun;
    } catch (error) {
      this.log.warn(`[cron/runHistory] skip corrupt run file ${id}.json:`, error);
      return undefined;
    }
  }

  private pruneCronRuns(directory: string, slug: string): void {
    try {
      const folder = schedulerPath(directory, 'runs', slug);
      for (const id of newestFirst(folder).slice(KEPT_RUNS)) rmSync(join(folder, `${id}.json`), { force: true });
    } catch (error) {
      this.log.warn('[cron/runHistory] prune failed:', error);
    }
  }
}

/** Run ids are times of equal length, so their order as texts is their order in time. */
function newestFirst(folder: string): string[] {
  return jsonStems(folder).sort().reverse();
}
