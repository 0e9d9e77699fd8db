/*
 * Takes an item whose request was merged or closed to its final status. Without a regression the
 * item ends at once; otherwise it goes through MERGED to VERIFYING, and the regression runs as an
 * MCP job or as a local command. Since that can take minutes, the item is read again before each
 * later write, and a result is dropped if the item has left VERIFYING or has another execution.
 * Errors during verification become the reason why the item is blocked.
 */
import { existsSync } from 'node:fs';
import type { RegressionResult } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { hasRegression, type RegressionConfig, regressionConfigFor } from '../context/regression-config.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { mergeRequestFields } from '../merge-requests/merge-request-fields.ts';
import type { MergeRequestInfo } from '../merge-requests/merge-request-provider.ts';
import { runMcpJob } from '../project/mcp-job.ts';
import type { WorkItemPatch, WorkItemStore } from '../store/work-item-store.ts';
import { blockItem, changeStatus, endItem, type StatusChange } from './end-item.ts';
import { executionIdOf, resolveRegressionDirectory, runLocalRegression } from './regression-run.ts';

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  contexts: Pick<EmployeeContexts, 'workItemEmployeeContext'>;
  learnings: Pick<CapabilityLearnings, 'captureCapabilityLearning'>;
  log: Logger;
}

/** Verifies merged work, which decides whether its item ends as completed or blocked. */
export class MergedRegression {
  /**
   * Ids of the items being verified by this instance. It is held in memory alone, so after a
   * restart an item in VERIFYING can be verified again.
   */
  private readonly inFlight = new Set<string>();

  constructor(private readonly needs: Needs) {}

  /**
   * Ends an item whose merge request was merged or closed, whatever its worktree holds. Throws when the item cannot be
   * changed. Completes after the regression, if there is one.
   */
  endWithRequest(item: WorkItem, request: MergeRequestInfo, how: Omit<StatusChange, 'actorType'>): Promise<void> {
    const end = { ...how, actorType: 'integration', patch: mergeRequestFields(request) } as const;
    const isMerged = request.status === 'merged';
    if (!isMerged || !hasRegression(item, this.needs.contexts)) {
      // This method is not async: an error from here or from the transaction below is thrown at
      // the caller directly, not as a rejected promise.
      endItem(this.needs, item, isMerged ? 'MERGED' : 'CLOSED', end);
      return Promise.resolve();
    }
    const store = this.store();
    // In one transaction, so that no item is left at MERGED without the verification that it still
    // needs. The first step also clears an old error.
    store.transaction(() => {
      changeStatus(store, item, 'MERGED', { ...end, patch: { ...end.patch, error: null } });
      const reason = { reason: 'terminal_mr_regression' };
      changeStatus(store, item, 'VERIFYING', { actorId: how.actorId, reason, delivery: 'VERIFYING' });
    });
    return this.runMergedRegression(item.id, how.actorId);
  }

  /**
   * Never throws. Only one regression of an item runs at a time; a second request is dropped.
   * @param sessionId The actor in the item's history.
   */
  async runMergedRegression(id: string, sessionId: string): Promise<void> {
    // There is no await between this check and the add, so two calls cannot both get past it.
    if (this.inFlight.has(id)) return;
    this.inFlight.add(id);
    try {
      const item = this.store().findById(id);
      if (item?.status !== 'VERIFYING' || !item.workspacePathSnapshot) return;
      await this.verify(item, item.workspacePathSnapshot, sessionId);
    } catch (error) {
      this.needs.log.warn(`[DigitalEmployee] regression failed item=${id}`, error);
    } finally {
      this.inFlight.delete(id);
    }
  }

  private async verify(item: WorkItem, project: string, sessionId: string): Promise<void> {
    try {
      const config = regressionConfigFor(item, this.needs.contexts);
      if (!config) return;
      const folder = resolveRegressionDirectory(project, config.cwd);
      // An MCP job works in the project itself, so its folder must exist now. A local command runs
      // in a worktree of the target branch, where the folder is looked for after the checkout.
      if (config.mcp && !existsSync(folder)) throw new Error(`回归测试工作目录不存在：${folder}`);
      const result = await this.runRegression(item, config, folder);
      this.recordResult(item, config, result, sessionId);
    } catch (error) {
      // Covers a bad folder, a failed checkout and an invalid MCP answer alike: the message
      // becomes the event's payload, the reason and the item's error.
      const message = messageOf(error);
      this.end(item, sessionId, { message }, { message }, {}, message);
    }
  }

