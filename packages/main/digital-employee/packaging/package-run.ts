import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type DeliveryScheme, type PackageStatus, SCHEME_CHANGED } from '@velmor/shared/digital-employee/packaging';
import type { McpJobBinding } from '@velmor/shared/digital-employee/project-config';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import { McpJobOutcomeUnknown, runMcpJob } from '../project/mcp-job.ts';
import { startCommand } from '../project/project-command.ts';
import { findLatestArtifact, schemeOutputDirectory } from './artifact-search.ts';
import { readDeliveryConfig, requireDeliveryScheme, resolveInsideWorkspace } from './delivery-schemes.ts';
import type { OpenJobs } from './open-jobs.ts';
import { linesOf, withLogLines } from './package-log.ts';

const PROGRESS = 'digitalEmployee:packageProgress';
/** A snapshot carries the whole log, up to a megabyte, and a command may write thousands of times a second. */
const LOG_INTERVAL_MS = 200;
const QUOTED_LINES = 8;
const MAX_LAST_LINE_CHARACTERS = 500;

interface Needs {
  pages: Pick<PageAddressing, 'broadcastToWindows'>;
  openJobs: OpenJobs;
  log: Logger;
}

/** The packaging of one workspace, for the life of the host. */
interface PackageRunState {
  root: string;
  status: PackageStatus;
  /** Set while log lines wait to be sent to the pages. */
  logTimer: NodeJS.Timeout | null;
}

interface Run {
  state: PackageRunState;
  scheme: DeliveryScheme;
  folder: string;
  startedAt: Date;
}

/** Runs the delivery schemes, one at a time for each workspace, and tells the pages about every step. */
export class PackageRuns {
  private readonly states = new Map<string, PackageRunState>();

  constructor(private readonly needs: Needs) {}

  /** The runs that the end of the program would cut off. */
  get runningCount(): number {
    return [...this.states.values()].filter(({ status }) => status.status === 'RUNNING').length;
  }

  /** The run of this moment or the last one; before the first, what the workspace's file offers. */
  async getPackageStatusSnapshot(workspaceId: string, root: string): Promise<PackageStatus> {
    const state = this.packageRunStateFor(workspaceId, root);
    if (state.status.status === 'IDLE') await refreshIdleStatus(state);
    return snapshotOf(state);
  }

  /**
   * Gives the running snapshot. How the run ends, the pages learn from the progress messages alone.
   * @param shown The scheme that the user has agreed to run. A changed one is refused.
   */
  startPackageRun(workspaceId: string, root: string, schemeId: string, shown?: DeliveryScheme): PackageStatus {
    const state = this.packageRunStateFor(workspaceId, root);
    if (state.status.status === 'RUNNING') return snapshotOf(state);
    const scheme = requireDeliveryScheme(root, schemeId);
    if (shown && !isDeepStrictEqual(scheme, shown))
      throw new Refusal('打包方案已被修改，请核对后再执行', SCHEME_CHANGED);
    const folder = resolveInsideWorkspace(root, scheme.workingDirectory ?? '.', '工作目录');
    if (!existsSync(folder)) throw new Error(`工作目录不存在：${folder}`);

    const startedAt = new Date();
    this.publishPackageStatus(state, {
      ...schemeFields(root, scheme),
      status: 'RUNNING',
      startedAt: startedAt.toISOString(),
      finishedAt: null,
      artifactPath: null,
      lastLine: '正在启动...',
      error: null,
      logs: [],
    });
    const { command } = scheme;
    this.needs.log.info('[DigitalEmployee] delivery scheme started', { workspaceId, root, schemeId, command, folder });
    const run = { state, scheme, folder, startedAt };
    if (scheme.mcp) void this.followJob(run, scheme.mcp);
    else this.runCommand(run);
    return snapshotOf(state);
  }

  private packageRunStateFor(workspaceId: string, root: string): PackageRunState {
    const known = this.states.get(workspaceId);
    if (known && resolve(known.root) === resolve(root)) return known;
    const schemes = readDeliveryConfig(root) ?? [];
    const status =
      this.statusOfOpenJob(workspaceId, root, schemes) ?? initialPackageStatus(workspaceId, root, schemes[0]);
    const state = { root, status, logTimer: null };
    this.states.set(workspaceId, state);
    return state;
  }

  /** After a restart: the last job of which nobody knows how it ended. */
  private statusOfOpenJob(workspaceId: string, root: string, schemes: DeliveryScheme[]): PackageStatus | undefined {
    const open = schemes.flatMap((scheme) => {
      const job = scheme.mcp && this.needs.openJobs.get(root, scheme.id, scheme.mcp);
      return job ? [{ scheme, startedAt: job.startedAt }] : [];
    });
    const last = open.toSorted((one, other) => one.startedAt.localeCompare(other.startedAt)).at(-1);
    if (!last) return undefined;
    const reason = '程序退出前没有得知作业的结果';
    const initial = initialPackageStatus(workspaceId, root, last.scheme);
    return { ...initial, status: 'UNKNOWN', startedAt: last.startedAt, error: reason, lastLine: reason };
  }

