import type { DeliveryRecord } from '@velmor/shared/digital-employee/delivery';
import type { WorkItemStatus } from '@velmor/shared/digital-employee/work-item';
import { expect, test, vi } from 'vitest';
import { MergedRegression } from '../delivery/merged-regression.ts';
import type { MergeRequestInfo } from '../merge-requests/merge-request-provider.ts';
import { currentStateOf } from '../store/work-item-store.ts';
import { itemWithSession, SESSION } from '../testing/item-with-session.ts';
import { SessionFollowUps } from './session-follow-up.ts';

/**
 * The request is open by default, so it does not stand in the way of a prompt. Tests of an ended
 * request override only the status.
 */
const REQUEST: MergeRequestInfo = {
  id: '1',
  url: 'https://h/1',
  status: 'open',
  pipelineStatus: null,
  reviewStatus: null,
};

function followUpsOf(...way: WorkItemStatus[]) {
  const item = itemWithSession(...way);
  const sync = vi.fn(async (): Promise<MergeRequestInfo | null> => REQUEST);
  // One mock serves both lookups, so a changed answer holds whichever of them is used.
  const provider = { sync, findByWorkItem: sync, push: async () => {}, create: async () => REQUEST };
  const captureCapabilityLearning = vi.fn(() => null);
  const regression = new MergedRegression({
    getWorkItemStore: () => item.store,
    contexts: item.contexts,
    learnings: { captureCapabilityLearning },
    log: { info() {}, warn() {}, error() {}, debug() {} },
  });
  // Only the regression run itself is replaced. The step that ends an item with its request stays
  // real and sets the statuses that the tests read.
  const runMergedRegression = vi.spyOn(regression, 'runMergedRegression').mockResolvedValue();
  const followUps = new SessionFollowUps({
    getWorkItemStore: () => item.store,
    contexts: item.contexts,
    prompts: { buildEmployeeSkillPrompt: () => 'employee' },
    agents: { prepareEmployeeAgent: async () => ({ id: 'agent', permission: [] }) },
    integrationContext: { readIntegrationContext: async (read) => read },
    mergeRequests: { mergeRequestProviderFor: () => provider },
    regression,
    learnings: {
      // With no learnings, the blocks are "employee", an empty text and an empty integration
      // block. Joined by line breaks they give "employee" followed by two breaks, which the first
      // test expects.
      applicableLearnings: () => [],
      recordLearningReferences: () => {},
      learningPromptBlock: () => '',
    },
    preparation: {
      requireAssignment: () => item.store.employees.requireAssignment('software-bug-fixer', 'ws'),
      createWorktree: vi.fn(),
    },
  });
  return {
    ...item,
    followUps,
    sync,
    runMergedRegression,
    captureCapabilityLearning,
    prepare: () => followUps.prepareSessionFollowUp('ws', SESSION),
  };
}

test('a prompt into a delivered item takes its delivery back', async () => {
  const { prepare, store, id, item, followUps } = followUpsOf('RUNNING', 'SETTLING', 'COMPLETED');
  const { detail } = store.findById(id) ?? {};
  const learned = { reusableCapability: 'x', reusableCapabilityKind: 'skill' };
  // Sets both kinds of detail: the acceptance, which a new prompt must withdraw, and the learned
  // capability, which must survive it.
  store.update(id, { detail: { ...detail, ...learned, deliveryAcceptedAt: 'then' } });
  expect(await prepare()).toMatchObject({
    item: { status: 'RUNNING', executionAgent: { id: 'velmor-employee-software-bug-fixer' } },
    learningContext: 'employee\n\n',
    agent: 'velmor-employee-software-bug-fixer',
  });
  // The key itself has to be gone, not merely emptied.
  expect(item()?.detail).not.toHaveProperty('deliveryAcceptedAt');
  expect(item()?.detail).toMatchObject(learned);

  // A report from a session other than the item's own is ignored, so the item goes on running. The
  // next line sends the same kind of report from the right session and blocks it.
  expect(followUps.blockFailedFollowUp(id, 'other', 'late')?.status).toBe('RUNNING');
  expect(followUps.blockFailedFollowUp(id, SESSION, 'offline')).toMatchObject({ status: 'BLOCKED', error: 'offline' });
  // A session without an item is no error: the page gets a null item and an empty context.
  expect(await followUps.prepareSessionFollowUp('ws', 'unknown')).toEqual({ item: null, learningContext: '' });
});

