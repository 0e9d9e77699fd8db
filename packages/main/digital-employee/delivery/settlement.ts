import { existsSync } from 'node:fs';
import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { DeliveryArtifact, DeliveryStatus } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { HaldenNotReadyError, type SessionApiClient } from '../../agent-server/sessions/session-api-client.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { executionDirectory } from '../context/execution-directory.ts';
import type { CapabilityLearnings } from '../learnings/capability-learnings.ts';
import { describeMergeRequest, mergeRequestTitle } from '../merge-requests/merge-request-description.ts';
import { mergeRequestFields } from '../merge-requests/merge-request-fields.ts';
import {
  hasEnded,
  type MergeRequestInfo,
  type MergeRequestProvider,
  RefusedError,
  UndeliverableError,
} from '../merge-requests/merge-request-provider.ts';
import type { MergeRequestProviders } from '../merge-requests/merge-request-providers.ts';
import { classifyDelivery } from '../project/delivery-templates.ts';
import { findUnaskedCommit, returnToBranch } from '../project/employee-branch.ts';
import { canonicalPath, isCommitOnHead } from '../project/git-worktrees.ts';
import { runGit } from '../project/run-git.ts';
import { findUncommittedWork, listOfFiles } from '../project/uncommitted-work.ts';
import { StoreClosed } from '../store/store-access.ts';
import { currentStateOf, subjectOf, type WorkItemStore } from '../store/work-item-store.ts';
import {
  buildDeliveryRecord,
  collectDeliveryArtifacts,
  collectPresentedFiles,
  presentedFiles,
} from './delivery-record.ts';
import { blockItem, endItem } from './end-item.ts';
import { hasMerged } from './merged-commit.ts';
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

const READ_MESSAGES = 100;
const RETRY_FAILED = 'merge_request.retry_failed';

interface Needs {
  getWorkItemStore: () => WorkItemStore;
  sessions: Pick<SessionApiClient, 'getSessionMessages'>;
  mergeRequests: Pick<MergeRequestProviders, 'mergeRequestProviderFor'>;
  regression: Pick<MergedRegression, 'endWithRequest'>;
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

/** What a run has left in its worktree. */
interface Result {
  item: WorkItem;
  commit: string;
  /** The item's base, or a state of the target branch. */
  isUnchanged: boolean;
  /** The files that hold back the delivery. */
  uncommitted: string[];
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

  private async settleWorktree(item: WorkItem, worktree: string, run: Outcome): Promise<void> {
    const misplaced =
      missingWorktree(item, worktree) ?? (await foreignFolder(worktree)) ?? (await foreignBranch(item, worktree));
    if (misplaced) throw new UndeliverableError(misplaced);

    const result = await readResult(this.current(item), worktree);
    const { commit } = result;
    const refusal = refusedResult(result);
    if (refusal) {
      this.current(item);
      // An open request keeps its commit, whatever has stopped this run.
      const delivered = commitInRequest(this.store(), item);
      const outcome = this.withoutComment(item, commit, run);
      this.storeRecord(item.id, 'BLOCKED', outcome, delivered, (delivered && item.mrUrl) || undefined);
      throw new UndeliverableError(refusal);
    }
    if (!result.isUnchanged) await this.deliverCommit(item, worktree, commit, run);
    else if (item.status === 'SETTLING') this.completeReport(item, run);
    else throw new UndeliverableError(`任务分支 ${item.branchName} 已不包含待交付的提交`);
  }

  private completeReport(item: WorkItem, run: Outcome, mode: { executionMode?: 'workspace' } = {}): void {
    const store = this.store();
    const { deliveryMode, detail: settled } = this.current(item);
    const { resultType, assistantSummary } = item.detail;
    // The user only asked about the report since then: the report stays. Outside a worktree, files may have changed too.
    const isComment = !mode.executionMode && resultType === 'report' && isCommentOn(assistantSummary, run.summary.raw);
    const outcome = isComment ? { ...run, summary: storedSummary(item.detail) } : run;
    store.update(item.id, { detail: { ...settled, assistantSummary: outcome.summary.raw ?? null } });
    this.storeRecord(item.id, 'COMPLETED', outcome);
    const current = this.current(item);
    const event = { type: 'work_item.report_completed', payload: { deliveryMode } };
    endItem(this.needs, current, 'COMPLETED', {
      actorId: outcome.sessionId,
      reason: { deliveryMode, resultType: 'report', ...mode },
      patch: { detail: { ...current.detail, resultType: 'report' } },
      ...(!mode.executionMode && { event }),
    });
  }