  private runCommand(run: Run): void {
    const { state, scheme, folder } = run;
    let child: ChildProcess;
    try {
      child = startCommand(scheme.command, folder);
    } catch (error) {
      // Such as a command that is too long for the system.
      this.failToStart(state, error);
      return;
    }
    let failure: Error | undefined;
    child.on('error', (error) => {
      failure = error;
    });
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => this.appendPackageLog(state, text));
    }
    child.on('close', (code, signal) => {
      if (failure) this.failToStart(state, failure);
      else if (code === 0) void this.succeed(run, ['[完成] 执行完成']);
      else this.failCommand(state, signal ? `执行进程被终止：${signal}` : `执行失败，退出码：${code ?? 'unknown'}`);
    });
  }

  private failToStart(state: PackageRunState, error: unknown): void {
    this.needs.log.error('[DigitalEmployee] delivery scheme spawn failed:', error);
    this.fail(state, messageOf(error), messageOf(error));
  }

  private failCommand(state: PackageRunState, reason: string): void {
    this.needs.log.warn('[DigitalEmployee] delivery scheme failed:', reason);
    this.fail(state, reason, [reason, ...state.status.logs.slice(-QUOTED_LINES)].join('\n'));
  }

  private fail(state: PackageRunState, reason: string, error: string): void {
    this.publishPackageStatus(state, {
      status: 'FAILED',
      finishedAt: new Date().toISOString(),
      error,
      lastLine: reason,
      logs: withLogLines(state.status.logs, [`[失败] ${reason}`]),
    });
  }

  private async succeed({ state, scheme, startedAt }: Run, lastLines: string[] = []): Promise<void> {
    const artifactPath = await findLatestArtifact(state.root, scheme.artifactPatterns, startedAt.getTime());
    this.publishPackageStatus(state, {
      status: 'SUCCEEDED',
      finishedAt: new Date().toISOString(),
      error: null,
      artifactPath,
      lastLine: '执行完成',
      logs: withLogLines(state.status.logs, lastLines),
    });
    const { workspaceId } = state.status;
    this.needs.log.info('[DigitalEmployee] delivery scheme succeeded', { workspaceId, schemeId: scheme.id });
  }

  /** Never fails. Follows the scheme's last job when nobody knows how that ended, and starts another one otherwise. */
  private async followJob(run: Run, binding: McpJobBinding): Promise<void> {
    const { state, scheme, folder } = run;
    const { workspaceId } = state.status;
    const { openJobs } = this.needs;
    const job =
      openJobs.get(state.root, scheme.id, binding) ??
      openJobs.add(state.root, scheme.id, binding, `package:${workspaceId}:${scheme.id}:${randomUUID()}`);
    try {
      const { status, output, exitCode } = await runMcpJob(binding, {
        cwd: folder,
        idempotencyKey: job.key,
        resumeId: job.id,
        arguments: { workspaceId, schemeId: scheme.id },
        onUpdate: (update) => {
          if (job.id !== update.id) {
            job.id = update.id;
            openJobs.set(state.root, scheme.id, job);
          }
          const lines = linesOf(update.output);
          const lastLine = lines.at(-1)?.slice(-MAX_LAST_LINE_CHARACTERS) ?? '正在执行...';
          this.publishPackageStatus(state, { lastLine, logs: withLogLines([], lines) });
        },
      });
      openJobs.set(state.root, scheme.id, undefined);
      if (status !== 'passed') throw new Error(output || `执行失败，退出码：${exitCode}`);
      await this.succeed(run);
    } catch (error) {
      const reason = messageOf(error);
      this.needs.log.warn('[DigitalEmployee] delivery scheme failed:', reason);
      const isUnknown = error instanceof McpJobOutcomeUnknown;
      if (!isUnknown) openJobs.set(state.root, scheme.id, undefined);
      const finishedAt = new Date().toISOString();
      const status = isUnknown ? 'UNKNOWN' : 'FAILED';
      this.publishPackageStatus(state, { status, finishedAt, error: reason, lastLine: reason });
    }
  }

  private appendPackageLog(state: PackageRunState, output: string): void {
    const lines = linesOf(output);
    if (lines.length === 0) return;
    const logs = withLogLines(state.status.logs, lines);
    state.status = { ...state.status, lastLine: logs.at(-1) ?? null, logs };
    state.logTimer ??= setTimeout(() => this.publishPackageStatus(state, {}), LOG_INTERVAL_MS);
  }

  private publishPackageStatus(state: PackageRunState, patch: Partial<PackageStatus>): void {
    if (state.logTimer) clearTimeout(state.logTimer);
    state.logTimer = null;
    state.status = { ...state.status, ...patch };
    this.needs.pages.broadcastToWindows(PROGRESS, state.status);
  }
}

/** Before the first run a workspace shows the first scheme of its file. */
function initialPackageStatus(workspaceId: string, root: string, scheme: DeliveryScheme | undefined): PackageStatus {
  const none = { schemeId: null, schemeName: null, command: null, workingDirectory: null, outputDir: null };
  return {
    workspaceId,
    status: 'IDLE',
    ...(scheme ? schemeFields(root, scheme) : none),
    startedAt: null,
    finishedAt: null,
    artifactPath: null,
    lastLine: null,
    error: null,
    logs: [],
  };
}

/** Brings an idle status in line with the file, which the user may edit, and looks for an artifact. */
async function refreshIdleStatus(state: PackageRunState): Promise<void> {
  const { root, status } = state;
  try {
    const scheme = readDeliveryConfig(root)?.[0];
    const artifactPath = scheme ? await findLatestArtifact(root, scheme.artifactPatterns) : null;
    // A run may have begun during the search.
    if (state.status.status !== 'IDLE') return;
    state.status = { ...initialPackageStatus(status.workspaceId, root, scheme), artifactPath };
  } catch {
    // The page lists the schemes too, and shows there what is wrong with the file.
  }
}

function schemeFields(root: string, scheme: DeliveryScheme) {
  return {
    schemeId: scheme.id,
    schemeName: scheme.name,
    command: scheme.command,
    workingDirectory: resolveInsideWorkspace(root, scheme.workingDirectory ?? '.', '工作目录'),
    outputDir: schemeOutputDirectory(root, scheme),
  };
}

function snapshotOf({ status }: PackageRunState): PackageStatus {
  return { ...status, logs: [...status.logs] };
}
