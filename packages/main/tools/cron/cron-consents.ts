import type { CronJob } from '@velmor/shared/actions/cron';

export interface ConsentStore {
  /** The ids of the jobs that have consent. Nothing for a workspace whose jobs need none. */
  get(workspaceId: string): string[] | undefined;
  set(workspaceId: string, jobIds: string[]): void;
}

/**
 * Decides which jobs may run. One that came with a cloned, copied or moved folder is off until the user switches it on
 * here. Once allowed, a job runs as its file says, whoever has written that. Mostly a foreign job names another
 * workspace. But a workspace's id follows from its path, which the author of a repository can guess, so for the folders
 * that the user adds we also keep, outside them, the jobs saved in this program.
 */
export class CronConsents {
  constructor(private readonly store: ConsentStore) {}

  /** From now on the workspace's jobs need consent. One that is added a second time keeps what it had. */
  require(workspaceId: string): void {
    if (!this.store.get(workspaceId)) this.store.set(workspaceId, []);
  }

  grant({ workspaceId, id }: CronJob): void {
    const ids = this.store.get(workspaceId);
    if (ids && !ids.includes(id)) this.store.set(workspaceId, [...ids, id]);
  }

  revoke(workspaceId: string, id: string): void {
    const ids = this.store.get(workspaceId);
    if (ids?.includes(id))
      this.store.set(
        workspaceId,
        ids.filter((other) => other !== id),
      );
  }

  /** Whether the user has saved jobs here, also while their folder is away. */
  hasJobs(workspaceId: string): boolean {
    return (this.store.get(workspaceId)?.length ?? 0) > 0;
  }

  /** Gives a job file as the workspace of its folder sees it. */
  viewOf(workspaceId: string): (job: CronJob) => CronJob {
    const ids = this.store.get(workspaceId);
    const isOwn = (job: CronJob) => job.workspaceId === workspaceId && (!ids || ids.includes(job.id));
    return (job) => (isOwn(job) ? job : { ...job, workspaceId, enabled: false });
  }
}
