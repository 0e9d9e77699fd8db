import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { CronJob, CronJobInput, CronJobPatch, CronMessages, CronRun } from '@velmor/shared/actions/cron';
import { momentOfOneTimeJob } from '@velmor/shared/one-time-job';
import type { HaldenService } from '../../agent-server/service/halden-service.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { type ConsentStore, CronConsents } from './cron-consents.ts';
import { assertNameIsFree, assertRunnable, isExpired, newJob, timeOfJob } from './cron-job-rules.ts';
import { CronJobStore, isSlugTaken, makeJobSlug, patchedJob } from './cron-job-store.ts';
import { CronRunHistory } from './cron-run-history.ts';
import { CronRunner, type RunnerNeeds } from './cron-runner.ts';
import { CronTimetable } from './cron-timetable.ts';
import { decideFire, type MissingJob } from './fire-decision.ts';

/** Another program takes less to write a file. */
const HALF_WRITTEN_MS = 5000;
/** The user's first requests come before the scan of the workspaces. */
const HEAD_START_MS = 5000;

export interface SchedulerNeeds extends Pick<RunnerNeeds, 'sessions' | 'pages' | 'notifyFailure'> {
  service: Pick<
    HaldenService,
    'waitForReady' | 'listWorkspaceBasics' | 'getWorkspaceDirectory' | 'isAway' | 'ensureWorkspacesFresh'
  >;
  /** The agent server may still list a workspace that the user has just removed. */
  isListed(workspaceId: string): boolean;
  /** Whether a sign-out has stopped the agent server, which starts again with the next sign-in. */
  isSignedOut(): boolean;
  consentStore: ConsentStore;
  /** Tells the user why a job was not started. No run and no session does. */
  notifySkip(job: Pick<CronJob, 'name'>, text: string): void;
  pause(ms: number): Promise<unknown>;
  /** How long the program has run, in milliseconds. */
  uptime(): number;
  log: Logger;
}

/** Manages the scheduled jobs of all workspaces, and starts those that are switched on. */
export class CronScheduler {
  private readonly handles = new CronTimetable();
  /** When the job files of each workspace were last read. */
  private readonly readAt = new Map<string, number>();
  private readonly jobs: CronJobStore;
  private readonly consents: CronConsents;
  private readonly runner: CronRunner;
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

  /** Called after every start of the agent server. Reads the jobs of the workspaces that it has not read yet. */
  async start(): Promise<void> {
    const { service, isListed, pause, log } = this.needs;
    if (this.shutdownRequested) return log.info('[CronScheduler] start skipped: application is shutting down');
    await pause(HEAD_START_MS);
    for (const { id, directory } of service.listWorkspaceBasics()) {
      const isNew = !this.shutdownRequested && !this.readAt.has(id) && isListed(id) && !service.isAway(directory);
      if (isNew) this.attempt(`read jobs of ${id}`, () => this.readJobs(id, directory));
      // The files are read synchronously, so other work gets its turn between two workspaces.
      await pause(0);
    }
    if (!this.shutdownRequested) log.info(`[CronScheduler] started, ${this.handles.size} job(s) scheduled`);
  }

  /** Final: afterwards the files can still be changed, but nothing fires. */
  stop(): void {
    if (this.shutdownRequested) return;
    this.shutdownRequested = true;
    this.handles.clear();
    this.needs.log.info('[CronScheduler] stopped');
  }

  async listJobs(workspaceId: string): Promise<CronJob[]> {
    const directory = await this.resolveWorkspaceDirectory(workspaceId);
    if (!directory) throw new Error(`工作区尚未就绪，请重试加载计划任务：${workspaceId}`);
    if (this.consents.hasJobs(workspaceId)) this.requireFolder(directory);
    if (this.needs.isListed(workspaceId) && !this.needs.service.isAway(directory))
      return this.readJobs(workspaceId, directory);
    return this.jobs.loadCronJobs(directory).map(this.consents.viewOf(workspaceId));
  }

  async listRuns(workspaceId: string, id: string, limit?: number): Promise<CronRun[]> {
    const directory = await this.resolveWorkspaceDirectory(workspaceId);
    if (directory) this.requireFolder(directory);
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
    this.requireJob(directory, workspaceId, id);
    return this.fireJob(workspaceId, id);
  }

  /** For a folder that the user has just put on the list. Never throws. */
  addWorkspace(workspaceId: string, directory: string): void {
    this.attempt(`add workspace ${workspaceId}`, () => {
      this.consents.require(workspaceId);
      if (!this.shutdownRequested && !this.needs.service.isAway(directory))
        this.readJobs(workspaceId, directory, Date.now());
    });
  }

  unregisterWorkspace(workspaceId: string): void {
    this.readAt.delete(workspaceId);
    for (const key of this.handleKeysOf(workspaceId)) this.handles.delete(key);
  }

  /** Call it when job files may have changed. Never throws. While the folder is away, its jobs keep their times. */
  async reloadJobs(workspaceId: string): Promise<void> {
    try {
      const directory = await this.resolveWorkspaceDirectory(workspaceId);
      // The user may have removed the workspace meanwhile.
      if (!directory || this.shutdownRequested || !this.needs.isListed(workspaceId)) return;
      if (this.needs.service.isAway(directory)) return;
      this.readJobs(workspaceId, directory);
      this.announce({ workspaceId, kind: 'reloaded' });
    } catch (error) {
      this.needs.log.error(`[CronScheduler] reload jobs of ${workspaceId} failed:`, error);
    }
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
    this.scheduleHandle(job);
  }

