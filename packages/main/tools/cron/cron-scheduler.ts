import { randomUUID } from 'node:crypto';
import type { CronJob, CronJobInput, CronJobPatch, CronMessages, CronRun } from '@velmor/shared/actions/cron';
import { momentOfOneTimeJob } from '@velmor/shared/one-time-job';
import { isAway, isFolder } from '../../agent-config/workspaces/workspace-folder.ts';
import type { HaldenService } from '../../agent-server/service/halden-service.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { type ConsentStore, CronConsents } from './cron-consents.ts';
import { assertNameIsFree, assertRunnable, newJob } from './cron-job-rules.ts';
import { CronJobStore, isSlugTaken, makeJobSlug, patchedJob } from './cron-job-store.ts';
import { CronRunHistory } from './cron-run-history.ts';
import { CronRunner, type RunnerNeeds } from './cron-runner.ts';
import { CronTimetable } from './cron-timetable.ts';

const SERVER_WAIT_MS = 60_000;
const SERVER_POLL_MS = 1000;
/** Another program takes less to write a file. */
const HALF_WRITTEN_MS = 5000;
/** The user's first requests come before the scan of the workspaces. */
const HEAD_START_MS = 5000;
const CHANGED_ELSEWHERE = '任务已被其他程序修改，请在计划页查看后重新启用';

export interface SchedulerNeeds extends Pick<RunnerNeeds, 'sessions' | 'pages' | 'notifyFailure'> {
  service: Pick<
    HaldenService,
    | 'isRunning'
    | 'waitForReady'
    | 'listWorkspaceBasics'
    | 'getWorkspaceDirectory'
    | 'lacksDrive'
    | 'ensureWorkspacesFresh'
  >;
  /** The agent server may still list a workspace that the user has just removed. */
  isListed(workspaceId: string): boolean;
  /** Whether a sign-out has stopped the agent server, which starts again with the next sign-in. */
  isSignedOut(): boolean;
  consentStore: ConsentStore;
  /** Tells the user why a job was not started. No run and no session does. */
  notifySkip(job: CronJob, text: string): void;
  pause(ms: number): Promise<unknown>;
  /** How long the program has run, in milliseconds. */
  uptime(): number;
  log: Logger;
}

/** Manages the scheduled jobs of all workspaces, and starts those that are switched on. */
export class CronScheduler {
  private readonly handles = new CronTimetable();
  private readonly registered = new Set<string>();
  private readonly jobs: CronJobStore;
  private readonly consents: CronConsents;
  private readonly runner: CronRunner;
  private starting = false;
  private scanAgain = false;
  private shutdownRequested = false;

  constructor(private readonly needs: SchedulerNeeds) {
    const { service, sessions, pages, notifyFailure, log } = needs;
    this.jobs = new CronJobStore(log);
    this.consents = new CronConsents(needs.consentStore);
    this.runner = new CronRunner({
      jobs: this.jobs,
      history: new CronRunHistory(log),
      sessions,
      serverReady: () => service.waitForReady(),
      pages,
      // Quitting interrupts every run, which is no news to the user.
      notifyFailure: (job, text) => this.shutdownRequested || notifyFailure(job, text),
      log,
    });
  }

  /** Called after every start of the agent server. Registers the workspaces that are not registered yet. */
  async start(): Promise<void> {
    if (this.shutdownRequested)
      return this.needs.log.info('[CronScheduler] start skipped: application is shutting down');
    // The list may have grown since the scan in progress has read it.
    this.scanAgain = this.starting;
    if (this.starting) return;
    this.starting = true;
    try {
      do {
        this.scanAgain = false;
        if (await this.waitForServer()) await this.scanWorkspaces();
      } while (this.scanAgain);
    } finally {
      this.starting = false;
    }
  }

  /** Final: afterwards the files can still be changed, but nothing fires. */
  stop(): void {
    if (this.shutdownRequested) return;
    this.shutdownRequested = true;
    this.handles.clear();
    this.needs.log.info('[CronScheduler] stopped');
  }

