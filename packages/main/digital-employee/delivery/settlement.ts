import { existsSync } from 'node:fs';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { DeliveryArtifact, DeliveryStatus } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { HaldenNotReadyError, type SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { EmployeeContexts } from '../context/employee-context.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import { hasRegression } from '../context/regression-config.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { describeMergeRequest, mergeRequestTitle } from '../merge-requests/merge-request-description.ts';
import { mergeRequestFields } from '../merge-requests/merge-request-fields.ts';
import {
  type MergeRequestInfo,
  type MergeRequestProvider,
  RefusedError,
  UndeliverableError,
} from '../merge-requests/merge-request-provider.ts';
import type { MergeRequestProviders } from '../merge-requests/merge-request-providers.ts';
import { classifyDelivery, currentDeliveryMode } from '../project/delivery-templates.ts';
import { canonicalPath, isCommitOnHead, readWorktreeStatus } from '../project/git-worktrees.ts';
import { fetchBranch } from '../project/origin-branches.ts';
import { runGit } from '../project/run-git.ts';
import { ProgramFailure } from '../project/run-program.ts';
import { findUnfinishedWork, listOfFiles } from '../project/uncommitted-work.ts';
import { StoreClosed } from '../store/store-access.ts';
import { subjectOf, type WorkItemStore } from '../store/work-item-store.ts';
import {
  buildDeliveryRecord,
  collectDeliveryArtifacts,
  collectPresentedFiles,
  presentedFiles,
} from './delivery-record.ts';
import { captureLearningQuietly, markDeliveryStatus } from './delivery-status.ts';
import {
  findLeftBranch,
  findPrivateCommit,
  findUnaskedCommit,
  forgetBranches,
  returnToBranch,
  takeOverBranch,
} from './employee-branch.ts';
import type { MergedRegression } from './merged-regression.ts';
import { commitInRequest } from './request-events.ts';
import {
  isCommentOn,
  type ParsedSummary,
  parseSummary,
  storedSummary,
  summaryDetail,
  summaryTextOf,
} from './summary-sections.ts';
import { describeCorrection, hasMerged } from './undelivered-work.ts';

const READ_MESSAGES = 100;
const RETRY_FAILED = 'merge_request.retry_failed';
/** Git's exit code of "merge-tree" at a conflict. It is higher when the merge could not be tried. */
const CONFLICT = 1;
/** Over a slow line. */
const FETCH_LIMIT_MS = 600_000;

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  sessions: Pick<SessionApiClient, 'getSessionMessages'>;
  contexts: Pick<EmployeeContexts, 'workItemEmployeeContext'>;
  mergeRequests: Pick<MergeRequestProviders, 'mergeRequestProviderFor'>;
  regression: Pick<MergedRegression, 'runMergedRegression'>;
  learnings: Pick<CapabilityLearnings, 'captureCapabilityLearning'>;
  /** The items that settle or whose request is being read. */
  inFlight: Set<string>;
  log: Logger;
}

interface Outcome {
  sessionId: string;
  summary: ParsedSummary;
  artifacts: DeliveryArtifact[];
}

/** This settlement changes nothing more: somebody has moved the item on, or a later one will do the work. */
class SettlementStopped extends Error {}

/** Turns what a finished session left behind into the outcome of its item: a report, a merge request or a block. */
export class Settlement {
  constructor(private readonly needs: Needs) {}

  /**
   * Never throws. An item that settles already is left alone, as is one that is not to be settled.
   * @param sessionId Names who acted in the item's history; "recovery" or "manual-retry" without a session.
   */
  async settleWorkItem(id: string, sessionId: string): Promise<void> {
    const { inFlight, log } = this.needs;
    if (inFlight.has(id)) return;
    inFlight.add(id);
    try {
      const item = this.store().findById(id);
      if (!item || !isSettling(item)) return;
      await this.settle(item, sessionId).catch((error) => this.recordFailure(item, sessionId, error));
    } catch (error) {
      // After a quit, the next start settles the item.
      if (error instanceof SettlementStopped || error instanceof StoreClosed) return;
      log.warn(`[DigitalEmployee] settlement failed item=${id}`, error);
    } finally {
      inFlight.delete(id);
    }
  }