  /**
   * Gives the jobs of a workspace, which from now on run as their files say.
   * @param since A run that was due after this still starts, unless it is more than a minute late. By default, that is
   * the last time that the files were read, or the start of the program.
   */
  private readJobs(workspaceId: string, directory: string, since?: number): CronJob[] {
    const readBefore = this.readAt.get(workspaceId);
    this.readAt.set(workspaceId, Date.now());
    const from = since ?? readBefore ?? Date.now() - this.needs.uptime();
    const jobs = this.jobs
      .loadCronJobs(directory)
      .map((job) => (readBefore === undefined ? this.runner.recoverJob(directory, job) : job))
      .map(this.consents.viewOf(workspaceId))
      .map((job) => (job.enabled && isExpired(job) ? this.disableExpired(directory, job) : job))
      .map((job) => this.scheduledJob(job, from));
    const keys = jobs.map(({ id }) => handleKey(workspaceId, id));
    const gone = this.handleKeysOf(workspaceId).filter((key) => !keys.includes(key));
    // A damaged file may be half written, and belong to any of them.
    if (gone.length > 0 && this.jobs.unreadableSlugs(directory).length === 0)
      for (const key of gone) this.handles.delete(key);
    return jobs;
  }

  /** A job with an invalid time never runs, so the pages show it as off. Whoever switches it on there is told why. */
  private scheduledJob(job: CronJob, since: number): CronJob {
    try {
      this.scheduleHandle(job, since);
      return job;
    } catch (error) {
      this.needs.log.error(`[CronScheduler] schedule job ${job.id} failed:`, error);
      return { ...job, enabled: false };
    }
  }

  private scheduleHandle(job: CronJob, since?: number): void {
    const { workspaceId, id } = job;
    if (!job.enabled || this.shutdownRequested) {
      this.removeHandle(workspaceId, id);
      return;
    }
    const key = handleKey(workspaceId, id);
    const time = timeOfJob(job);
    const fire = () =>
      void this.fireJob(workspaceId, id, time).catch((error) =>
        this.needs.log.error(`[CronScheduler] fire job ${id} failed:`, error),
      );
    this.handles.set(key, time, fire, job.lastRunAt, since);
    // Its time comes only once, so no later fire would switch it off.
    const end = () => void this.reloadJobs(workspaceId);
    if (momentOfOneTimeJob(job)) this.handles.setEnd(key, Number(job.validUntil), end);
  }

  private handleKeysOf(workspaceId: string): string[] {
    return this.handles.keys().filter((key) => key.startsWith(handleKey(workspaceId, '')));
  }

  private removeHandle(workspaceId: string, id: string): void {
    this.handles.delete(handleKey(workspaceId, id));
  }

  /**
   * Resolves to the id of the job's new session, or to "" when it does not run.
   * @param scheduledFor Nothing when the user starts it.
   */
  private async fireJob(workspaceId: string, id: string, scheduledFor?: string): Promise<string> {
    const { isSignedOut, notifySkip, log } = this.needs;
    const directory = await this.resolveWorkspaceDirectory(workspaceId);
    if (!directory) return '';
    const job = await this.findJob(workspaceId, directory, id);
    if (this.shutdownRequested && scheduledFor !== undefined) return '';
    const decision = decideFire({ job, scheduledFor, now: Date.now(), isSignedOut: isSignedOut() });
    if (decision === 'run' && typeof job === 'object') return this.runner.startRun(directory, job);
    log.info(`[CronScheduler] skip job ${id}: ${decision}`);
    // No history tells the user about these two.
    if (decision === 'folder is away') notifySkip({ name: basename(directory) }, `项目文件夹不存在：${directory}`);
    else if (decision === 'file is damaged')
      for (const name of this.jobs.unreadableSlugs(directory))
        notifySkip({ name }, `任务文件已损坏，请修复或删除：${name}.json`);
    else if (decision !== 'nobody is signed in') await this.reloadJobs(workspaceId);
    return '';
  }

  private async findJob(workspaceId: string, directory: string, id: string): Promise<CronJob | MissingJob> {
    if (this.needs.service.isAway(directory)) return 'folder is away';
    const isDamaged = () => this.jobs.unreadableSlugs(directory).length > 0;
    let job = this.jobs.findCronJob(directory, id);
    if (!job && isDamaged()) {
      await this.needs.pause(HALF_WRITTEN_MS);
      job = this.jobs.findCronJob(directory, id);
    }
    if (job) return this.consents.viewOf(workspaceId)(job);
    return isDamaged() ? 'file is damaged' : 'file is deleted';
  }

  private disableExpired(directory: string, job: CronJob): CronJob {
    const { workspaceId, id } = job;
    const expired = { ...job, enabled: false };
    this.attempt(`auto-disable expired job ${id}`, () => {
      this.jobs.patchCronJob(directory, id, { enabled: false });
      // Only now: pages then list the jobs again, which on a full disk would never end.
      this.announce({ workspaceId, kind: 'toggled', job: expired });
    });
    return expired;
  }

  private async resolveWorkspaceDirectory(workspaceId: string): Promise<string | undefined> {
    const { service } = this.needs;
    if (!service.getWorkspaceDirectory(workspaceId)) await service.ensureWorkspacesFresh();
    return service.getWorkspaceDirectory(workspaceId);
  }

  private async requireDirectory(workspaceId: string): Promise<string> {
    const directory = await this.resolveWorkspaceDirectory(workspaceId);
    if (!directory) throw new Error(`工作区不存在: ${workspaceId}`);
    this.requireFolder(directory);
    return directory;
  }

  /** While the folder is away, its jobs are neither gone nor can they be changed. */
  private requireFolder(directory: string): void {
    if (this.needs.service.isAway(directory)) throw new Error(`项目文件夹不存在：${directory}`);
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