  /** From now on, the jobs run at the times that their files name now. */
  async listJobs(workspaceId: string): Promise<CronJob[]> {
    const directory = await this.resolveWorkspaceDirectory(workspaceId);
    if (!directory) throw new Error(`工作区尚未就绪，请重试加载计划任务：${workspaceId}`);
    if (this.consents.hasJobs(workspaceId)) await this.requireFolder(workspaceId, directory);
    const stored = this.jobs.loadCronJobs(directory);
    this.consents.complete(workspaceId, stored);
    const jobs = stored.map(this.consents.viewOf(workspaceId));
    // The agent, Git or another program may have changed the files since they were last read.
    if (this.needs.isListed(workspaceId)) this.scheduleAll(directory, jobs, this.startOfProgram());
    return jobs;
  }

  async listRuns(workspaceId: string, id: string, limit?: number): Promise<CronRun[]> {
    const directory = await this.resolveWorkspaceDirectory(workspaceId);
    if (directory) await this.requireFolder(workspaceId, directory);
    const job = directory && this.jobs.findCronJob(directory, id);
    return job ? this.runner.listRuns(directory, job, limit) : [];
  }

  async createJob(workspaceId: string, input: CronJobInput): Promise<CronJob> {
    const directory = await this.requireDirectory(workspaceId);
    const job = newJob(workspaceId, makeJobSlug(trimmedText(input.name), this.jobs.takenSlugs(directory)), input);
    assertRunnable(job);
    const others = this.jobs.loadCronJobs(directory);
    const proposalId = job.automationProposalId;
    const existing = proposalId && others.find((other) => other.automationProposalId === proposalId);
    if (existing) return this.consents.viewOf(workspaceId)(existing);
    assertNameIsFree(job, others);
    this.save(directory, job);
    this.announce({ workspaceId, kind: 'created', job });
    return job;
  }

  /** @param shownPrompt What the user saw: a prompt that has changed since is neither replaced nor switched on. */
  async updateJob(workspaceId: string, id: string, patch: CronJobPatch, shownPrompt?: string): Promise<CronJob> {
    const directory = await this.requireDirectory(workspaceId);
    const targetId = patch.workspaceId || workspaceId;
    const target = await this.requireDirectory(targetId);
    const before = this.requireJob(directory, workspaceId, id);
    const job = patchedJob(before, patch);
    const isReplaced = job.prompt !== before.prompt;
    if (
      shownPrompt !== undefined &&
      shownPrompt !== before.prompt &&
      (isReplaced || (job.enabled && !before.enabled))
    ) {
      this.announce({ workspaceId, kind: 'updated', job: before });
      throw new Error(`任务内容已被修改，${isReplaced ? '请重新打开任务，查看后再保存' : '请查看后再启用'}`);
    }
    job.name = job.name.trim();
    // A job whose file is faulty can still be switched off.
    if (job.enabled || Object.keys(patch).some((field) => field !== 'enabled')) assertRunnable(job);
    if (targetId !== workspaceId) return this.moveJob(before, directory, { ...job, workspaceId: targetId }, target);

    const others = this.jobs.loadCronJobs(directory).filter((other) => other.id !== id);
    if (patch.name) assertNameIsFree(job, others);
    this.save(directory, job);
    this.announce({ workspaceId, kind: 'updated', job });
    return job;
  }

  async toggleJob(workspaceId: string, id: string, enabled: boolean, shownPrompt?: string): Promise<CronJob> {
    const job = await this.updateJob(workspaceId, id, { enabled }, shownPrompt);
    this.announce({ workspaceId, kind: 'toggled', job });
    return job;
  }

  /** The job's runs stay. */
  async deleteJob(workspaceId: string, id: string): Promise<void> {
    const job = this.jobs.deleteCronJobFile(await this.requireDirectory(workspaceId), id);
    this.removeHandle(workspaceId, id);
    this.consents.revoke(workspaceId, id);
    if (job) this.announce({ workspaceId, kind: 'deleted', id, job });
  }

