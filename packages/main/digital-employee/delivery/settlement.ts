import type { SessionMessage } from '@velmor/shared/agent-server/session';
import type { DeliveryArtifact, DeliveryStatus } from '@velmor/shared/digital-employee/delivery';
import type { WorkItem, WorkItemDetail } from '@velmor/shared/digital-employee/work-item';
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
import { isCommitOnHead } from '../project/branches.ts';
import { runGit } from '../project/run-git.ts';
import { StoreClosed } from '../store/store-access.ts';
import { currentStateOf, subjectOf, type WorkItemStore } from '../store/work-item-store.ts';
import { buildDeliveryRecord, collectDeliveryArtifacts, collectPresentedFiles } from './delivery-record.ts';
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
import { classifyWork, foreignBranch, foreignFolder, missingWorktree, unpublishedHistory } from './worktree-checks.ts';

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

    const commit = await runGit(worktree, ['rev-parse', 'HEAD']);
    const delivery = await classifyWork(this.current(item), worktree, commit);
    const { detail } = this.current(item);
    if (delivery.kind === 'REPORT') {
      if (item.status === 'SETTLING') return this.completeReport(item, run);
      throw new UndeliverableError(`任务分支 ${item.branchName} 已不包含待交付的提交`);
    }
    const delivered = commitInRequest(this.store(), item);
    // If the session has only answered a question since then, the summary is that of the run that made the commit.
    const outcome = delivered === commit ? { ...run, summary: deliveredSummary(detail) } : run;
    if (delivery.kind === 'CODE') return this.deliverCommit(item, worktree, commit, outcome);
    // An open request keeps its commit, whatever has stopped this run.
    this.storeRecord(item.id, 'BLOCKED', outcome, delivered, (delivered && item.mrUrl) || undefined);
    throw new UndeliverableError(delivery.message);
  }

  private completeReport(item: WorkItem, run: Outcome, mode: { executionMode?: 'workspace' } = {}): void {
    const store = this.store();
    const { deliveryMode, detail: settled } = this.current(item);
    const { resultType, assistantSummary } = item.detail;
    // The user only asked about the report since then: the report stays. Outside a worktree, files may have changed too.
    const isComment = !mode.executionMode && resultType === 'report' && isCommentOn(assistantSummary, run.summary.raw);
    const outcome = isComment ? { ...run, summary: storedSummary(item.detail) } : run;
    const detail = { ...settled, resultType: 'report', assistantSummary: outcome.summary.raw ?? null } as const;
    store.update(item.id, { detail });
    this.storeRecord(item.id, 'COMPLETED', outcome);
    const event = { type: 'work_item.report_completed', payload: { deliveryMode } };
    endItem(this.needs, this.current(item), 'COMPLETED', {
      actorId: outcome.sessionId,
      reason: { deliveryMode, resultType: 'report', ...mode },
      ...(!mode.executionMode && { event }),
    });
  }

  private async deliverCommit(item: WorkItem, worktree: string, commit: string, outcome: Outcome): Promise<void> {
    if (!(await isCommitOnHead(worktree, commit))) throw new Error('最新提交不属于任务 Branch');
    this.acceptCommit(item, commit, outcome);
    const unasked = await unpublishedHistory(item, worktree);
    if (unasked) throw new Error(unasked);

    const pending = this.current(item);
    const provider = this.needs.mergeRequests.mergeRequestProviderFor(pending);
    const isNew = commitInRequest(this.store(), item) !== commit;
    const found = await findRequest(provider, pending, isNew);
    // It may have been merged while a follow-up prompt was still producing this commit, or a moment before the push.
    const isLeftOut = isNew && found?.status === 'merged' && !(await hasMerged(found, pending, commit));
    this.current(item);
    if (found && hasEnded(found.status) && !isLeftOut) return this.endWithRequest(item, found, outcome, commit);

    const existing = isLeftOut ? null : found;
    const [title, description] = [mergeRequestTitle(pending), describeMergeRequest(pending, commit)];
    // The host may have been killed before it could store the merged request.
    const followed = { ...pending, mrId: found?.id ?? pending.mrId };
    const request = existing ?? (await provider.create(followed, title, description));
    // The session may have gone on in the meantime: then the next follow-up delivers the new commit too.
    const isComplete = (await runGit(worktree, ['rev-parse', 'HEAD'])) === commit;
    this.current(item);
    const { sessionId } = outcome;
    const { id, url } = request;
    const store = this.store();
    store.transaction(() => {
      store.update(item.id, { ...mergeRequestFields(request), error: null });
      this.storeRecord(item.id, 'REVIEW_REQUIRED', outcome, commit, url);
      store.appendEvent({
        ...subjectOf(item),
        eventType: `merge_request.${existing ? (isNew ? 'updated' : 'found') : 'created'}`,
        actorType: 'system',
        actorId: sessionId,
        fromStatus: 'MR_PENDING',
        toStatus: 'REVIEW_REQUIRED',
        payload: { id, url, commit },
      });
      if (isComplete) store.setStatus(item.id, 'REVIEW_REQUIRED', 'system', sessionId, { mrId: id, mrUrl: url });
    });
  }

  private acceptCommit(item: WorkItem, commit: string, outcome: Outcome): void {
    const store = this.store();
    const { status } = this.current(item);
    store.transaction(() => {
      // While a request is tried again, the reason of the last failure stays readable.
      store.update(item.id, { latestCommitSha: commit, ...(status === 'SETTLING' && { error: null }) });
      store.setStatus(item.id, 'MR_PENDING', 'system', outcome.sessionId, { reason: 'commit verified', commit });
      this.storeRecord(item.id, 'INCOMPLETE', outcome, commit);
    });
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

/** The request of the item's branch, after a new commit was pushed to it. */
async function findRequest(
  provider: MergeRequestProvider,
  item: WorkItem,
  isNew: boolean,
): Promise<MergeRequestInfo | null> {
  const found = await provider.findByWorkItem(item);
  if (!found || !isNew || hasEnded(found.status)) return found;
  await provider.push(item);
  return provider.findByWorkItem(item);
}

function deliveredSummary(detail: WorkItemDetail): ParsedSummary {
  const solution = detail.delivery?.summary ?? undefined;
  return { ...storedSummary(detail), ...(solution && { solution }) };
}