  private async settle(item: WorkItem, sessionId: string): Promise<void> {
    const folder = executionDirectory(item);
    if (!folder) throw new Error('缺少任务执行目录');
    const messages = await this.readMessages(item, sessionId, folder);
    const outcome: Outcome = {
      sessionId,
      summary: messages ? parseSummary(summaryTextOf(messages)) : storedSummary(item.detail),
      artifacts: messages ? await collectDeliveryArtifacts(messages, folder) : (item.detail.delivery?.artifacts ?? []),
    };
    const { detail } = this.current(item);
    if (messages) {
      const presented = collectPresentedFiles(detail, messages, folder);
      const reported = {
        ...summaryDetail(outcome.summary),
        ...(presented.length > 0 && { presentedFiles: presented }),
      };
      this.store().update(item.id, { detail: { ...detail, ...reported } });
    }

    if (item.worktreePath && item.branchName) await this.settleWorktree(item, item.worktreePath, outcome);
    else this.completeReport(item, outcome, { executionMode: 'workspace' });
  }

  /** Null when the session can no longer be read; the item was far enough then to go on without it. */
  private async readMessages(item: WorkItem, sessionId: string, folder: string): Promise<SessionMessage[] | null> {
    try {
      return await this.needs.sessions.getSessionMessages(item.workspaceId, sessionId, READ_MESSAGES, folder);
    } catch (error) {
      if (item.status === 'MR_PENDING') return null;
      // The recovery tick settles the item once the agent server is back.
      throw isOutOfReach(error) ? new SettlementStopped() : error;
    }
  }

  private async settleWorktree(item: WorkItem, worktreePath: string, outcome: Outcome): Promise<void> {
    if (!existsSync(worktreePath)) {
      // The project may be on a drive that is not connected now.
      if (!existsSync(item.workspacePathSnapshot ?? '')) throw new Error(`任务执行目录不存在：${worktreePath}`);
      throw new UndeliverableError(`任务 Worktree 已被删除：${worktreePath}。请继续执行，任务会在原分支上恢复`);
    }
    let found = await readWorktreeStatus(worktreePath);
    if (canonicalPath(found.topLevel) !== canonicalPath(worktreePath)) {
      throw new UndeliverableError(`Worktree 路径不匹配: expected=${worktreePath}, actual=${found.topLevel}`);
    }
    if (found.branch !== item.branchName && !(await takeOverBranch(worktreePath, found.branch, item))) {
      if (!found.clean || !(await returnToBranch(worktreePath, item))) {
        throw new UndeliverableError(
          `提交分支不匹配: expected=${item.branchName}, actual=${found.branch || '(empty)'}。请继续执行，由员工将本次提交（不含该分支原有的提交）移到任务分支后自动交付`,
        );
      }
      found = await readWorktreeStatus(worktreePath);
    }
    const { commit } = found;
    const deliveryMode = currentDeliveryMode(item);
    const leftBranch = deliveryMode !== 'RESEARCH' && (await findLeftBranch(worktreePath));
    if (leftBranch) {
      throw new UndeliverableError(
        `员工最后的提交在本地分支 ${leftBranch} 上，任务分支 ${item.branchName} 不包含该提交，因此尚未交付。请继续执行，由员工将需要的提交合并到任务分支后自动交付`,
      );
    }
    await forgetBranches(worktreePath);
    if (!commit) throw new Error('任务 Worktree 没有有效提交');

    const { baseCommitSha: baseCommit } = item.detail;
    const isLeftOver = commit === baseCommit && (await this.isUndelivered(item, worktreePath, commit));
    const reportFiles = commit === baseCommit && !isLeftOver ? this.reportFiles(item) : [];
    // Once a commit was accepted, files that a push hook or a later prompt leaves behind do not hold it back.
    const isHeldBack = !found.clean && item.status !== 'MR_PENDING';
    const uncommitted = isHeldBack ? await findUnfinishedWork(worktreePath, reportFiles) : [];
    const clean = uncommitted.length === 0;
    const delivery =
      clean && isLeftOver
        ? ({ kind: 'CODE' } as const)
        : classifyDelivery({ deliveryMode, clean, baseCommit, currentCommit: commit });
    if (delivery.kind === 'BLOCKED') {
      this.current(item);
      // An open request keeps its commit, whatever has stopped this run.
      const delivered = commitInRequest(this.store(), item);
      const run = this.withoutComment(item, commit, outcome);
      this.storeRecord(item.id, 'BLOCKED', run, delivered, (delivered && item.mrUrl) || undefined);
      throw new UndeliverableError(clean ? delivery.message : `${delivery.message}：${listOfFiles(uncommitted)}`);
    }
    const unpushed =
      delivery.kind === 'CODE' && item.status === 'SETTLING' && (await findPrivateCommit(worktreePath, item));
    if (unpushed) {
      throw new UndeliverableError(
        `任务分支包含本地分支 ${unpushed.branch} 未推送的提交（如 ${unpushed.commit.slice(0, 8)}），交付会将其公开。如果可以公开，请您先推送这些提交再继续执行；如果不可以公开，或者您已修改或撤销这些提交，请直接继续执行，由员工从任务分支中移除这些提交和其中的改动`,
      );
    }
    const unasked = delivery.kind === 'CODE' && (await findUnaskedCommit(worktreePath, item));
    if (unasked) {
      throw new Error(
        `任务分支包含尚未推送到 origin 的提交（如 ${unasked.slice(0, 8)}），交付会将其公开。如果可以公开，请先推送这些提交，之后会自动交付；如果不可以公开，请让员工将任务分支变基到 origin 上的分支`,
      );
    }
    if (delivery.kind === 'CODE') await this.deliverCommit(item, worktreePath, commit, outcome);
    else if (item.status === 'SETTLING') this.completeReport(item, outcome);
    else throw new UndeliverableError(`任务分支 ${item.branchName} 已不包含待交付的提交`);
  }