  /** Resolves to the new session's id, or to "" for a job that is off or outside its dates. */
  async runNow(workspaceId: string, id: string): Promise<string> {
    const directory = await this.requireDirectory(workspaceId);
    return this.fireJob(directory, this.requireJob(directory, workspaceId, id));
  }

  /** For a folder that the user has just put on the list. Never throws. */
  addWorkspace(workspaceId: string, directory: string): void {
    this.attempt(`add workspace ${workspaceId}`, () => {
      this.consents.require(workspaceId);
      this.registerWorkspace(workspaceId, directory);
    });
  }

  /**
   * Never throws. A job that cannot be scheduled does not keep the others from running. A folder that is away has its
   * turn at the next start of the scheduler, which follows its return.
   * @param since A run that was due after this still starts, unless it is more than a minute late.
   */
  registerWorkspace(workspaceId: string, directory: string, since?: number): void {
    if (this.shutdownRequested || isAway(directory)) return;
    this.attempt(`register workspace ${workspaceId}`, () => {
      const jobs = this.jobs.loadCronJobs(directory);
      this.consents.complete(workspaceId, jobs);
      const view = this.consents.viewOf(workspaceId);
      for (const job of jobs) {
        this.attempt(`recover job ${job.id}`, () => {
          const settled = this.runner.recoverJob(directory, job);
          if (settled) this.announce({ workspaceId, kind: 'updated', job: view(settled) });
        });
      }
      // The agent may have changed one at the user's request. No later fire would tell that it is off.
      for (const job of jobs) if (this.consents.noteStopped(job)) this.needs.notifySkip(job, CHANGED_ELSEWHERE);
      const views = jobs.map(view);
      // Their dates ended while the program was closed. Otherwise, the pages would show them as on until their next fire.
      const expired = views.filter((job) => job.enabled && isExpired(job));
      for (const job of expired) this.disableExpired(directory, job);
      this.scheduleAll(
        directory,
        views.filter((job) => !expired.includes(job)),
        since,
      );
      this.registered.add(workspaceId);
    });
  }

  unregisterWorkspace(workspaceId: string): void {
    this.registered.delete(workspaceId);
    for (const key of this.handles.keys()) if (key.startsWith(handleKey(workspaceId, ''))) this.handles.delete(key);
  }

  private async waitForServer(): Promise<boolean> {
    const { service, pause, log } = this.needs;
    for (let waited = 0; !this.shutdownRequested && !service.isRunning(); waited += SERVER_POLL_MS) {
      if (waited >= SERVER_WAIT_MS) {
        log.warn('[CronScheduler] halden 未就绪，延后扫描 workspaces');
        return false;
      }
      await pause(SERVER_POLL_MS);
    }
    return !this.shutdownRequested;
  }

  private async scanWorkspaces(): Promise<void> {
    const { service, isListed, pause, log } = this.needs;
    await pause(HEAD_START_MS);
    for (const { id, directory } of service.listWorkspaceBasics()) {
      if (!this.registered.has(id) && isListed(id)) this.registerWorkspace(id, directory, this.startOfProgram());
      // The files are read synchronously, so other work gets its turn between two workspaces.
      await pause(0);
    }
    if (!this.shutdownRequested) log.info(`[CronScheduler] started, ${this.handles.size} job(s) scheduled`);
  }

