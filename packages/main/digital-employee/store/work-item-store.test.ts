/*
 * Describes the work item store by its behaviour: keys, executions, status changes, edits,
 * imports, archiving, event history and listings. Each test starts from its own empty store
 * through `testStore` and checks what the public methods return. Two themes recur: an item shows
 * the state of its current execution while earlier ones stay readable by their session, and
 * results that the store hands out again must still follow each change. The tests of revisions and
 * stepwise reading depend on the order of their calls.
 */
import type { WorkItemInput } from '@velmor/shared/digital-employee/work-item';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { emptyStore } from '../testing/empty-store.ts';
import { canTransition } from './work-item-transitions.ts';

const BUG = { type: 'bug', sourceKey: 'BUG-007', title: 'It breaks' };

/**
 * `input` is spread last, so it overrides the workspace and the fields of BUG. Two calls of
 * `create` without a different key, type, source or workspace collide.
 */
function testStore() {
  const { database, store } = emptyStore();
  const create = (input: Partial<WorkItemInput> = {}) =>
    store.create({ workspaceId: 'ws_1', workspacePathSnapshot: testFolder(), ...BUG, ...input });
  const eventTypes = (id: string) => store.listEvents(id).map(({ eventType }) => eventType);
  return { database, store, create, eventTypes };
}

test('a new item holds what it was created with, and its key is taken in its workspace, type and source', () => {
  const { store, create } = testStore();
  const item = create({ description: 'Always', detail: { regressionCommand: 'npm test' } });
  expect(item).toMatchObject({
    status: 'NEW',
    deliveryMode: 'AUTO',
    sourceType: 'manual',
    employeeId: 'software-bug-fixer',
  });
  expect(item.detail).toMatchObject({ regressionCommand: 'npm test', employeeInstanceId: 'software-bug-fixer' });
  expect(item.detail.employeeContext).toMatchObject({ preview: true, version: 1 });
  // Same workspace, type, source and key as the item above. The import below differs in its source
  // alone, and that is enough.
  expect(() => create()).toThrow('Bug编号“BUG-007”已存在，请换一个编号');
  create({ sourceType: 'import' });
  expect(store.list('ws_1')).toHaveLength(2);

  // Lower case counts and other prefixes do not: of BUG-007, bug-12 and FEEDBACK-99 the highest
  // number is 12, so the next key is BUG-013, padded to three digits. A workspace without bugs
  // begins at 001.
  create({ sourceKey: 'bug-12' });
  create({ sourceKey: 'FEEDBACK-99' });
  expect(store.nextBugSourceKey('ws_1')).toBe('BUG-013');
  expect(store.nextBugSourceKey('ws_2')).toBe('BUG-001');
  // This number is above 2^53, where a JavaScript number can no longer hold each integer. The next
  // key still has to be exactly one higher, with all its digits.
  create({ sourceKey: 'BUG-20261226093015123' });
  expect(store.nextBugSourceKey('ws_1')).toBe('BUG-20261226093015124');
});

test('an item shows its current execution, and the session of an earlier one shows that', () => {
  const { store, create } = testStore();
  const { id } = create();
  store.createExecution(id, { sourceBranch: 'main' });
  // Written while execution 1 is the current one, so the session, branch, error and detail have to
  // stay with it when execution 2 begins.
  store.update(id, {
    rootSessionId: 'ses_1',
    branchName: 'one',
    error: 'failed',
    detail: { delivery: undefined, problem: 'x' },
  });
  store.setStatus(id, 'RUNNING');
  store.setStatus(id, 'BLOCKED', 'user', 'me', { reason: 'test' });
  // Starts execution 2, which takes over neither branch, error nor problem from the blocked one
  // and puts the item back to READY.
  store.createExecution(id, { reopenReason: 'again' });
  store.update(id, { rootSessionId: 'ses_2' });

  expect(store.findById(id)).toMatchObject({
    status: 'READY',
    executionNumber: 2,
    branchName: null,
    error: null,
    detail: {},
  });
  expect(store.findById(id)?.detail.problem).toBeUndefined();
  // ses_1 belongs to execution 1, so the item comes back with the status, branch and detail of
  // that run, although its current execution is the second.
  expect(store.findBySessionId('ses_1')).toMatchObject({
    status: 'BLOCKED',
    branchName: 'one',
    error: 'failed',
    sourceBranch: 'main',
    detail: { problem: 'x' },
    isCurrentExecution: false,
  });
  expect(store.findBySessionId('ses_2')).toMatchObject({ isCurrentExecution: true, reopenReason: 'again' });
  expect(store.findBySessionId('ses_3')).toBeNull();
  expect(store.listRootSessionIds('ws_1')).toEqual(['ses_1', 'ses_2']);
  // Newest first, while the session ids above come oldest first.
  expect(store.listExecutions(id).map(({ executionNumber, status }) => [executionNumber, status])).toEqual([
    [2, 'READY'],
    [1, 'BLOCKED'],
  ]);
});