  /**
   * The files that a run without commits has presented. They are its report, and stay new files of its worktree. Beside
   * commits they may belong into the merge request, and hold it back.
   */
  private reportFiles(item: WorkItem): string[] {
    const { deliveryMode, detail } = this.current(item);
    return deliveryMode === 'CODE' ? [] : presentedFiles(detail);
  }

  /**
   * Whether a branch that was taken over from an earlier run still has work that its target lacks. The request of that run
   * may have been closed, and then the employee has nothing to add.
   */
  private async isUndelivered(item: WorkItem, worktree: string, commit: string): Promise<boolean> {
    const { deliveryMode, targetBranch, latestCommitSha, detail } = item;
    if (detail.executionBranchMode !== 'reuse' || deliveryMode === 'RESEARCH' || !targetBranch) return false;
    // This run has already begun to deliver it.
    if (latestCommitSha === commit) return true;
    const target = `refs/remotes/origin/${targetBranch}`;
    await fetchBranch(worktree, targetBranch, target, { timeoutMs: FETCH_LIMIT_MS, isSilent: true }).catch(() => {});
    try {
      const merged = await runGit(worktree, ['merge-tree', '--write-tree', target, commit]);
      return merged !== (await runGit(worktree, ['rev-parse', `${target}^{tree}`]));
    } catch (error) {
      // At a conflict, git does not tell what the target lacks.
      const isConflict = error instanceof ProgramFailure && error.exitCode === CONFLICT;
      return isConflict && !this.wasMerged(item, commit);
    }
  }

  /** Whether an earlier run has ended with this commit in a merged request. */
  private wasMerged({ id }: WorkItem, commit: string): boolean {
    const executions = this.store().listExecutions(id);
    return executions.some(({ latestCommitSha, mrStatus }) => latestCommitSha === commit && mrStatus === 'merged');
  }

  private completeReport(item: WorkItem, run: Outcome, mode: { executionMode?: 'workspace' } = {}): void {
    const { learnings, log } = this.needs;
    const store = this.store();
    const { status, deliveryMode, detail: settled } = this.current(item);
    const { resultType, assistantSummary } = item.detail;
    // The user only asked about the report since then: the report stays. Outside a worktree, files may have changed too.
    const isComment = !mode.executionMode && resultType === 'report' && isCommentOn(assistantSummary, run.summary.raw);
    const outcome = isComment ? { ...run, summary: storedSummary(item.detail) } : run;
    store.transaction(() => {
      store.update(item.id, { detail: { ...settled, assistantSummary: outcome.summary.raw ?? null } });
      this.storeRecord(item.id, 'COMPLETED', outcome);
      const { detail } = this.current(item);
      store.update(item.id, { detail: { ...detail, resultType: 'report' }, error: null });
      if (!mode.executionMode) {
        store.appendEvent({
          ...subjectOf(item),
          eventType: 'work_item.report_completed',
          actorType: 'system',
          actorId: outcome.sessionId,
          fromStatus: status,
          toStatus: 'COMPLETED',
          payload: { deliveryMode },
        });
      }
      const payload = { deliveryMode, resultType: 'report', ...mode };
      store.setStatus(item.id, 'COMPLETED', 'system', outcome.sessionId, payload);
    });
    captureLearningQuietly(learnings, log, item.id);
  }