  /** Written before the old file is removed: a crash in between leaves two jobs, never none. */
  private moveJob(before: CronJob, from: string, moved: CronJob, to: string): CronJob {
    const { id, workspaceId } = before;
    const others = this.jobs.loadCronJobs(to);
    assertNameIsFree(moved, others);
    const taken = this.jobs.takenSlugs(to);
    const job = {
      ...moved,
      slug: isSlugTaken(moved.slug, taken) ? makeJobSlug(before.name, taken) : moved.slug,
      // A copy of the folder holds a job with the same id.
      id: others.some((other) => other.id === id) ? randomUUID() : id,
    };
    this.save(to, job);
    this.jobs.deleteCronJobFile(from, id);
    this.removeHandle(workspaceId, id);
    this.runner.followMove(id, from, to);
    this.consents.revoke(workspaceId, id);
    this.announce({ workspaceId, kind: 'deleted', id });
    this.announce({ workspaceId: job.workspaceId, kind: 'created', job });
    return job;
  }

  private save(directory: string, job: CronJob): void {
    this.jobs.writeCronJob(directory, job);
    // Not before: if the file cannot be written, the consent to the old job stays.
    this.consents.grant(job);
    this.scheduleHandle(directory, job);
  }

  /** A job that was due while the program started is late, not missed. */
  private startOfProgram(): number {
    return Date.now() - this.needs.uptime();
  }

  /** For jobs as their files are now. */
  private scheduleAll(directory: string, jobs: CronJob[], since?: number): void {
    for (const job of jobs) {
      // One that another program has switched off or changed keeps its times: Git may bring back the earlier file.
      if (!job.enabled) this.handles.setFire(handleKey(job.workspaceId, job.id), this.fireOf(directory, job));
      else this.attempt(`schedule job ${job.id}`, () => this.scheduleHandle(directory, job, since));
    }
  }

  private scheduleHandle(directory: string, job: CronJob, since?: number): void {
    const { workspaceId, id } = job;
    if (!job.enabled || this.shutdownRequested) {
      this.removeHandle(workspaceId, id);
      return;
    }
    const key = handleKey(workspaceId, id);
    const moment = momentOfOneTimeJob(job);
    this.handles.set(key, moment?.toISOString() ?? job.cron, this.fireOf(directory, job), job.lastRunAt, since);
    // Its time comes only once, so no later fire would switch it off. One that could not be switched off, as on a full
    // disk, is listed as on again: it is not tried anew with each list.
    if (moment && !isExpired(job)) this.handles.setEnd(key, Number(job.validUntil), () => this.endJob(directory, job));
  }

  /** For a one-time job whose time is over, whether it has run or was missed. */
  private endJob(directory: string, { workspaceId, id }: CronJob): void {
    this.attempt(`end job ${id}`, () => {
      const stored = isAway(directory) ? undefined : this.jobs.findCronJob(directory, id);
      const job = stored && this.consents.viewOf(workspaceId)(stored);
      if (job?.enabled && isExpired(job)) this.disableExpired(directory, job);
    });
  }

  private fireOf(directory: string, job: CronJob): () => void {
    return () =>
      void this.fireJob(directory, job).catch((error) =>
        this.needs.log.error(`[CronScheduler] fire job ${job.id} failed:`, error),
      );
  }

  private removeHandle(workspaceId: string, id: string): void {
    this.handles.delete(handleKey(workspaceId, id));
  }