  private async runRegression(item: WorkItem, config: RegressionConfig, folder: string): Promise<RegressionResult> {
    const { mcp } = config;
    if (!mcp) return runLocalRegression(item, config, this.needs.log);

    const { id: workItemId, latestCommitSha: commit, targetBranch: branch, detail } = item;
    const executionId = executionIdOf(item);
    // Item "a", execution "b" and commit "c" without an attempt give "regression:a:b:c:0". A new
    // commit, execution or attempt changes the key and so asks for a new job.
    const key = ['regression', workItemId, executionId, commit ?? 'none', detail.regressionAttempt ?? 0].join(':');
    // A job is resumed by its id only if it was stored under the same key; one from an earlier
    // attempt is ignored.
    const job = detail.remoteRegressionJob;
    const { status, output, exitCode } = await runMcpJob(mcp, {
      cwd: folder,
      idempotencyKey: key,
      resumeId: job?.key === key ? job.id : undefined,
      arguments: { workItemId, executionId, commit, branch },
      onUpdate: (update) => {
        // Read anew for each update, so that details stored while the job runs are kept. For an
        // item that has moved on, the error prevents the write.
        const current = this.current(item);
        if (!current) throw new Error('任务执行已变化，停止写入回归结果');
        const remoteRegressionJob = { id: update.id, key, name: mcp.name, status: update.status };
        this.store().update(item.id, { detail: { ...current.detail, remoteRegressionJob } });
      },
    });
    // Whatever is not 'passed' counts as failed.
    return { status: status === 'passed' ? 'passed' : 'failed', output, exitCode };
  }

  private recordResult(
    item: WorkItem,
    { command }: RegressionConfig,
    result: RegressionResult,
    sessionId: string,
  ): void {
    const { status, output } = result;
    // Undefined if the item has moved on. The incomplete patch is then never stored, because end()
    // makes the same check before it writes.
    const detail = this.current(item)?.detail;
    const regressionResult = { ...result, finishedAt: new Date().toISOString() };
    const patch = { detail: { ...detail, regressionResult }, pipelineStatus: status };
    const failure = status === 'passed' ? undefined : failureOf(result);
    this.end(item, sessionId, { command, output }, { command }, patch, failure);
  }

  /** Changes nothing when the item was reopened or changed in the meantime. */
  private end(
    before: WorkItem,
    actorId: string,
    payload: Record<string, unknown>,
    reason: Record<string, unknown>,
    patch: WorkItemPatch,
    failure?: string,
  ): void {
    if (!this.current(before)) return;
    // Only undefined means passed; an empty failure text would still block the item.
    const regression = failure === undefined ? 'passed' : 'failed';
    const event = { type: `work_item.regression_${regression}`, payload };
    const change: StatusChange = { actorId, reason: { regression, ...reason }, patch, event };
    if (failure === undefined) endItem(this.needs, before, 'COMPLETED', change);
    else blockItem(this.store(), before, failure, { ...change, delivery: 'BLOCKED' });
  }

  /** The item, read again after a wait; undefined when this regression no longer concerns it. */
  private current(before: WorkItem): WorkItem | undefined {
    const item = this.store().findById(before.id);
    // The status alone would not do: an item that was reopened may be in VERIFYING again, for a
    // newer execution.
    const isSame = item?.status === 'VERIFYING' && item.currentExecutionId === before.currentExecutionId;
    return isSame ? item : undefined;
  }

  private store(): WorkItemStore {
    return this.needs.getWorkItemStore();
  }
}

/** Many commands, such as "grep -q", fail without a word. */
function failureOf({ output, exitCode }: RegressionResult): string {
  // The output is returned untrimmed, so "no\n" keeps its line break. A null exit code means that
  // there is none to report.
  if (output.trim()) return output;
  return exitCode === null ? '回归执行失败' : `回归执行失败，退出码：${exitCode}`;
}