test('a refused status change leaves item, execution and history as they were', () => {
  const { store, create, eventTypes } = testStore();
  const { id } = create();
  store.createExecution(id);
  store.setStatus(id, 'RUNNING');
  const before = [store.findById(id), store.listExecutions(id), store.listEvents(id)];
  // Setting the status that the item already has is accepted but writes nothing, not even an
  // event. The next line is refused with an error. Both have to leave the three readings as they
  // were.
  store.setStatus(id, 'RUNNING');
  expect(() => store.setStatus(id, 'MERGED')).toThrow('非法 WorkItem 状态迁移: RUNNING -> MERGED');
  expect([store.findById(id), store.listExecutions(id), store.listEvents(id)]).toEqual(before);
  // There is one status event, for READY to RUNNING. Creating the execution moved the item to
  // READY without adding one.
  expect(eventTypes(id)).toEqual(['work_item.created', 'status.changed']);
  // A status may stay what it is, even a final one, but CLOSED leads nowhere else. An unknown
  // status is refused instead of causing an error.
  expect([canTransition('CLOSED', 'CLOSED'), canTransition('CLOSED', 'READY'), canTransition('?', 'READY')]).toEqual([
    true,
    false,
    false,
  ]);
});

test('an edit changes only the fields that it names', () => {
  const { store, create } = testStore();
  const { id, deliveryMode } = create({ description: 'Always\n', priority: 'high' });
  // `deliveryMode` is passed with its present value, so it is not listed as edited. `priority`
  // changes from 'high' to null and is. The description is not named and keeps its text, without
  // the line break at its end.
  const edited = store.editPending(id, { title: 'New', priority: null, deliveryMode });
  expect(edited).toMatchObject({ title: 'New', description: 'Always', priority: null });
  expect(edited.detail.manuallyEditedFields).toEqual(['title', 'priority']);
});

test('an import keeps what the user has edited by hand', () => {
  const { store } = testStore();
  const bug = { sourceKey: 'B-1', title: 'Imported', description: 'old' };
  const folder = testFolder();
  const { item, created } = store.upsertBug('ws_1', folder, bug);
  expect(created).toBe(true);
  // Just the title counts as edited: the description is the same, and an empty priority equals
  // none. That is why the import below may replace the description but not the title, which is
  // kept trimmed.
  store.editPending(item.id, { title: ' Mine ', description: 'old', priority: '', deliveryMode: 'AUTO' });
  // The undefined context stands for an import that knows none. It must not erase the one that the
  // item was created with.
  const changed = {
    ...bug,
    title: 'Renamed',
    description: 'new',
    detail: { fileKey: 'log', employeeContext: undefined },
  };
  expect(store.upsertBug('ws_1', folder, changed)).toMatchObject({
    created: false,
    item: {
      title: 'Mine',
      description: 'new',
      detail: { fileKey: 'log', employeeContext: { version: 1 }, manuallyEditedFields: ['title'] },
    },
  });
  expect(store.listEvents(item.id).at(-1)).toMatchObject({
    eventType: 'work_item.imported',
    payload: { action: 'updated' },
  });
});

