/*
 * Tests the life of a learning against a real database: it is added as a candidate, reviewed,
 * found for a task, revised, counted as used, and rejected when its item is worked on again.
 * `newStore` gives each test its own file and a fake clock that moves only when a learning is
 * added or a test sets it. The order of lists and the stored times are therefore predictable.
 */
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { openEmployeeDatabase } from './database.ts';
import { LearningStore } from './learning-store.ts';

/**
 * The blanks around the title, the double blank and the capital in the content are there to
 * exercise trimming and the comparison of contents.
 */
const INPUT = {
  workspaceId: 'ws',
  workspacePathSnapshot: '/project',
  employeeId: 'ann',
  taskType: 'bug',
  kind: 'skill',
  title: ' Title ',
  content: 'Check the  Timeout first',
  sourceWorkItemId: 'item',
  sourceExecutionId: null,
  evidence: { commit: 'abc' },
} as const;

function newStore() {
  const database = openEmployeeDatabase(join(testFolder(), 'velmor.sqlite'));
  onTestFinished(() => database.close());
  for (const id of ['item', 'other']) {
    database.exec(`INSERT INTO work_items (id, workspace_id, type, source_key, title, created_at, updated_at)
      VALUES ('${id}', 'ws', 'bug', '${id}', 'Title', 'then', 'then')`);
  }
  // Every write happens at a time of its own, so that "newest first" has one answer.
  vi.useFakeTimers({ now: 0, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const learnings = new LearningStore(database);
  function add(fields: Partial<Parameters<LearningStore['upsertCapabilityLearning']>[0]>) {
    vi.setSystemTime(Date.now() + 1000);
    return learnings.upsertCapabilityLearning({ ...INPUT, ...fields });
  }
  // The review happens at the same instant as the addition, because only `add` moves the clock.
  function approve(content: string, fields: object = {}) {
    const { learning } = add({ content, ...fields });
    return learnings.reviewCapabilityLearning(learning.id, learning.workspaceId, 'approved');
  }
  return { database, learnings, add, approve };
}

it('recognises known experience whatever its case, spacing and task type', () => {
  const { learnings, add } = newStore();
  const { learning, created } = add({});
  expect(created).toBe(true);
  expect(learning).toMatchObject({
    ...INPUT,
    title: 'Title',
    status: 'candidate',
    version: 1,
    history: [],
    useCount: 0,
  });
  // Trimmed, with white space collapsed and in lower case, both contents become "check the timeout
  // first" and share a fingerprint. The task type and the source item are not part of it, and the
  // stored learning comes back unchanged.
  const again = add({ content: ' check the timeout\nFIRST ', taskType: 'feature', sourceWorkItemId: 'other' });
  expect(again).toEqual({ learning, created: false });
  // The kind is part of the fingerprint and the workspace is part of the lookup, so a change of
  // either makes a new learning.
  expect(add({ kind: 'tool' }).created).toBe(true);
  expect(add({ workspaceId: 'ws2' }).created).toBe(true);
  expect(() => add({ content: ' ' })).toThrow('能力内容不能为空');
  expect(learnings.listCapabilityLearnings('ws').map(({ kind }) => kind)).toEqual(['tool', 'skill']);
  expect(learnings.listCapabilityLearnings('ws', 'approved')).toEqual([]);
});

it('finds the approved learnings that share most words with a task', () => {
  const { learnings, approve, add } = newStore();
  const two = approve('登录 timeout');
  const one = approve('登录');
  const none = approve('unrelated');
  add({ content: '登录失败 timeout as a candidate' });
  // The next two have the best content for the query, but belong to another employee and another
  // workspace, so they must not be found.
  approve('登录失败 timeout', { employeeId: 'bob' });
  approve('登录失败 timeout', { workspaceId: 'ws2' });
  const blocked = approve('登录失败 timeout');
  learnings.reviewCapabilityLearning(blocked.id, 'ws', 'rejected');
  // Adding rejected content again returns the rejected learning instead of a new candidate.
  expect(add({ content: '登录失败 timeout' }).learning.status).toBe('rejected');

  const find = (limit?: number) =>
    learnings.listApplicableCapabilityLearnings({
      workspaceId: 'ws',
      employeeId: 'ann',
      query: '登录失败 Timeout',
      limit,
    });
  // The query yields three terms: 登录, 失败 and timeout. The contents score 2, 1 and 0, and a score
  // of 0 still leaves a learning in the list.
  expect(find().map(({ id }) => id)).toEqual([two.id, one.id, none.id]);
  expect(find(0)).toHaveLength(1);
  // Now 33 approved learnings apply, enough to show the default limit of 5 and the maximum of 20.
  // The limit of 0 above was raised to 1.
  for (let index = 0; index < 30; index += 1) approve(`unrelated ${index}`);
  expect(find()).toHaveLength(5);
  expect(find(50)).toHaveLength(20);
});

it('keeps earlier contents when a learning is revised', () => {
  const { learnings, add } = newStore();
  const { id, content, updatedAt } = add({}).learning;
  const revised = learnings.reviseCapabilityLearning(id, 'ws', ' New text ');
  expect(revised).toMatchObject({ content: 'New text', version: 2, status: 'candidate' });
  // The history records when the content was replaced. That equals the first updatedAt only
  // because the clock stands still between adding and revising.
  expect(revised.history).toEqual([{ version: 1, content, changedAt: updatedAt }]);
  // The same text again creates neither a version nor a history entry.
  expect(learnings.reviseCapabilityLearning(id, 'ws', 'New text')).toEqual(revised);
  expect(learnings.listCapabilityLearnings('ws')).toEqual([revised]);
  for (const refused of ['', 'x'.repeat(2001)]) {
    expect(() => learnings.reviseCapabilityLearning(id, 'ws', refused)).toThrow('经验内容须为 1 至 2000 个字符');
  }
  // An id from another workspace is treated like one that does not exist.
  expect(() => learnings.reviseCapabilityLearning(id, 'ws2', 'Text')).toThrow('项目经验不存在');
  expect(() => learnings.reviewCapabilityLearning(id, 'ws2', 'approved')).toThrow('能力沉淀记录不存在');
});

it('counts uses of approved learnings, and rejects those of an item that is worked on again', () => {
  const { database, learnings, add, approve } = newStore();
  const approved = approve('first');
  const candidate = add({ content: 'second', sourceWorkItemId: 'other' }).learning;
  // The repeated id counts once, the empty one is dropped, and the candidate is not counted
  // because it is not approved.
  learnings.markCapabilityLearningsUsed([approved.id, approved.id, '', candidate.id]);
  // The later time puts the rejected learning first in the list below, although it was added
  // before the candidate.
  vi.setSystemTime(Date.now() + 1000);
  learnings.invalidateTaskLearnings('item');
  expect(learnings.listCapabilityLearnings('ws')).toMatchObject([
    { id: approved.id, useCount: 1, lastUsedAt: expect.any(String), status: 'rejected' },
    { id: candidate.id, useCount: 0, lastUsedAt: null, status: 'candidate' },
  ]);
  // Both texts are broken JSON. They must read as an empty history and empty evidence, without
  // making the learning unreadable.
  database.exec("UPDATE digital_employee_capability_learnings SET history_json = '{', evidence_json = '['");
  expect(learnings.listCapabilityLearnings('ws')[0]).toMatchObject({ history: [], evidence: {}, content: 'first' });
});
