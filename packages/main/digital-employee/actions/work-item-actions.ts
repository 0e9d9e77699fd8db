/*
 * Connects the `digitalEmployee:` actions for work items to the store and to git. Parameters
 * arrive unchecked, so the handlers pass them through `requireTexts` or the guards before using
 * them. `refuseForeign` lets a reader leave out the workspace, whereas editing, archiving, setting
 * a status or cleaning up an item goes through `guards.requireOwnedWorkItem`. Clean-up has the
 * strictest order: check the item, delete the folder, then record the result in one transaction.
 */
import type { DeliveryMode } from '@velmor/shared/digital-employee/delivery';
import { canCancelWorkItem, FINISHED_STATUSES, type WorkItem } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { listGitBranches } from '../project/branches.ts';
import { isGitRepositoryRoot } from '../project/repository-root.ts';
import { TimeSlices } from '../runs/time-slices.ts';
import { withoutSkills, workItemRowOf } from '../store/work-item-rows.ts';
import { currentStateOf, type WorkItemStore } from '../store/work-item-store.ts';
import { type ActionGuards, FOREIGN_ITEM, NO_GIT_PROJECT, ONLY_LOCAL } from './action-guards.ts';
import { answer, requireTexts } from './answer.ts';
import { findLostFiles, removeEarlierWorktrees, removeWorkItemWorktree } from './worktree-removal.ts';

interface Needs {
  guards: ActionGuards;
  /**
   * Called inside the handlers, not during registration, so registering the actions does not
   * itself need a store.
   */
  getWorkItemStore: () => WorkItemStore;
}