test('an edit without a change writes nothing, and is refused once the item has run', () => {
  const { store, create, eventTypes } = testStore();
  const { id, title } = create({ description: '' });
  // Blank texts count as empty, so ' ' equals the stored '' and the whole edit is without a
  // change.
  const edit = { title, description: ' ', priority: '', deliveryMode: 'AUTO' as const };
  store.editPending(id, edit);
  expect(() => store.editPending(id, { ...edit, title: ' ' })).toThrow('问题标题不能为空');
  expect(eventTypes(id)).toEqual(['work_item.created']);
  // From the first execution on, the edit that wrote nothing before is refused as well: the state
  // of the item is checked, not just whether something changes.
  store.createExecution(id);
  expect(() => store.editPending(id, edit)).toThrow('只有尚未开始执行的任务可以编辑');
});

test('only an idle item without a worktree can be deleted, and it stays readable but never runs again', () => {
  const { store, create } = testStore();
  const { id } = create();
  // READY with an execution counts as waiting for work, so deleting is refused until the item is
  // cancelled. After that the worktree still stands in the way.
  store.createExecution(id, { status: 'READY' });
  expect(() => store.archive(id)).toThrow('任务正在执行或等待处理，不能删除');
  store.setStatus(id, 'CANCELLED');
  store.update(id, { worktreePath: '/worktree' });
  expect(() => store.archive(id)).toThrow('请先清理任务的 Worktree，再删除任务');
  // The session is set so that the empty list of session ids below shows that archived items are
  // left out, not that there was none.
  store.update(id, { worktreePath: null, rootSessionId: 'ses_1' });
  const archived = store.archive(id);
  // A second call returns the same item, including the time of the first.
  expect(store.archive(id)).toEqual(archived);
  expect(archived.archivedAt).not.toBeNull();
  expect(() => store.createExecution(id)).toThrow('任务状态已变化，请刷新后重试');
  expect([store.list('ws_1'), store.listAllByStatus('CANCELLED'), store.listRootSessionIds('ws_1')]).toEqual([
    [],
    [],
    [],
  ]);
});

test('large and streamed payloads are stored as summaries', () => {
  const { store, create } = testStore();
  const { id } = create();
  const append = (eventType: string, payload: Record<string, unknown>) =>
    store.appendEvent({ workspaceId: 'ws_1', workItemId: id, eventType, actorType: 'integration', payload }).payload;
  // Gives a payload whose JSON has exactly this length. The frame {"text":""} takes 11 characters,
  // so 16384 leaves 16373 dots.
  const text = (bytes: number) => ({ text: '.'.repeat(bytes - '{"text":""}'.length) });
  const error = { message: 'why' };

  // The limit is inclusive: 16384 bytes are stored whole. The larger payload below keeps its type,
  // session and error but is marked as truncated.
  expect(append('session.diff', text(16_384))).toEqual(text(16_384));
  expect(append('session.diff', { type: 'x', properties: { sessionID: 's', error }, ...text(20_000) })).toMatchObject({
    truncated: true,
    type: 'x',
    properties: { sessionID: 's', error },
  });
  // A streamed event is summarized whatever its size. The payload names no type, so the event's
  // own is used, and `sessionId` comes back under the spelling `sessionID`.
  expect(append('session.delta', { properties: { sessionId: 's', status: 'no object' } })).toMatchObject({
    summarized: true,
    type: 'session.delta',
    properties: { sessionID: 's' },
  });
  // JSON cannot express an object that contains itself. The event is still stored, with a reason
  // in place of the payload.
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  expect(append('session.diff', cycle)).toEqual({ truncated: true, reason: 'non_serializable_payload' });
});