  private async deliverCommit(item: WorkItem, worktreePath: string, commit: string, run: Outcome): Promise<void> {
    const store = this.store();
    const requestCommit = commitInRequest(store, item);
    const isUnchanged = requestCommit === commit;
    const outcome = this.withoutComment(item, commit, run);
    if (!(await isCommitOnHead(worktreePath, commit))) throw new Error('最新提交不属于任务 Branch');
    const { status } = this.current(item);
    store.transaction(() => {
      const deliveryMode = currentDeliveryMode(item);
      // While a request is tried again, the reason of the last failure stays readable.
      store.update(item.id, { latestCommitSha: commit, deliveryMode, ...(status === 'SETTLING' && { error: null }) });
      store.setStatus(item.id, 'MR_PENDING', 'system', outcome.sessionId, { reason: 'commit verified', commit });
      this.storeRecord(item.id, 'INCOMPLETE', outcome, commit);
    });

    const pending = this.current(item);
    const provider = this.needs.mergeRequests.mergeRequestProviderFor(pending);
    const { existing, former } = await this.findRequest(provider, pending, commit, requestCommit);
    const correction = existing?.status === 'merged' ? await describeCorrection(pending, existing) : '';
    this.current(item);
    if (existing && correction) {
      // The user has corrected the work before the item could follow the request.
      store.update(item.id, mergeRequestFields(existing));
      throw new UndeliverableError(correction);
    }
    if (existing?.status === 'merged' || existing?.status === 'closed') {
      this.endWithRequest(item, existing, outcome, commit);
      return;
    }
    const [title, description] = [mergeRequestTitle(pending), describeMergeRequest(pending, commit)];
    // The host may have been killed before it could store the former request.
    const followed = former ? { ...pending, mrId: former.id } : pending;
    const request = existing ?? (await provider.create(followed, title, description));
    // The session may have gone on in the meantime: then the next follow-up delivers the new commit too.
    const isComplete = (await runGit(worktreePath, ['rev-parse', 'HEAD'])) === commit;
    this.current(item);
    const eventType = existing ? (isUnchanged ? 'found' : 'updated') : 'created';
    store.transaction(() => {
      store.update(item.id, { ...mergeRequestFields(request), error: null });
      this.storeRecord(item.id, 'REVIEW_REQUIRED', outcome, commit, request.url);
      store.appendEvent({
        ...subjectOf(item),
        eventType: `merge_request.${eventType}`,
        actorType: 'system',
        actorId: outcome.sessionId,
        fromStatus: 'MR_PENDING',
        toStatus: 'REVIEW_REQUIRED',
        payload: { id: request.id, url: request.url, commit },
      });
      if (!isComplete) return;
      const payload = { mrId: request.id, mrUrl: request.url };
      store.setStatus(item.id, 'REVIEW_REQUIRED', 'system', outcome.sessionId, payload);
    });
  }

  /**
   * The outcome with the summary of the run that made the commit, if the session has only answered a question since the
   * commit was delivered.
   */
  private withoutComment(item: WorkItem, commit: string, outcome: Outcome): Outcome {
    if (commitInRequest(this.store(), item) !== commit) return outcome;
    const { detail } = this.current(item);
    const solution = detail.delivery?.summary ?? undefined;
    return { ...outcome, summary: { ...storedSummary(detail), ...(solution && { solution }) } };
  }

  /** The request that takes the commit, or that has ended with it. When a new one is needed, the merged one before it. */
  private async findRequest(
    provider: MergeRequestProvider,
    item: WorkItem,
    commit: string,
    requestCommit: string | undefined,
  ): Promise<{ existing: MergeRequestInfo | null; former?: MergeRequestInfo }> {
    let found = await provider.findByWorkItem(item);
    if (!found || requestCommit === commit || found.status === 'closed') return { existing: found };
    if (found.status !== 'merged') {
      await provider.push(item);
      found = await provider.findByWorkItem(item);
    }
    if (found?.status !== 'merged') return { existing: found };
    // It may have been merged while a follow-up prompt was still producing this commit, or a moment before the push.
    if (await hasMerged(found, item, commit, { earlier: requestCommit })) return { existing: found };
    return { existing: null, former: found };
  }

