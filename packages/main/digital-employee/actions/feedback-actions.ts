/*
 * Serves the feedback of a workspace: it starts a sync, reports whether the project has a source,
 * and opens the log that belongs to a work item. Each action first passes its ids through the
 * guards, and the project's path comes from the workspace record rather than from the page.
 */
import type { SystemServices } from '@velmor/desktop-shell';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { isExecutableFile } from '../feedback/executable-file.ts';
import type { FeedbackLogs } from '../feedback/feedback-logs.ts';
import type { FeedbackSync } from '../feedback/feedback-sync.ts';
import { readProjectEmployeeConfig } from '../project/project-config.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import type { ActionGuards } from './action-guards.ts';
import { answer, requireTexts } from './answer.ts';

interface Needs {
  guards: Pick<ActionGuards, 'requireWorkspace' | 'requireOwnedWorkItem'>;
  getWorkItemStore: () => Pick<WorkItemStore, 'feedbackSync'>;
  feedbackSync: Pick<FeedbackSync, 'syncFeedbackItems'>;
  feedbackLogs: Pick<FeedbackLogs, 'fetchFeedbackLog'>;
  system: Pick<SystemServices, 'openPath' | 'revealInFolder'>;
}

/** Reading a project's feedback source, and opening the log of an entry. */
export function registerFeedbackActions(actions: ActionDispatcher, needs: Needs): void {
  const { guards, getWorkItemStore, feedbackSync, feedbackLogs, system } = needs;

  actions.on('digitalEmployee:syncFeedback', ({ workspaceId, allowed }) =>
    answer(500, () => {
      // A blank id is refused here with the `Refusal`'s own code. The same check inside
      // `requireWorkspace` throws a plain `Error`, which would be answered with 500.
      requireTexts('workspaceId 不能为空', workspaceId);
      const { id, path } = guards.requireWorkspace(workspaceId);
      return feedbackSync.syncFeedbackItems(id, path, allowed);
    }),
  );

  actions.on('digitalEmployee:getFeedbackSyncState', ({ workspaceId }) =>
    answer(500, () => {
      requireTexts('workspaceId 不能为空', workspaceId);
      const { id, path } = guards.requireWorkspace(workspaceId);
      const feedback = readProjectEmployeeConfig(path).config.integrations?.feedback;
      const config = getWorkItemStore().feedbackSync.getFeedbackSyncConfig(id);
      // A project without a feedback source is a normal answer, not an error: `available` is false
      // and `sourceId` null, beside the config that the store holds for the workspace.
      return { available: feedback !== undefined, sourceId: feedback?.sourceId ?? null, config };
    }),
  );

  actions.on('digitalEmployee:openFeedbackLog', ({ id, workspaceId }) =>
    answer(500, async () => {
      // Ownership is checked before the log is fetched, so an item of another workspace causes no
      // fetch.
      const log = await feedbackLogs.fetchFeedbackLog(guards.requireOwnedWorkItem(id, workspaceId).item);
      if (!log) throw new Refusal('该任务没有反馈日志');
      const { item, entry, cacheHit } = log;
      await openLog(entry.filePath);
      return { item, path: entry.filePath, cacheHit };
    }),
  );

  /**
   * Opens a log with the system's program. An executable file is only shown in its folder, because it came from
   * outside.
   */
  async function openLog(path: string): Promise<void> {
    if (isExecutableFile(path)) return system.revealInFolder(path);
    const failure = await system.openPath(path);
    // `openPath` reports a failure as a text. Thrown as an error, it reaches the user as the
    // message, and the action does not answer with a path that was not opened.
    if (failure) throw new Error(failure);
  }
}
