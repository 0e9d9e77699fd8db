/*
 * Connects the page's requests about running work items with the parts that start, continue,
 * reopen and follow them up. The handlers check texts first and then, where the page names an item
 * to run, the kind of workspace and the item's owner. Only the trimmed id from the guard travels
 * on. `params.allowed` is passed through untouched to the operation that needs it.
 */
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import type { MergeRequestFollowUp } from '../delivery/merge-request-follow-up.ts';
import type { WorkItemContinuation } from '../runs/continue-work-item.ts';
import type { WorkItemReopening } from '../runs/reopen-work-item.ts';
import type { SessionFollowUps } from '../runs/session-follow-up.ts';
import type { WorkItemStart } from '../runs/start-work-item.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import type { ActionGuards } from './action-guards.ts';
import { answer, requireTexts } from './answer.ts';

interface Needs {
  guards: ActionGuards;
  getWorkItemStore: () => WorkItemStore;
  start: Pick<WorkItemStart, 'startWorkItemExecution'>;
  reopening: Pick<WorkItemReopening, 'reopenEndedWorkItem'>;
  continuation: Pick<WorkItemContinuation, 'continueWorkItemExecution'>;
  followUps: Pick<SessionFollowUps, 'findWorkItem' | 'prepareSessionFollowUp' | 'blockFailedFollowUp'>;
  mergeRequests: Pick<MergeRequestFollowUp, 'retryMergeRequest'>;
}

/** Running work items, and the prompts that the user writes into their sessions. */
export function registerRunActions(actions: ActionDispatcher, needs: Needs): void {
  const { guards, getWorkItemStore, start, reopening, continuation, followUps, mergeRequests } = needs;

  actions.on('digitalEmployee:getWorkItemBySession', ({ workspaceId, sessionId }) =>
    answer(500, () => {
      const [workspace, session] = requireTexts('workspaceId/sessionId 不能为空', workspaceId, sessionId);
      const item = followUps.findWorkItem(session);
      // A session without a work item is a valid question and is answered without one. Only an
      // item of another workspace is refused, and `answer` keeps the 403 because it replaces no
      // code but 500.
      if (item && item.workspaceId !== workspace) throw new Refusal('数字员工任务与当前工作区不匹配', 403);
      return { item };
    }),
  );

  actions.on('digitalEmployee:prepareSessionFollowUp', ({ workspaceId, sessionId }) =>
    answer(400, () =>
      followUps.prepareSessionFollowUp(...requireTexts('workspaceId/sessionId 不能为空', workspaceId, sessionId)),
    ),
  );

  actions.on('digitalEmployee:failSessionFollowUp', ({ id, sessionId, message }) =>
    answer(400, () => {
      // The texts keep the order of the arguments, which is also the parameter order of
      // `blockFailedFollowUp`.
      const texts = requireTexts('id/sessionId/message 不能为空', id, sessionId, message);
      return { item: followUps.blockFailedFollowUp(...texts) };
    }),
  );

  actions.on('digitalEmployee:reopenWorkItem', (params) =>
    answer(400, () => {
      // The id is only tested for being present here; the guard below returns the one to use.
      const [, reason, sourceBranch, targetBranch] = requireTexts(
        'id/reason/sourceBranch/targetBranch 不能为空',
        params.id,
        params.reason,
        params.sourceBranch,
        params.targetBranch,
      );
      // The default applies only to a missing field. A `null` is not replaced and is refused on
      // the next line.
      const { branchMode = 'new' } = params;
      if (branchMode !== 'new' && branchMode !== 'reuse') throw new Refusal('branchMode 必须是 new 或 reuse');
      // The ownership check does not look at the type of the workspace, so both guards are needed:
      // this one stops remote workspaces, the next one foreign items.
      guards.requireLocalWorkspace(params.workspaceId);
      const { id } = guards.requireOwnedWorkItem(params.id, params.workspaceId);
      return reopening.reopenEndedWorkItem(id, { reason, sourceBranch, targetBranch, branchMode }, params.allowed);
    }),
  );

  actions.on('digitalEmployee:startWorkItem', (params) =>
    answer(500, () => {
      requireTexts('id 不能为空', params.id);
      guards.requireLocalWorkspace(params.workspaceId);
      const { id } = guards.requireOwnedWorkItem(params.id, params.workspaceId);
      // A blank directory counts as none given, so the start gets no expectation to compare with.
      const expectedDirectory = trimmedText(params.directory) || undefined;
      return start.startWorkItemExecution(id, { expectedDirectory, allowed: params.allowed });
    }),
  );

  actions.on('digitalEmployee:continueWorkItem', (params) =>
    answer(500, () => {
      requireTexts('id 不能为空', params.id);
      guards.requireLocalWorkspace(params.workspaceId);
      const { id } = guards.requireOwnedWorkItem(params.id, params.workspaceId);
      return continuation.continueWorkItemExecution(id, params.allowed);
    }),
  );

  actions.on('digitalEmployee:retryMergeRequest', (params) =>
    answer(500, async () => {
      requireTexts('id 不能为空', params.id);
      // A merge request needs a repository, so a local folder that is not a git root is refused
      // before the item is looked up.
      guards.requireGitWorkspace(params.workspaceId);
      const { id, item } = guards.requireOwnedWorkItem(params.id, params.workspaceId);
      await mergeRequests.retryMergeRequest(id);
      // The item is read again because the retry may have changed its record. If it has been
      // deleted meanwhile, the earlier copy is answered.
      return { item: getWorkItemStore().findById(id) ?? item };
    }),
  );
}