  /** The request was merged or closed before the item could follow it. */
  private endWithRequest(item: WorkItem, request: MergeRequestInfo, outcome: Outcome, commit: string): void {
    const { contexts, regression, learnings, log } = this.needs;
    const { sessionId } = outcome;
    const store = this.store();
    const { id, url, status } = request;
    const isMerged = status === 'merged';
    const target = isMerged ? 'MERGED' : 'CLOSED';
    const isVerified = isMerged && hasRegression(this.current(item), contexts);
    store.transaction(() => {
      store.update(item.id, { ...mergeRequestFields(request), error: null });
      this.storeRecord(item.id, isMerged ? 'COMPLETED' : 'BLOCKED', outcome, commit, url);
      store.appendEvent({
        ...subjectOf(item),
        eventType: 'merge_request.terminal',
        actorType: 'integration',
        actorId: sessionId,
        fromStatus: 'MR_PENDING',
        toStatus: target,
        payload: { id, url, status },
      });
      store.setStatus(item.id, target, 'integration', sessionId, { mrId: id, mrUrl: url, mrStatus: status });
      if (!isVerified) return;
      markDeliveryStatus(store, item.id, 'VERIFYING');
      store.setStatus(item.id, 'VERIFYING', 'system', sessionId, { reason: 'terminal_mr_regression' });
    });
    if (isVerified) void regression.runMergedRegression(item.id, sessionId);
    else if (isMerged) captureLearningQuietly(learnings, log, item.id);
  }

  private storeRecord(id: string, status: DeliveryStatus, outcome: Outcome, commit?: string, mrUrl?: string): void {
    const item = this.store().findById(id);
    if (!item) return;
    const { summary, artifacts, sessionId } = outcome;
    const { branchName, detail } = item;
    // A correction is often reported in one sentence. The sections that it leaves out stay as an earlier run of the same
    // execution has reported them.
    const result = storedSummary(detail);
    const record = buildDeliveryRecord({ item, result, artifacts, status, commit, mrUrl, branchName, sessionId });
    const delivery = { ...record, summary: summary.solution || summary.raw || record.summary };
    this.store().update(id, { detail: { ...detail, delivery } });
  }

  /** The item as it is now, after a wait. */
  private current(before: WorkItem): WorkItem {
    const item = this.store().findById(before.id);
    if (!item || !isSettling(item) || item.currentExecutionId !== before.currentExecutionId) {
      throw new SettlementStopped();
    }
    return item;
  }

  private recordFailure(before: WorkItem, sessionId: string, error: unknown): void {
    if (error instanceof SettlementStopped) return;
    const item = this.current(before);
    const store = this.store();
    const refusal = error instanceof RefusedError ? error : null;
    const lastFailure = store.findLastEvent(item.id, RETRY_FAILED)?.payload;
    // The last event may be older than the item's error, because the same reason is recorded once.
    const isRefusedAgain = refusal && lastFailure?.refused === true && lastFailure.message === item.error;
    const isPending = item.status === 'MR_PENDING' && !isRefusedAgain && !(error instanceof UndeliverableError);
    const message = isRefusedAgain ? `${refusal.advice}：\n${refusal.message}` : messageOf(error);
    const payload = { message, ...(refusal && { refused: true }) };
    const eventType = isPending ? RETRY_FAILED : 'work_item.settlement_failed';
    store.transaction(() => {
      store.update(item.id, { error: message });
      // A request is tried every few seconds; the same reason again tells nothing.
      if (!isPending || lastFailure?.message !== message || lastFailure.refused !== payload.refused) {
        store.appendEvent({
          ...subjectOf(item),
          eventType,
          actorType: 'system',
          actorId: sessionId,
          fromStatus: isPending ? item.status : before.status,
          toStatus: isPending ? item.status : 'BLOCKED',
          payload,
        });
      }
      if (isPending) return;
      store.setStatus(item.id, 'BLOCKED', 'system', sessionId, { reason: 'settlement_failed', message });
    });
  }

  private store(): WorkItemStore {
    return this.needs.getWorkItemStore();
  }
}

function isSettling({ status }: WorkItem): boolean {
  return status === 'SETTLING' || status === 'MR_PENDING';
}

function isOutOfReach(error: unknown): boolean {
  return error instanceof HaldenNotReadyError || (error instanceof TypeError && error.message === 'fetch failed');
}
