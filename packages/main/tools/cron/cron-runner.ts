import { type CronJob, type CronJobPatch, type CronRun, NO_SESSION } from '@velmor/shared/actions/cron';
import type { SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { CronJobStore } from './cron-job-store.ts';
import type { CronRunHistory, RunOutcome } from './cron-run-history.ts';

const ABANDONED: RunOutcome = { status: 'failed', error: '程序在任务完成前已退出' };
const TIMED_OUT = { status: 'failed', error: '任务超时未完成' } as const;
const INTERRUPTED: RunOutcome = { status: 'failed', error: '任务在完成前被中断' };

export interface RunnerNeeds {
  jobs: CronJobStore;
  history: CronRunHistory;
  sessions: Pick<SessionApiClient, 'createSession' | 'sendPrompt' | 'waitForSessionIdle' | 'getSession'>;
  /** Waits for an agent server that is starting or being replaced. */
  serverReady(): Promise<unknown>;
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  notifyFailure(job: CronJob, text: string): void;
  log: Logger;
}

interface ActiveRun {
  run: CronRun;
  /** The workspace folder of the run's file. */
  directory: string;
  /** The workspace folder of the job's file, which changes when the job is moved. */
  jobDirectory: string;
}

/**
 * Runs a job as an agent session and records the outcome. A job's file says "running" from before the first of its
 * runs is written until after the last is settled, so after a crash only the runs of such jobs need to be read.
 */
export class CronRunner {
  private readonly active = new Set<ActiveRun>();

  constructor(private readonly needs: RunnerNeeds) {}

  /** Resolves to the session's id as soon as it exists. The run continues in the background. */
  async startRun(directory: string, job: CronJob): Promise<string> {
    const { history, pages, log } = this.needs;
    const sessionId = await this.createSession(directory, job);
    const run = history.newCronRun(directory, job, sessionId);
    const active = { run, directory, jobDirectory: directory };
    this.active.add(active);
    this.patchLastRun(directory, job, {
      lastRunAt: run.startedAt,
      lastRunStatus: 'running',
      lastRunSessionId: sessionId,
    });
    try {
      history.writeCronRun(directory, run);
    } catch (error) {
      log.error(`[CronScheduler] persistRun failed for ${run.id}:`, error);
    }
    pages.broadcastToWindows('cron:runStarted', { run });
    this.runAndAwait(job, active).catch((error) =>
      log.error(`[CronScheduler] runAndAwait failed for ${job.id}:`, error),
    );
    return sessionId;
  }

  followMove(jobId: string, from: string, to: string): void {
    for (const active of this.activeRunsOf(from, jobId)) active.jobDirectory = to;
  }

  /** Marks as failed what an earlier process has left running. Gives the job as it is then. */
  recoverJob(directory: string, job: CronJob): CronJob {
    if (job.lastRunStatus !== 'running') return job;
    try {
      const runs = this.listRuns(directory, job, Number.POSITIVE_INFINITY);
      if (this.activeRunsOf(directory, job.id).length > 0) return job;
      const lastRunStatus = runs.find(({ sessionId }) => sessionId === job.lastRunSessionId)?.status ?? 'failed';
      return this.needs.jobs.patchCronJob(directory, job.id, { lastRunStatus }) ?? job;
    } catch (error) {
      this.needs.log.error(`[CronScheduler] recover job ${job.id} failed:`, error);
      return job;
    }
  }

  /** Newest first. Runs that an earlier process has left running are settled on the way. */
  listRuns(directory: string, job: CronJob, limit?: number): CronRun[] {
    const isActive = ({ id, slug }: CronRun) =>
      [...this.active].some((each) => each.directory === directory && each.run.slug === slug && each.run.id === id);
    return this.needs.history
      .readCronRuns(directory, job.slug, limit)
      .map((run) =>
        run.status === 'running' && !isActive(run) ? this.record(directory, { ...run, ...ABANDONED }) : run,
      );
  }

  private async createSession(directory: string, job: CronJob): Promise<string> {
    const { sessions, serverReady, history, pages, notifyFailure, log } = this.needs;
    try {
      await serverReady();
      return (await sessions.createSession(job.workspaceId, `定时: ${job.name}`, directory, 'cron')).id;
    } catch (failure) {
      log.error(`[CronScheduler] createSession failed for ${job.id}:`, failure);
      const error = messageOf(failure) || '创建 session 失败';
      const started = history.newCronRun(directory, job, NO_SESSION);
      const run = this.record(directory, { ...started, status: 'failed', error, finishedAt: Date.now() });
      notifyFailure(job, error);
      pages.broadcastToWindows('cron:runFinished', { run });
      throw failure;
    }
  }

  private async runAndAwait(job: CronJob, active: ActiveRun): Promise<void> {
    const { workspaceId, prompt } = job;
    const { sessionId } = active.run;
    const sendPrompt = () =>
      this.needs.sessions.sendPrompt(workspaceId, sessionId, prompt).catch((error) => {
        throw new Error(messageOf(error) || '发送 prompt 失败');
      });
    const outcome = await this.outcomeOf(active.run, sendPrompt).catch(
      (error): RunOutcome => ({ ...TIMED_OUT, error: messageOf(error) || TIMED_OUT.error }),
    );
    this.settleRun(job, active, outcome ?? TIMED_OUT);
    if (!outcome) await this.correctLateRun(job, active);
  }

  /** The session goes on after the time limit. Often it only waits for the user's answer, and then does its work. */
  private async correctLateRun(job: CronJob, { run, directory, jobDirectory }: ActiveRun): Promise<void> {
    let outcome: RunOutcome | undefined;
    while (!outcome) outcome = await this.outcomeOf(run);
    const finished = this.record(directory, { ...run, ...outcome, finishedAt: Date.now() });
    const isLastRun = this.needs.jobs.findCronJob(jobDirectory, job.id)?.lastRunSessionId === run.sessionId;
    if (isLastRun) this.patchLastRun(jobDirectory, job, { lastRunStatus: outcome.status });
    this.needs.pages.broadcastToWindows('cron:runFinished', { run: finished });
  }

  /** Nothing when the run has not ended within the time limit. */
  private async outcomeOf(
    { workspaceId, sessionId }: CronRun,
    sendPrompt?: () => Promise<void>,
  ): Promise<RunOutcome | undefined> {
    const { sessions, log } = this.needs;
    const end = await sessions.waitForSessionIdle(workspaceId, sessionId, undefined, sendPrompt);
    if (!end.idle) return undefined;
    const session = await sessions
      .getSession(workspaceId, sessionId)
      .catch((error) => log.warn(`[CronScheduler] getSession failed for ${sessionId}:`, error));
    // The server's own text for it is in English.
    if (session?.outcome === 'interrupted') return INTERRUPTED;
    if (session && typeof session.error === 'string') return { status: 'failed', error: session.error };
    // An agent server that is stopping reports the end of its runs, but no longer says why they ended.
    return end.completed ? { status: 'succeeded' } : INTERRUPTED;
  }

  private settleRun(job: CronJob, active: ActiveRun, outcome: RunOutcome): void {
    const { directory, jobDirectory } = active;
    this.active.delete(active);
    const run = this.record(directory, { ...active.run, ...outcome, finishedAt: Date.now() });
    if (this.activeRunsOf(jobDirectory, job.id).length === 0) {
      // An earlier run may end after the last one that was started.
      const last = this.needs.jobs.findCronJob(jobDirectory, job.id)?.lastRunSessionId;
      const runs = last === run.sessionId ? [] : this.needs.history.readCronRuns(directory, run.slug);
      const { status } = runs.find(({ sessionId }) => sessionId === last) ?? outcome;
      this.patchLastRun(jobDirectory, job, { lastRunStatus: status });
    }
    if (outcome.status === 'failed') this.needs.notifyFailure(job, outcome.error || '任务执行失败');
    this.needs.pages.broadcastToWindows('cron:runFinished', { run });
  }

  /** A full disk must not keep the outcome from the user. */
  private record(directory: string, run: CronRun): CronRun {
    try {
      this.needs.history.finishCronRun(directory, run);
    } catch (error) {
      this.needs.log.error('[CronScheduler] settleRun error:', error);
    }
    return run;
  }

  private patchLastRun(directory: string, { id }: CronJob, patch: CronJobPatch): void {
    try {
      this.needs.jobs.patchCronJob(directory, id, patch);
    } catch (error) {
      this.needs.log.error(`[CronScheduler] patch lastRun failed for ${id}:`, error);
    }
  }

  private activeRunsOf(jobDirectory: string, jobId: string): ActiveRun[] {
    return [...this.active].filter((each) => each.jobDirectory === jobDirectory && each.run.jobId === jobId);
  }
}