test('a prompt is taken as soon as the merge request could not be opened, and withdraws the delivery', async () => {
  const { prepare, store, id, item } = followUpsOf('RUNNING', 'SETTLING', 'MR_PENDING');
  // While MR_PENDING has no error, the delivery is still in progress and the prompt is refused.
  // The error stored next is what opens the way.
  await expect(prepare()).rejects.toThrow('该任务正在交付处理中，请稍后再继续');
  const pending = currentStateOf(store.update(id, { error: 'No origin' }));
  const payload = { message: 'No origin' };
  // The item's error is cleared before the prompt text is built, so the reason has to be found in
  // this event.
  store.appendEvent({ ...pending, eventType: 'merge_request.retry_failed', actorType: 'system', payload });
  const learningContext = expect.stringContaining('上次未能交付的原因：No origin');
  // On the way to RUNNING the item passes through BLOCKED, because no run may begin straight from
  // a pending merge request.
  expect(await prepare()).toMatchObject({ item: { status: 'RUNNING', error: null }, learningContext });
  expect(item()?.status).toBe('RUNNING');
});

test('a page gets the item of a session without the files of its skills', async () => {
  const { prepare, store, id, item, followUps } = followUpsOf('RUNNING');
  const { detail } = store.findById(id) ?? {};
  // The file name serves as a marker: if it turns up anywhere in the serialized item, the files
  // have leaked to the page.
  const files = [{ path: 'font.ttf', base64: 'AAAA', executable: false }];
  const skill = { id: 'a', name: 'a', description: '', version: '1', instruction: '' };
  const packaged = { ...skill, package: { name: 'a', hash: '', files } };
  const employeeContext = detail?.employeeContext && { ...detail.employeeContext, skills: [packaged] };
  store.update(id, { detail: { ...detail, employeeContext, experienceSkill: packaged } });
  // Both ways to a page are checked, the plain lookup and the prepared prompt.
  for (const shown of [followUps.findWorkItem(SESSION), (await prepare()).item]) {
    expect(shown).toMatchObject({ id, detail: { employeeContext: { employee: employeeContext?.employee } } });
    expect(JSON.stringify(shown)).not.toContain('font.ttf');
  }
  // The skills are removed only from the copy for the page. The stored item keeps its files.
  expect(item()?.detail.employeeContext?.skills).toEqual([packaged]);
});

test('a prompt is refused when it could not be delivered', async () => {
  const settling = followUpsOf('RUNNING', 'SETTLING');
  await expect(settling.prepare()).rejects.toThrow('该任务正在交付处理中，请稍后再继续');
  await expect(followUpsOf('CANCELLED').prepare()).rejects.toThrow('该任务已经结束；继续修改请创建后续任务');
  // The workspace is compared before the status, so this settling item is refused for its
  // workspace and not for its delivery.
  const elsewhere = settling.followUps.prepareSessionFollowUp('other', SESSION);
  await expect(elsewhere).rejects.toThrow('数字员工任务与当前工作区不匹配');

  // Its worktree was cleaned up: what is left is the user's own checkout.
  const cleaned = followUpsOf('RUNNING', 'SETTLING', 'COMPLETED');
  // A completed item would otherwise accept a prompt, as the first test shows, so the refusal
  // comes from the missing worktree alone.
  cleaned.store.update(cleaned.id, { executionWorkspaceId: null, detail: { executionMode: 'worktree' } });
  await expect(cleaned.prepare()).rejects.toThrow('数字员工任务的执行目录不存在，请从任务管理中恢复后再继续');

  // The session now belongs to an earlier execution. That is checked before the folder, so the
  // message changes although the worktree is still missing.
  cleaned.store.createExecution(cleaned.id);
  await expect(cleaned.prepare()).rejects.toThrow('这是该任务的历史执行会话');
});