/** Lists work items, and changes them without starting a run. */
export function registerWorkItemActions(actions: ActionDispatcher, { guards, getWorkItemStore }: Needs): void {
  // The answer has three shapes. A status gives the filtered items and ignores `knownRevision`;
  // without `openId` the listing of changes goes out as it is; with `openId` the items shrink to
  // rows. Only undefined counts as leaving `openId` out, so null still gives rows.
  actions.on('digitalEmployee:listWorkItems', ({ workspaceId, status, knownRevision, openId }) =>
    answer(500, async () => {
      const [id] = requireTexts('workspaceId 不能为空', workspaceId);
      const store = getWorkItemStore();
      const slices = new TimeSlices();
      // The steps themselves do the preparing, and the body only pauses between them. The loop
      // must run to its end before the store is asked for a list.
      for (const _step of store.prepareList(id)) await slices.pause();
      const wanted = trimmedText(status);
      if (wanted) return { items: store.list(id, wanted) };
      // A revision that is not a number, such as the text "7", is passed on as null.
      const listing = store.listChanges(id, typeof knownRevision === 'number' ? knownRevision : null);
      if (openId === undefined) return listing;
      // `items` follows the spread so that the rows replace the full items. The one open item
      // travels beside them.
      return { ...listing, items: listing.items.map(workItemRowOf), openItem: store.findListed(id, openId) };
    }),
  );

  actions.on('digitalEmployee:nextBugKey', ({ workspaceId }) =>
    answer(500, () => {
      const [id] = requireTexts('workspaceId 不能为空', workspaceId);
      return { sourceKey: getWorkItemStore().nextBugSourceKey(id) };
    }),
  );

  actions.on('digitalEmployee:listSessionBindings', ({ workspaceId, workspacePathSnapshot }) =>
    answer(500, () => {
      const [id] = requireTexts('workspaceId 不能为空', workspaceId);
      return { sessionIds: getWorkItemStore().listRootSessionIds(id, trimmedText(workspacePathSnapshot)) };
    }),
  );

  actions.on('digitalEmployee:getWorkItem', ({ id, workspaceId }) =>
    answer(500, () => {
      const item = getWorkItemStore().findById(...requireTexts('id 不能为空', id));
      // An item that is not found is no refusal here, unlike in `readableItem`, which answers 404.
      if (item) refuseForeign(item, workspaceId, FOREIGN_ITEM);
      return { item };
    }),
  );

  /** Finds the item whose history is requested. The caller may leave out the workspace. */
  function readableItem(workItemId: unknown, workspaceId: unknown, refusal: string): string {
    const [id] = requireTexts('workItemId 不能为空', workItemId);
    const item = getWorkItemStore().findById(id);
    if (!item) throw new Refusal('WorkItem 不存在', 404);
    refuseForeign(item, workspaceId, refusal);
    return id;
  }

  actions.on('digitalEmployee:listEvents', ({ workItemId, workspaceId }) =>
    answer(500, () => {
      const id = readableItem(workItemId, workspaceId, '无权访问其他工作区的审计记录');
      return { items: getWorkItemStore().listEvents(id) };
    }),
  );

  actions.on('digitalEmployee:listExecutions', ({ workItemId, workspaceId }) =>
    answer(500, () => {
      const id = readableItem(workItemId, workspaceId, '无权访问其他工作区的执行记录');
      return { items: getWorkItemStore().listExecutions(id).map(withoutSkills) };
    }),
  );

  actions.on('digitalEmployee:listTargetBranches', ({ id, workspaceId }) =>
    answer(400, () => {
      const { workspacePathSnapshot } = guards.requireOwnedWorkItem(id, workspaceId).item;
      // A folder somewhere inside a repository is refused too, because the path must be the
      // repository's root.
      if (!workspacePathSnapshot || !isGitRepositoryRoot(workspacePathSnapshot)) throw new Refusal(NO_GIT_PROJECT);
      return listGitBranches(workspacePathSnapshot);
    }),
  );

  actions.on('digitalEmployee:createWorkItem', ({ input }) =>
    answer(500, () => {
      const { workspaceId, type, title, deliveryMode, sourceKey } = fieldsOf(input);
      const [id] = requireTexts('workspaceId/type/title 不能为空', workspaceId, type, title);
      // Only null and undefined become AUTO. An empty text stays as it is and is refused by the
      // next check.
      const mode = deliveryMode ?? 'AUTO';
      requireDeliveryMode(mode);
      const workspace = guards.requireWorkspace(id);
      if (workspace.workspaceType === 'remote') throw new Error(ONLY_LOCAL);
      const store = getWorkItemStore();
      // The caller's input is spread first so that the fields after it win. The workspace's id and
      // path therefore come from the guard, whatever the input says, and a missing source key is
      // filled with the next bug key.
      const item = store.create({
        ...input,
        workspaceId: workspace.id,
        workspacePathSnapshot: workspace.path,
        deliveryMode: mode,
        sourceKey: trimmedText(sourceKey) || store.nextBugSourceKey(workspace.id),
      });
      return { item };
    }),
  );

  actions.on('digitalEmployee:importBugItems', ({ workspaceId, items }) =>
    answer(500, () => {
      requireTexts('workspaceId 不能为空', workspaceId);
      if (!Array.isArray(items)) throw new Refusal('items 必须是数组');
      const { id, path } = guards.requireWorkspace(workspaceId);
      const store = getWorkItemStore();
      const results = items.map((entry) => store.upsertBug(id, path, entry));
      // Each entry counts as either created or updated: five entries of which two are new give 2
      // and 3. The items keep the order of the input.
      const createdCount = results.filter(({ created }) => created).length;
      return {
        items: results.map(({ item }) => item),
        createdCount,
        updatedCount: results.length - createdCount,
      };
    }),
  );

  actions.on('digitalEmployee:updateWorkItem', ({ id, workspaceId, patch }) =>
    answer(400, () => {
      requireTexts('id 不能为空', id);
      const [title] = requireTexts('问题标题不能为空', fieldsOf(patch).title);
      // There is no default as in creation, so a patch without a delivery mode is refused even if
      // it only changes the title.
      requireDeliveryMode(patch.deliveryMode);
      const owned = guards.requireOwnedWorkItem(id, workspaceId);
      return { item: getWorkItemStore().editPending(owned.id, { ...patch, title }) };
    }),
  );

  actions.on('digitalEmployee:deleteWorkItem', ({ id, workspaceId }) =>
    answer(400, () => {
      requireTexts('id 不能为空', id);
      return { item: getWorkItemStore().archive(guards.requireOwnedWorkItem(id, workspaceId).id) };
    }),
  );

  actions.on('digitalEmployee:setStatus', (params) =>
    answer(400, () => {
      const [, status] = requireTexts('id/status 不能为空', params.id, params.status);
      const { id, item } = guards.requireOwnedWorkItem(params.id, params.workspaceId);
      // Looks at the present state before the requested one, so an item that cannot be cancelled
      // gets this message whatever status was asked for.
      if (!canCancelWorkItem(item)) {
        throw new Error('仅未执行任务可手动标记待处理或取消，运行中的任务请进入会话处理');
      }
      // Past this check the type of `status` is narrowed to the two values that a user may set by
      // hand.
      if (status !== 'READY' && status !== 'CANCELLED') {
        throw new Error('执行与交付状态由实际运行结果更新，请使用对应任务操作');
      }
      return { item: getWorkItemStore().setStatus(id, status, 'user', null, { reason: 'manual_task_management' }) };
    }),
  );

  // Looks the item up anew on each call, which is why clean-up can use it both as its first check
  // and as its recheck.
  function endedItem(itemId: unknown, workspaceId: unknown): WorkItem {
    const { item } = guards.requireOwnedWorkItem(itemId, workspaceId);
    if (!FINISHED_STATUSES.includes(item.status)) throw new Error('只有已结束任务可以清理 Worktree');
    return item;
  }

  actions.on('digitalEmployee:listOnlyCopies', ({ id, workspaceId }) =>
    answer(400, async () => {
      const { item } = guards.requireOwnedWorkItem(id, workspaceId);
      // Deletes nothing and does not require a finished item. Paths from earlier worktrees are
      // joined to their worktree's folder, which tells them from those of the current one.
      return { files: await findLostFiles(item, getWorkItemStore().listExecutions(item.id)) };
    }),
  );

  actions.on('digitalEmployee:cleanupWorktree', ({ id, workspaceId }) =>
    answer(400, async () => {
      requireTexts('id 不能为空', id);
      guards.requireGitWorkspace(workspaceId);
      const ended = endedItem(id, workspaceId);
      const store = getWorkItemStore();
      const executions = store.listExecutions(ended.id);
      // The callback runs after git has inspected the folder and just before the removal. If the
      // item is no longer finished by then, it throws and the folder stays.
      const removal = await removeWorkItemWorktree(ended, () => void endedItem(id, workspaceId));
      // Reached only if the current worktree was removed or was already gone. A failure to remove
      // one of the earlier worktrees is swallowed there, so it cannot undo this result.
      await removeEarlierWorktrees(ended, executions);
      const item = store.transaction(() => {
        // The item may have been reopened meanwhile, and then has another worktree.
        const { worktreePath } = guards.requireOwnedWorkItem(id, workspaceId).item;
        // If `/w/1` was removed and the item still points to it, the path becomes null. If the
        // item has moved on to `/w/2`, that path is kept.
        const cleaned = store.update(ended.id, { worktreePath: worktreePath === removal.path ? null : worktreePath });
        // Built from the updated item, so the event carries the state after the change. The
        // payload tells a real removal from a folder that was already missing, by `removed`.
        store.appendEvent({
          ...currentStateOf(cleaned),
          eventType: 'worktree.cleaned',
          actorType: 'user',
          payload: removal,
        });
        return cleaned;
      });
      return { item, ...removal };
    }),
  );
}

/**
 * A caller that names no workspace passes. Only a named workspace that differs from the item's is
 * refused.
 */
function refuseForeign(item: WorkItem, workspaceId: unknown, message: string): void {
  const reader = trimmedText(workspaceId);
  if (reader && reader !== item.workspaceId) throw new Refusal(message, 403);
}

function requireDeliveryMode(mode: unknown): asserts mode is DeliveryMode {
  const modes: DeliveryMode[] = ['AUTO', 'RESEARCH', 'CODE'];
  // Compares with `some` because `includes` on this array would not accept an unknown value. The
  // match is exact, so "code" is refused.
  if (!modes.some((each) => each === mode)) throw new Refusal('deliveryMode 必须是 AUTO、RESEARCH 或 CODE');
}