test('the history holds the latest 2000 events, and streamed ones push none of them out', () => {
  const { store, create } = testStore();
  const { id } = create();
  const append = (eventType: string, number: number) =>
    store.appendEvent({ workspaceId: 'ws_1', workItemId: id, eventType, actorType: 'system', payload: { number } });
  // One transaction around all 5500 events instead of one for each.
  store.transaction(() => {
    for (let number = 0; number < 2500; number++) append('status.changed', number);
    for (let number = 0; number < 3000; number++) append('session.delta', number);
  });
  // The numbers 0 to 2499 were appended, so the latest 2000 are 500 to 2499, oldest first. Had the
  // 3000 streamed events counted, none of these would be left.
  const numbers = store.listEvents(id).map(({ payload }) => payload.number);
  expect(numbers).toEqual(Array.from({ length: 2000 }, (_, index) => index + 500));
  expect(store.findLastEvent(id, 'work_item.created', 'status.changed')?.payload.number).toBe(2499);
});

// The second event carries a time eight hours before the first. Both lookups have to go by the
// order of appending, not by `created_at`.
test('the history keeps its order when the clock is set back', () => {
  const { store, create } = testStore();
  onTestFinished(() => void vi.useRealTimers());
  const { id } = create();
  for (const time of ['2026-01-02T08:00:00Z', '2026-01-02T00:00:00Z']) {
    // Replaces just `Date`, so real timers keep running.
    vi.useFakeTimers({ now: new Date(time), toFake: ['Date'] });
    const event = {
      workspaceId: 'ws_1',
      workItemId: id,
      eventType: 'merge_request.created',
      actorType: 'system',
    } as const;
    store.appendEvent({ ...event, payload: { time } });
  }
  expect(store.findLastEvent(id, 'merge_request.created')?.payload.time).toBe('2026-01-02T00:00:00Z');
  expect(store.listEvents(id).at(-1)?.payload.time).toBe('2026-01-02T00:00:00Z');
});

test('a listing follows every change', () => {
  const { store, create } = testStore();
  // Called after each change, so a listing that was kept from the call before would show up as a
  // stale row.
  const listed = () =>
    store.list('ws_1').map(({ sourceKey, status, title, targetBranch }) => [sourceKey, status, title, targetBranch]);
  expect(listed()).toEqual([]);
  const { id } = create({ sourceKey: 'A', title: 'One' });
  expect(listed()).toEqual([['A', 'NEW', 'One', null]]);
  store.update(id, { title: 'Two' });
  expect(listed()).toEqual([['A', 'NEW', 'Two', null]]);
  store.createExecution(id);
  expect(listed()).toEqual([['A', 'READY', 'Two', null]]);
  // The target branch belongs to the execution, yet the listing has to show it. Changing it
  // through `update` below has to reach the listing too.
  store.updateCurrentExecution(id, { targetBranch: 'main' });
  store.setStatus(id, 'CANCELLED');
  expect(listed()).toEqual([['A', 'CANCELLED', 'Two', 'main']]);
  store.update(id, { targetBranch: 'release' });
  expect(listed()).toEqual([['A', 'CANCELLED', 'Two', 'release']]);
  expect(store.list('ws_1', 'NEW')).toEqual([]);
  store.archive(id);
  expect(listed()).toEqual([]);
});

// A reader passes the revision it got last. The answer then holds the items changed or added since
// and the ids of those removed. Without a usable revision it holds the whole list and no
// `removedIds`, which tells the reader to replace its list instead of merging.
test('a reader that names the last revision gets only what has changed, and ends with the same list', () => {
  const { store, create } = testStore();
  const [kept, changed, deleted] = ['A', 'B', 'C'].map((sourceKey) => create({ sourceKey }).id);
  const first = store.listChanges('ws_1', null);
  expect(first).toEqual({ items: store.list('ws_1'), revision: first.revision });
  const known = first.revision ?? 0;
  // Nothing has changed, so the answer is empty and the revision stays the same.
  expect(store.listChanges('ws_1', known)).toEqual({ items: [], removedIds: [], revision: known });

  store.update(String(changed), { title: 'Changed' });
  store.archive(String(deleted));
  const added = create({ sourceKey: 'D' }).id;
  // An item of another workspace, which must not appear among the changes of ws_1.
  create({ workspaceId: 'ws_2' });
  const later = store.listChanges('ws_1', known);
  expect(later.items.map(({ id }) => id).sort()).toEqual([changed, added].sort());
  expect(later.removedIds).toEqual([deleted]);
  expect(store.listChanges('ws_1', later.revision ?? 0).items).toEqual([]);
  expect(store.list('ws_1').map(({ id }) => id)).toContain(kept);

  // The revision is older than the first list of the workspace.
  expect(store.listChanges('ws_2', known)).toMatchObject({ items: [{ workspaceId: 'ws_2' }] });
  // An empty array would mean that nothing was removed. Undefined marks a whole list.
  expect(store.listChanges('ws_2', known).removedIds).toBeUndefined();
});