test('a request that was merged meanwhile ends the item', async () => {
  const { prepare, store, id, item, sync, runMergedRegression } = followUpsOf('RUNNING', 'SETTLING', 'REVIEW_REQUIRED');
  // Only an item with a request address has its request read before the prompt. The regression
  // command is what leads to VERIFYING here, instead of straight to MERGED as in the next test.
  store.update(id, { mrUrl: REQUEST.url, detail: { ...item()?.detail, regressionCommand: 'true' } });
  sync.mockResolvedValue({ ...REQUEST, status: 'merged' });
  await expect(prepare()).rejects.toThrow('该任务的 MR 已合并；继续修改请创建后续任务');
  // The prompt was refused, yet the merge it found has been stored and has moved the item on.
  expect(item()).toMatchObject({ status: 'VERIFYING', mrStatus: 'merged' });
  expect(runMergedRegression).toHaveBeenCalledWith(id, SESSION);
});

test('a merge that a prompt finds out is the end of the delivery', async () => {
  const { prepare, store, id, item, sync, captureCapabilityLearning } = followUpsOf(
    'RUNNING',
    'SETTLING',
    'REVIEW_REQUIRED',
  );
  const { detail } = store.findById(id) ?? {};
  const delivery = { status: 'REVIEW_REQUIRED', acceptance: { status: 'manual_review' } } as DeliveryRecord;
  // No regression command is set, so the merge closes the delivery at once: its record goes from
  // REVIEW_REQUIRED to COMPLETED and the learning is captured.
  store.update(id, { mrUrl: REQUEST.url, detail: { ...detail, delivery } });
  sync.mockResolvedValue({ ...REQUEST, status: 'merged' });
  await expect(prepare()).rejects.toThrow('该任务的 MR 已合并');
  expect(item()).toMatchObject({ status: 'MERGED', detail: { delivery: { status: 'COMPLETED' } } });
  expect(captureCapabilityLearning).toHaveBeenCalledWith(id);
});

test('a merged request does not end an item that still has a commit to deliver', async () => {
  const { prepare, store, id, item, sync } = followUpsOf('RUNNING', 'SETTLING', 'MR_PENDING');
  store.update(id, { mrUrl: REQUEST.url });
  sync.mockResolvedValue({ ...REQUEST, status: 'merged' });
  // The request is read before the check for a running delivery, so the message is about the
  // merge. The item itself stays pending, because only one in review is ended this way.
  await expect(prepare()).rejects.toThrow('该任务的 MR 已合并');
  expect(item()?.status).toBe('MR_PENDING');
  // Nobody but the employee can remove what holds this commit back.
  store.update(id, { error: 'Unpushed commits of the user' });
  // The provider would still answer "merged", but a pending item with an error skips that question
  // and goes on to run.
  expect(await prepare()).toMatchObject({ item: { status: 'RUNNING', error: null } });
});

test('an item that is reopened while its request is read keeps nothing of that request', async () => {
  const { prepare, store, id, item, sync } = followUpsOf('RUNNING', 'SETTLING', 'COMPLETED');
  store.update(id, { mrUrl: REQUEST.url });
  // The item is reopened while the provider is being asked, so the answer belongs to an execution
  // that is no longer current.
  sync.mockImplementation(async () => {
    store.createExecution(id);
    return { ...REQUEST, status: 'merged' };
  });
  await expect(prepare()).rejects.toThrow('任务状态已变化，请刷新后重试');
  // The empty fields show that the merged request was not written to the new execution.
  expect(item()).toMatchObject({ status: 'READY', mrUrl: null, mrStatus: null });
});
