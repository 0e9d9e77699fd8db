/*
 * Checks what continuing a blocked item does once its merge request has ended. The helper builds a
 * real store, preparation and continuation around a stubbed merge request provider and a stubbed
 * regression. The tests then change the request, the item or the database before they call goOn,
 * and look at the stored item afterwards.
 */
import type { WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import { expect, test, vi } from 'vitest';
import type { MergeRequestInfo } from '../merge-requests/merge-request-provider.ts';
import { itemWithSession, SESSION } from '../testing/item-with-session.ts';
import { WorkItemContinuation } from './continue-work-item.ts';
import { RunPreparation } from './run-preparation.ts';

/** A blocked item with a merged request, and a regression to run after a merge. */
function mergedWhileBlocked(...way: WorkItemStatus[]) {
  // The statuses in "way" are those before the block, so a test can choose how far the item had
  // come.
  const item = itemWithSession(...way, 'BLOCKED');
  const { store, contexts, id } = item;
  const detail = { ...item.item()?.detail, regressionCommand: 'true' };
  const mrUrl = 'https://h/1';
  store.update(id, { mrUrl, detail });
  const request: MergeRequestInfo = { id: '1', url: mrUrl, status: 'merged', pipelineStatus: null, reviewStatus: null };
  // Returns the same object at every call. A test can therefore still change the request's status
  // after the set-up.
  const sync = async () => request;
  const provider = { sync, findByWorkItem: sync, push: async () => {}, create: sync };
  const runMergedRegression = vi.fn(async () => {});
  const getWorkItemStore = () => store;
  const preparation = new RunPreparation({
    getWorkItemStore,
    contexts,
    // Only a new run needs the others.
    ...({
      allowedConnections: { requireAllowed: () => {} },
      feedbackLogs: { fetchFeedbackLog: () => Promise.reject(new Error('The employee goes on')) },
    } as unknown as Omit<ConstructorParameters<typeof RunPreparation>[0], 'getWorkItemStore' | 'contexts'>),
  });
  const continuation = new WorkItemContinuation({
    getWorkItemStore,
    contexts,
    preparation,
    preparing: { startingWorkItems: new Set(), reopeningWorkItems: new Set() },
    mergeRequests: { mergeRequestProviderFor: () => provider },
    regression: { runMergedRegression },
  });
  return { ...item, request, runMergedRegression, goOn: () => continuation.continueWorkItemExecution(id) };
}

test('an item whose request was merged goes on with its regression', async () => {
  const { goOn, item, id, store, runMergedRegression } = mergedWhileBlocked('RUNNING', 'SETTLING', 'REVIEW_REQUIRED');
  // Only a remote job with the status "failed" raises the attempt number when the regression is
  // run again.
  const failedJob = { id: 'j', key: 'k', name: 'Nightly', status: 'failed' as const };
  store.update(id, { detail: { ...item()?.detail, remoteRegressionJob: failedJob } });
  expect(await goOn()).toMatchObject({ item: { status: 'VERIFYING' }, session: { id: SESSION, directory: null } });
  // No attempt was counted before, so the failed job makes it 0 + 1 = 1. Without that job it would
  // stay 0.
  expect(item()).toMatchObject({ mrStatus: 'merged', error: null, detail: { regressionAttempt: 1 } });
  expect(runMergedRegression).toHaveBeenCalledWith(id, SESSION);
});

test('an item is to be reopened when its request was closed', async () => {
  const closed = mergedWhileBlocked('RUNNING');
  // Must be set before goOn, which reads the request's state anew.
  closed.request.status = 'closed';
  await expect(closed.goOn()).rejects.toThrow('MR 已关闭，请重新开启任务');
  // The closed state is stored before the refusal is thrown, and the catch then records the
  // message. The status stays as it was.
  expect(closed.item()).toMatchObject({ status: 'BLOCKED', mrStatus: 'closed', error: 'MR 已关闭，请重新开启任务' });
});

test('an item without a project folder does not wait for a regression that cannot run', async () => {
  const { goOn, item, database } = mergedWhileBlocked('RUNNING');
  // Written straight into the database, after the set-up has already stored the merged request and
  // the command.
  database.exec('UPDATE work_items SET workspace_path_snapshot = NULL');
  await expect(goOn()).rejects.toThrow('MR 已合并，请重新开启任务');
  // The refusal comes before the transaction that would set VERIFYING, so the item is not left in
  // a state that nothing would end.
  expect(item()?.status).toBe('BLOCKED');
});