test('a revision of an earlier process gets the whole list', () => {
  // This revision comes from a different store, as after a restart. It must not pass for one of
  // the new store, or the reader would get just a part of the items.
  const { revision = 0 } = testStore().store.listChanges('ws_1', null);
  const { store, create } = testStore();
  for (const sourceKey of ['A', 'B', 'C']) create({ sourceKey });
  store.list('ws_1');
  create({ sourceKey: 'D' });
  expect(store.listChanges('ws_1', revision)).toEqual({ items: store.list('ws_1'), revision: expect.any(Number) });
});

test('a listing that is read in steps shows what changes in between, newest first', () => {
  const { store, create } = testStore();
  const created = Array.from({ length: 60 }, (_, index) => create({ sourceKey: `${index}` }).id);
  const [changed = '', deleted = ''] = created;
  const added: string[] = [];
  // Each round changes one item, archives another and adds a third while the list is half read.
  // None of this may be lost, doubled or shown in an old state.
  for (const _step of store.prepareList('ws_1')) {
    store.update(changed, { title: `Change ${added.length}` });
    store.archive(deleted);
    added.push(create({ sourceKey: `late ${added.length}` }).id);
  }
  // Makes sure that the list was read in at least three steps. With fewer, the changes in between
  // would prove little.
  expect(added.length).toBeGreaterThan(2);
  const listed = store.list('ws_1');
  const expected = [...created, ...added].filter((id) => id !== deleted);
  expect(listed.map(({ id }) => id).sort()).toEqual(expected.sort());
  // The title is set before the new id is pushed, so the last round wrote a number one below the
  // final length: three rounds end with Change 2.
  expect(listed.find(({ id }) => id === changed)?.title).toBe(`Change ${added.length - 1}`);
  // ISO times in one format sort as text in the order of time.
  const times = listed.map(({ createdAt }) => createdAt);
  expect(times).toEqual([...times].sort().reverse());
});

test('a damaged detail reads as an empty one, also in listings', () => {
  const { database, store, create } = testStore();
  const { id } = create();
  expect(store.list('ws_1')[0]?.detail.employeeContext).toMatchObject({ skills: [], version: 1 });
  store.update(id, {});
  // '{' is not complete JSON. It is written past the store, and both the single item and the
  // listing have to give {} instead of failing.
  database.exec("UPDATE work_items SET detail_json = '{'");
  expect([store.findById(id)?.detail, store.list('ws_1')[0]?.detail]).toEqual([{}, {}]);
});

test('the item of a session is read again only after a change', () => {
  const { store, create } = testStore();
  const { id } = create();
  store.createExecution(id);
  store.update(id, { rootSessionId: 'ses_1' });
  const found = store.findBySessionId('ses_1');
  store.appendEvent({ workspaceId: 'ws_1', workItemId: id, eventType: 'a', actorType: 'integration', payload: {} });
  // `toBe` asks for the same object, not an equal one: an appended event does not change the item,
  // so the earlier result is handed out again.
  expect(store.findBySessionId('ses_1')).toBe(found);
  store.setStatus(id, 'RUNNING');
  expect(store.findBySessionId('ses_1')).toMatchObject({ status: 'RUNNING', isCurrentExecution: true });
  // A new execution changes what ses_1 stands for without touching that session's own row of data,
  // so the kept result has to go here as well.
  store.createExecution(id);
  expect(store.findBySessionId('ses_1')?.isCurrentExecution).toBe(false);
});