  private async deliverCommit(item: WorkItem, worktreePath: string, commit: string, run: Outcome): Promise<void> {
    const store = this.store();
    const requestCommit = commitInRequest(store, item);
    const isUnchanged = requestCommit === commit;
    const outcome = this.withoutComment(item, commit, run);
    if (!(await isCommitOnHead(worktreePath, commit))) throw new Error('最新提交不属于任务 Branch');
    const { status } = this.current(item);
    store.transaction(() => {
      // While a request is tried again, the reason of the last failure stays readable.
      store.update(item.id, { latestCommitSha: commit, ...(status === 'SETTLING' && { error: null }) });
      store.setStatus(item.id, 'MR_PENDING', 'system', outcome.sessionId, { reason: 'commit verified', commit });
      this.storeRecord(item.id, 'INCOMPLETE', outcome, commit);
    });

    const unasked = await unpublishedHistory(item, worktreePath);
    if (unasked) throw new Error(unasked);
    const pending = this.current(item);
    const provider = this.needs.mergeRequests.mergeRequestProviderFor(pending);
    const { existing, former } = await this.findRequest(provider, pending, commit, requestCommit);
    this.current(item);
    if (existing && hasEnded(existing.status)) {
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
    if (await hasMerged(found, item, commit)) return { existing: found };
    return { existing: null, former: found };
  }

  /** The request was merged or closed before the item could follow it. */
  private endWithRequest(item: WorkItem, request: MergeRequestInfo, outcome: Outcome, commit: string): void {
    const { id, url, status } = request;
    this.storeRecord(item.id, status === 'merged' ? 'COMPLETED' : 'BLOCKED', outcome, commit, url);
    void this.needs.regression.endWithRequest(this.current(item), request, {
      actorId: outcome.sessionId,
      reason: { mrId: id, mrUrl: url, mrStatus: status },
      event: { type: 'merge_request.terminal', payload: { id, url, status, commit } },
    });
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
    if (!isPending) {
      const event = { type: 'work_item.settlement_failed', payload };
      blockItem(store, before, message, {
        actorId: sessionId,
        reason: { reason: 'settlement_failed', message },
        event,
      });
      return;
    }
    store.update(item.id, { error: message });
    // A request is tried every few seconds; the same reason again tells nothing.
    if (lastFailure?.message === message && lastFailure.refused === payload.refused) return;
    store.appendEvent({
      ...currentStateOf(item),
      eventType: RETRY_FAILED,
      actorType: 'system',
      actorId: sessionId,
      payload,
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

function missingWorktree({ workspacePathSnapshot }: WorkItem, worktree: string): string | undefined {
  if (existsSync(worktree)) return undefined;
  // The project may be on a drive that is not connected now. Then the delivery waits.
  if (!existsSync(workspacePathSnapshot ?? '')) throw new Error(`任务执行目录不存在：${worktree}`);
  return `任务 Worktree 已被删除：${worktree}。请继续执行，任务会在原分支上恢复`;
}

async function foreignFolder(worktree: string): Promise<string | undefined> {
  const topLevel = await runGit(worktree, ['rev-parse', '--show-toplevel']);
  if (canonicalPath(topLevel) === canonicalPath(worktree)) return undefined;
  return `Worktree 路径不匹配: expected=${worktree}, actual=${topLevel}`;
}

/** A copy of the commits, because those of the user would come with a merge. */
async function foreignBranch(item: WorkItem, worktree: string): Promise<string | undefined> {
  const branch = await runGit(worktree, ['branch', '--show-current']);
  if (branch === item.branchName || (await returnToBranch(worktree, branch, item))) return undefined;
  return `提交分支不匹配: expected=${item.branchName}, actual=${branch || '(empty)'}。请继续执行，由员工用 git cherry-pick 将本次提交（不含该分支原有的提交）复制到任务分支后自动交付`;
}

/** What the run has left breaks a rule of the task's delivery mode. */
function refusedResult({ item, commit, isUnchanged, uncommitted }: Result): string | undefined {
  const { deliveryMode, branchName, detail } = item;
  const { baseCommitSha: baseCommit } = detail;
  const currentCommit = isUnchanged && baseCommit ? baseCommit : commit;
  const clean = uncommitted.length === 0;
  const result = classifyDelivery({ deliveryMode, clean, baseCommit, currentCommit });
  if (result.kind !== 'BLOCKED') return undefined;
  const isResearch = deliveryMode === 'RESEARCH';
  if (!clean) {
    const advice = '。调研任务不提交文件：请用 velmor-artifacts_present_files 将新文件交给用户，或删除这些文件';
    return `${result.message}：${listOfFiles(uncommitted)}${isResearch ? advice : ''}`;
  }
  if (!isResearch || !baseCommit) return result.message;
  return `${result.message}。提交 ${commit.slice(0, 8)} 保留在本地分支 ${branchName} 上。如需交付，请新建“代码交付”任务，并在描述中写明该分支`;
}

/** The delivery waits until the user has pushed the commits, or the employee has removed them. */
async function unpublishedHistory(item: WorkItem, worktree: string): Promise<string | undefined> {
  const commit = await findUnaskedCommit(worktree, item);
  if (!commit) return undefined;
  return `任务分支包含尚未推送到 origin 的提交（如 ${commit.slice(0, 8)}），交付会将其公开。如果可以公开，请先推送这些提交，之后会自动交付；如果不可以公开，请让员工将任务分支变基到 origin 上的分支`;
}

async function readResult(item: WorkItem, worktree: string): Promise<Result> {
  const { status, deliveryMode, mrUrl, targetBranch, detail } = item;
  const commit = await runGit(worktree, ['rev-parse', 'HEAD']);
  // The employee may only have updated its branch. Later, the request tells whether its work was merged.
  const isUpdate = () => isCommitOnHead(worktree, commit, `refs/remotes/origin/${targetBranch}`);
  const isUnchanged = commit === detail.baseCommitSha || (status === 'SETTLING' && !mrUrl && (await isUpdate()));
  // Without commits, presented files are the report, and stay new files. Beside commits they may belong to the request.
  const report = isUnchanged && deliveryMode !== 'CODE' ? presentedFiles(detail) : [];
  // Once a commit was accepted, files that a push hook or a later prompt leaves behind do not hold it back.
  const uncommitted = status === 'SETTLING' ? await findUncommittedWork(worktree, report) : [];
  return { item, commit, isUnchanged, uncommitted };
}