  private async fireJob(directory: string, scheduled: CronJob): Promise<string> {
    const { log, notifySkip, pause } = this.needs;
    const isMissing = isAway(directory);
    const findJob = () => (isMissing ? undefined : this.jobs.findCronJob(directory, scheduled.id));
    const hasDamagedFile = () => !isMissing && this.jobs.isUnreadable(directory, scheduled.slug);
    let stored = findJob();
    if (!stored && hasDamagedFile()) {
      await pause(HALF_WRITTEN_MS);
      if (this.shutdownRequested) return '';
      stored = findJob();
    }
    const job = this.consents.viewOf(scheduled.workspaceId)(stored ?? scheduled);
    const now = Date.now();
    if (!isMissing) this.correctPages(job, stored !== undefined);
    // A deleted or damaged file may come back, so the job keeps its place in the timetable.
    if (!stored && hasDamagedFile()) {
      log.warn(`[CronScheduler] skip job ${job.id}, its file is damaged`);
      notifySkip(job, `任务文件已损坏，请修复或删除：${job.slug}.json`);
    } else if (!stored && !isMissing) log.info(`[CronScheduler] skip job ${job.id}, its file was deleted`);
    else if (!job.enabled) {
      log.info(`[CronScheduler] skip disabled job ${job.id}`);
      // The user may not know yet that it is off, although a page has asked for the jobs meanwhile.
      const isNews = stored?.enabled && (scheduled.enabled || this.consents.noteStopped(stored));
      if (isNews) notifySkip(job, CHANGED_ELSEWHERE);
    } else if (job.validFrom && now < job.validFrom) log.info(`[CronScheduler] skip not-yet-effective job ${job.id}`);
    else if (isExpired(job)) this.disableExpired(directory, job);
    else if (this.needs.isSignedOut()) log.info(`[CronScheduler] skip job ${job.id}, nobody is signed in`);
    else if (isMissing) {
      // The folder's own history cannot tell the user.
      log.warn(`[CronScheduler] skip job ${job.id}, its folder is away: ${directory}`);
      notifySkip(job, `项目文件夹不存在：${directory}`);
    } else return this.runner.startRun(directory, job);
    return '';
  }

  /** They may still show a job as on that another program has deleted or stopped. */
  private correctPages(job: CronJob, exists: boolean): void {
    const { workspaceId, id } = job;
    if (!exists) this.announce({ workspaceId, kind: 'deleted', id });
    else if (!job.enabled) this.announce({ workspaceId, kind: 'toggled', job });
  }

  private disableExpired(directory: string, job: CronJob): void {
    const { workspaceId, id } = job;
    try {
      this.jobs.patchCronJob(directory, id, { enabled: false });
    } catch (error) {
      this.needs.log.error(`[CronScheduler] auto-disable expired job ${id} failed:`, error);
    }
    this.removeHandle(workspaceId, id);
    this.announce({ workspaceId, kind: 'toggled', job: { ...job, enabled: false } });
    this.needs.log.info(`[CronScheduler] auto-disabled expired job ${id}`);
  }

  private async resolveWorkspaceDirectory(workspaceId: string): Promise<string | undefined> {
    const { service } = this.needs;
    if (!service.getWorkspaceDirectory(workspaceId)) await service.ensureWorkspacesFresh();
    return service.getWorkspaceDirectory(workspaceId);
  }

  private async requireDirectory(workspaceId: string): Promise<string> {
    const directory = await this.resolveWorkspaceDirectory(workspaceId);
    if (!directory) throw new Error(`工作区不存在: ${workspaceId}`);
    await this.requireFolder(workspaceId, directory);
    return directory;
  }

  /** While the folder is away, its jobs are neither gone nor can they be changed. */
  private async requireFolder(workspaceId: string, directory: string): Promise<void> {
    const isMissing = !isFolder(directory) || (await this.needs.service.lacksDrive(workspaceId));
    if (isMissing) throw new Error(`项目文件夹不存在：${directory}`);
  }

  private requireJob(directory: string, workspaceId: string, id: string): CronJob {
    const job = this.jobs.findCronJob(directory, id);
    if (!job) throw new Error(`任务不存在: ${id}`);
    return this.consents.viewOf(workspaceId)(job);
  }

  private attempt(what: string, step: () => void): void {
    try {
      step();
    } catch (error) {
      this.needs.log.error(`[CronScheduler] ${what} failed:`, error);
    }
  }

  private announce(change: CronMessages['cron:jobChanged']): void {
    this.needs.pages.broadcastToWindows('cron:jobChanged', change);
  }
}

/** A copied folder holds the same job ids as its original. */
function handleKey(workspaceId: string, id: string): string {
  return `${workspaceId} ${id}`;
}

function isExpired({ validUntil }: CronJob): boolean {
  return Boolean(validUntil) && Date.now() > Number(validUntil);
}
