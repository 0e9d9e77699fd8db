/*
 * Runs the session store against real SQLite files, each test in a temporary folder of its own,
 * together with the code that forks sessions, settles interrupted runs, counts line changes and
 * replaces damaged files. Small helpers write sessions, messages and parts through the store's own
 * methods, and the tests read them back the same way. Tests about restarts, old files or damage
 * close the store, change the file with a second connection or by overwriting a page, and put a
 * new store into the shared variable. The cleanup then closes whichever store is there last.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AssistantMessageInfo, MessagePart, ToolPart } from '@velmor/shared/agent-server/message';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { overwritePage, PAGE_BYTES } from '../testing/overwrite-page.ts';
import { Database, openOrBeginAnew } from './database.ts';
import { forkSession } from './fork-session.ts';
import { settleInterruptedRuns } from './interrupted-runs.ts';
import { countLineChanges } from './line-changes.ts';
import { type NewSession, SessionStore } from './session-store.ts';

let folder: string;
let store: SessionStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'session-store-'));
  store = new SessionStore(join(folder, 'sessions.db'));
});

afterEach(() => {
  // Closing first also stops the timer that frees space, which would otherwise run on a closed
  // database, and lets go of the files before the folder is removed.
  store.close();
  rmSync(folder, { recursive: true });
});

const workspace = { id: 'ws_1', directory: '/work' };

function create(draft: Partial<NewSession> = {}) {
  // The folder equals the workspace folder, so a session is listed unless the draft names another
  // one. The draft comes last and wins over these defaults.
  return store.create({ workspace, directory: '/work', title: '', permission: [], ...draft });
}

function user(sessionID: string, id: string, text = id) {
  // The message has to be written before its part: putPart throws when it finds no message for the
  // part. The fixed creation time gives the test of nextMessageTime a known number.
  store.putMessage(sessionID, { id, sessionID, role: 'user', time: { created: 1 }, agent: 'velmor' });
  store.putPart(sessionID, { id: `prt_${id}`, messageID: id, sessionID, type: 'text', text });
}

/**
 * The answer has no completed time, so it counts as still open when interrupted runs are settled.
 */
function assistant(sessionID: string, id: string, parentID: string): AssistantMessageInfo {
  const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } };
  const info = { id, sessionID, role: 'assistant', time: { created: 2 }, agent: 'velmor' } as const;
  const whole = { ...info, parentID, providerID: 'p', modelID: 'm', tokens, cost: 0 };
  store.putMessage(sessionID, whole);
  return whole;
}

const tool = (sessionID: string, messageID: string): ToolPart => ({
  id: 'prt_tool',
  messageID,
  sessionID,
  type: 'tool',
  tool: 'bash',
  callID: 'call_1',
  state: { status: 'running', input: { command: 'sleep 100' } },
});

test('text that streams in is read back whole, also after the process ended without a word', () => {
  const { id } = create();
  user(id, 'msg_1');
  assistant(id, 'msg_2', 'msg_1');
  const part: MessagePart = { id: 'prt_2', messageID: 'msg_2', sessionID: id, type: 'text', text: 'One' };
  store.putPart(id, part);
  // Added text goes into rows of its own and is joined to the record on reading. The quotes, the
  // line break and the non-English character check that the joined text is escaped again as valid
  // JSON.
  store.addText(id, 'prt_2', ', "two"');
  store.addText(id, 'prt_2', ', 三\n');

  // A second store on the same file, while the first is still open, sees just what has been
  // committed. That is what a new process would find if this one ended here.
  const other = new SessionStore(join(folder, 'sessions.db'));
  expect(other.messages(id).map(({ parts }) => parts)).toMatchObject([
    [{ text: 'msg_1' }],
    [{ text: 'One, "two", 三\n' }],
  ]);
  other.close();

  // Writing the part whole has to drop the added rows too, or the old endings would follow
  // "Replaced".
  store.putPart(id, { ...part, text: 'Replaced' });
  expect(store.message(id, 'msg_2')?.parts).toEqual([{ ...part, text: 'Replaced' }]);
});

test('messages come oldest first, the last ones or those on one side of one', () => {
  const { id } = create();
  const another = create().id;
  for (const message of ['msg_a', 'msg_b', 'msg_c', 'msg_d']) {
    user(id, message);
    // The same ids in another session are other messages.
    user(another, message, 'foreign');
  }
  const ids = (range?: Parameters<typeof store.messages>[1]) => store.messages(id, range).map(({ info }) => info.id);
  expect(ids()).toEqual(['msg_a', 'msg_b', 'msg_c', 'msg_d']);
  expect(ids({ limit: 2 })).toEqual(['msg_c', 'msg_d']);
  expect(ids({ after: 'msg_b' })).toEqual(['msg_c', 'msg_d']);
  // The limit counts from the end of the range: before msg_d there are a, b and c, and the last
  // two of them are b and c.
  expect(ids({ before: 'msg_d', limit: 2 })).toEqual(['msg_b', 'msg_c']);
  store.removeMessage(id, 'msg_c');
  expect(ids({ limit: 2 })).toEqual(['msg_b', 'msg_d']);
  expect(store.message(another, 'msg_c')?.parts).toMatchObject([{ text: 'foreign' }]);
  // The messages were all created at 1, so with a clock at 0 the next time is max(0, 1 + 1) = 2.
  expect(store.nextMessageTime(id, 0)).toBe(2);
});

test('the list shows the workspace folder, what is below, and what is asked for by id', () => {
  const plain = create({ title: 'Écrire le rapport' });
  const child = create({ parentID: plain.id, title: 'sub' });
  // It works in another folder and is listed all the same, because create() takes over the listed
  // mark of the parent. The mark passes from plain to child to inner.
  const inner = create({ parentID: child.id, directory: '/work/inner', title: 'inner' });
  // Another folder and no parent: this one is not listed, and neither is its child, until a query
  // names it.
  const worktree = create({ directory: '/work/.velmor/tree', title: 'worktree' });
  const worktreeChild = create({ directory: '/work/.velmor/tree', parentID: worktree.id });
  create({ workspace: { id: 'ws_2', directory: '/other' }, directory: '/other', title: 'rapport' });

  // Sessions made within the same millisecond are ordered by id, so the results are compared as
  // sets.
  const ids = (query: Parameters<typeof store.list>[1]) => new Set(store.list('ws_1', query).map(({ id }) => id));
  expect(ids({})).toEqual(new Set([plain.id, child.id, inner.id]));
  // Naming the worktree session brings its child along, because the query follows parent_id
  // downwards from the ids given.
  expect(ids({ includeIDs: [worktree.id] })).toEqual(
    new Set([plain.id, child.id, inner.id, worktree.id, worktreeChild.id]),
  );
  expect(ids({ roots: true, includeIDs: [worktree.id] })).toEqual(new Set([plain.id, worktree.id]));
  expect(ids({ search: 'éCRIRE' })).toEqual(new Set([plain.id]));
  // The search text is matched literally. As a LIKE pattern, "%" would find every title.
  expect(ids({ search: '%' })).toEqual(new Set());
  expect(store.list('ws_1', { limit: 2 })).toHaveLength(2);
});

test('a search goes through all sessions of a workspace page by page and ends', () => {
  // Seven sessions in pages of three come as 3, 3 and 1. The short page has no next place, which
  // ends the loop. Many of them may share one time of change, so the place also holds the id; with
  // the time alone, sessions at the edge of a page would be passed over.
  const all = Array.from({ length: 7 }, (_, index) => create({ title: `Plan ${index}` }).id);
  const found: string[] = [];
  let place: Parameters<typeof store.search>[3];
  do {
    const result = store.search('ws_1', 'plan', 3, place);
    found.push(...result.page.map(({ id }) => id));
    place = result.next;
  } while (place);
  expect(found.sort()).toEqual(all.sort());
});

test('a search tells the scheduled runs with which the user has gone on', () => {
  const [run, continued] = [create({ source: 'cron', title: 'Plan' }), create({ source: 'cron', title: 'Plan' })];
  // Both runs get the first prompt, which counts as the job's. A second user message is what makes
  // a run continued.
  for (const { id } of [run, continued]) user(id, 'msg_1');
  user(continued.id, 'msg_2');
  const { page } = store.search('ws_1', 'plan', 9);
  expect(page.filter((session) => session.continued).map(({ id }) => id)).toEqual([continued.id]);
});

test('deleting takes the sub-agent sessions along and leaves the forks', () => {
  const worktree = { directory: '/work/.velmor/tree' };
  const session = create(worktree);
  user(session.id, 'msg_1');
  const child = create({ ...worktree, parentID: session.id });
  const grandchild = create({ ...worktree, parentID: child.id });
  const fork = forkSession(store, session);
  const childOfFork = create({ ...worktree, parentID: fork.id });
  // The order is deepest first, and the fork is missing although its parent_id is this session,
  // because withSubAgents leaves out rows with is_fork = 1.
  expect(store.withSubAgents(session.id).map(({ id }) => id)).toEqual([grandchild.id, child.id, session.id]);
  store.delete(session.id);
  // All these sessions work in a worktree folder and were not listed. Deleting the parent marks
  // the fork and what is below it as listed, so that they can still be reached.
  expect(new Set(store.list('ws_1', {}).map(({ id }) => id))).toEqual(new Set([fork.id, childOfFork.id]));
  expect(store.session(fork.id)?.parentID).toBeUndefined();
  // The fork has its own copies of the messages, so deleting by the id of the original does not
  // touch them.
  expect(store.messages(fork.id)).toHaveLength(1);
  expect(store.messages(session.id)).toEqual([]);
});

test('a fork has the messages before the chosen one, with new ids', () => {
  const session = create({ title: 'Report' });
  user(session.id, 'msg_1');
  assistant(session.id, 'msg_2', 'msg_1');
  store.recordFileChange(session.id, { userMessageID: 'msg_1', file: '/work/a', before: null, after: 'a\n' });
  user(session.id, 'msg_3');
  store.openRun(session.id, { agent: 'reviewer' });
  // The session is read again because the object from create() does not yet have the agent that
  // openRun stored. The chosen message itself is left out, so msg_1 and msg_2 are copied.
  const fork = forkSession(store, store.session(session.id) ?? session, 'msg_3');
  const [first, second] = store.messages(fork.id);
  expect(store.messages(fork.id)).toHaveLength(2);
  expect(first?.info.id).not.toBe('msg_1');
  // The answer has to point to the copy of its question, not to msg_1, which is a message of the
  // other session.
  expect(second?.info).toMatchObject({ parentID: first?.info.id, sessionID: fork.id });
  expect(first?.parts).toMatchObject([{ text: 'msg_1', messageID: first?.info.id, sessionID: fork.id }]);
  expect(store.diff(fork.id, first?.info.id)).toMatchObject([{ file: '/work/a', after: 'a\n' }]);
  expect(fork).toMatchObject({ title: 'Report', parentID: session.id, isFork: true, agent: 'reviewer' });
  expect(
    forkSession(store, { ...session, source: 'digital-employee', agent: 'velmor-employee-1' }).agent,
  ).toBeUndefined();
  // The original is busy at this point, but the fork has had no prompt: its busy column is NULL,
  // and it has no status.
  expect(fork.status).toBeUndefined();
});

test('a run that a killed process left open is closed at the next start', () => {
  const { id } = create();
  store.openRun(id, { agent: 'velmor' });
  user(id, 'msg_1');
  assistant(id, 'msg_2', 'msg_1');
  store.putPart(id, tool(id, 'msg_2'));
  store.putPart(id, { id: 'prt_text', messageID: 'msg_2', sessionID: id, type: 'text', text: 'Half' });
  store.addText(id, 'prt_text', ' a sentence');

  const killedAt = Date.now();
  // The next start is placed 30 minutes after the kill. The run is closed at that time, while the
  // answer ends at the last change of the session.
  expect(settleInterruptedRuns(store, killedAt + 1_800_000)).toBe(1);
  expect(store.session(id)).toMatchObject({ status: { type: 'idle' }, outcome: 'interrupted' });
  const answer = store.message(id, 'msg_2');
  expect(answer?.info).toMatchObject({
    error: { name: 'MessageAbortedError' },
    time: { completed: expect.any(Number) },
  });
  // With the time of the restart, the answer would seem to have taken half an hour longer.
  expect(answer?.info.time).toMatchObject({ updated: expect.toSatisfy((time: number) => time <= killedAt) });
  // The tool call turns into an error and keeps its input. The text part stays as it had arrived,
  // with the added piece.
  expect(answer?.parts).toMatchObject([
    { state: { status: 'error', error: expect.any(String), input: { command: 'sleep 100' } } },
    { text: 'Half a sentence' },
  ]);
  // The first call set the run to not busy, so nothing is left to settle.
  expect(settleInterruptedRuns(store)).toBe(0);
});

test('a diff goes from the first state to the last, and leaves out what was reverted', () => {
  const { id } = create();
  const change = (turn: string, file: string, before: string | null, after: string | null) =>
    store.recordFileChange(id, { userMessageID: turn, file, before, after });
  change('t1', '/work/a', 'one\ntwo\n', 'one\n2\n');
  // The second change of a file in the same turn keeps the first "before" and replaces "after", so
  // t1 goes from "one, two" to "one, 2, three".
  change('t1', '/work/a', 'one\n2\n', 'one\n2\nthree\n');
  change('t1', '/work/new', null, 'x');
  // Within t2 this is a deletion. Over the whole session the file goes from null to null and drops
  // out of the diff.
  change('t2', '/work/new', 'x', null);
  change('t2', '/work/a', 'one\n2\nthree\n', null);
  // An empty new file still counts as a change, because null and an empty text differ, though no
  // line was added.
  change('t2', '/work/empty', null, '');

  // The turn ends where it began, with "b" before and after, so t3 is not among the turns with
  // changes.
  change('t3', '/work/b', 'b', 'c');
  change('t3', '/work/b', 'c', 'b');
  expect(store.turnsWithChanges(id)).toEqual(['t1', 't2']);
  // For /work/a the common first line is skipped. Turning "two" into "2, three" takes 3 edits,
  // which gives (3 + 2 - 1) / 2 = 2 additions and 1 deletion.
  expect(store.diff(id, 't1')).toEqual([
    { file: '/work/a', before: 'one\ntwo\n', after: 'one\n2\nthree\n', additions: 2, deletions: 1, status: 'modified' },
    { file: '/work/new', before: '', after: 'x', additions: 1, deletions: 0, status: 'added' },
  ]);
  expect(store.diff(id)).toEqual([
    { file: '/work/a', before: 'one\ntwo\n', after: null, additions: 0, deletions: 2, status: 'deleted' },
    { file: '/work/empty', before: '', after: '', additions: 0, deletions: 0, status: 'added' },
  ]);
});

// The second case is done once the equal ends are cut off, as just "b" is left. The third keeps b
// and d: 4 edits with equal lengths make (4 + 0) / 2 = 2 additions. The last has nothing to cut at
// either end and needs the search: 2 edits and (2 + 3 - 5) / 2 = 0 additions.
test.each([
  ['', '', 0, 0],
  ['a\nb\nc\n', 'a\nc\n', 0, 1],
  ['a\nb\nc\nd\n', 'b\nx\nd\ne\n', 2, 2],
  ['a\nb\n', 'c\nd\n', 2, 2],
  ['x\na\nx\nb\nx', 'a\nx\nb', 0, 2],
])('lines changed between %j and %j', (before, after, additions, deletions) => {
  expect(countLineChanges(before, after)).toEqual({ additions, deletions });
});

test('a summary keeps covering the earlier messages when its last one is deleted', () => {
  const { id } = create();
  for (const messageID of ['a', 'b', 'c']) user(id, messageID);
  store.setSummary(id, { lastMessageID: 'b', text: 'so far' });
  const uncovered = () => store.messages(id, { after: store.summary(id)?.lastMessageID }).map(({ info }) => info.id);

  // The summary now ends at "a", the message before the deleted one. If it still named "b", the
  // range would find no number for that id and begin at the first message.
  store.removeMessage(id, 'b');
  expect([store.summary(id)?.text, uncovered()]).toEqual(['so far', ['c']]);
  // No earlier message is left for the summary to end at, so it is removed, and the range without
  // a start gives all that remain.
  store.removeMessage(id, 'a');
  expect([store.summary(id), uncovered()]).toEqual([undefined, ['c']]);
});

test('a store of the first version keeps its messages and gets the column for the model', () => {
  const { id } = create();
  user(id, 'msg_1');
  store.close();
  // Opened without SessionStore, which would bring the layout up to date at once. Dropping the
  // column and setting the version back makes the file look as the first step alone leaves it.
  const file = new Database(join(folder, 'sessions.db'), []);
  file.execute('ALTER TABLE message DROP COLUMN model_data; PRAGMA user_version = 1');
  file.close();

  store = new SessionStore(join(folder, 'sessions.db'));
  expect(store.messages(id)).toMatchObject([{ parts: [{ text: 'msg_1' }] }]);
  store.setModelData(id, 'msg_1', { broken: true });
  expect(store.modelData(id, 'msg_1')).toEqual({ broken: true });
});

test.each(['a new file', 'a file of an earlier version'])(
  '%s keeps neither text nor size of a deleted session',
  async (kind) => {
    const path = join(folder, 'sessions.db');
    if (kind !== 'a new file') {
      store.close();
      const file = new Database(path, ['secure_delete = OFF', 'auto_vacuum = NONE']);
      // A file that already has tables changes its auto_vacuum mode only when it is rewritten.
      // After this, the store's own INCREMENTAL setting has no effect on it, and freeing space has
      // to go through the full rewrite.
      file.execute('VACUUM');
      file.close();
      store = new SessionStore(path);
    }
    const { id: kept } = create();
    user(kept, 'msg_kept', 'KEPT');
    const { id } = create();
    // This is about 2.9 MB of text, far above the limit of 300,000 bytes checked below.
    for (let part = 0; part < 300; part += 1) user(id, `msg_${part}`, `SECRET ${part}`.repeat(1000));
    store.delete(id);

    // The folder is read anew on each call, so that the write-ahead log next to the database
    // counts too, in size and in content.
    const files = () => readdirSync(folder).map((name) => join(folder, name));
    // Deleting only schedules the release, so the files shrink some time later. No run was opened
    // here, which is why the old file may be rewritten without waiting.
    await vi.waitFor(() => expect(files().reduce((sum, file) => sum + statSync(file).size, 0)).toBeLessThan(300_000));
    expect(files().filter((file) => readFileSync(file).includes('SECRET'))).toEqual([]);
    expect(store.messages(kept)).toMatchObject([{ parts: [{ text: 'KEPT' }] }]);
  },
);

test.each(['session', 'session_listed', 'message', 'part'])('a file with a damaged "%s" begins anew', (name) => {
  const path = join(folder, 'sessions.db');
  for (let made = 0; made < 50; made += 1) user(create().id, 'msg');
  // Closing the last connection moves the write-ahead log into the main file, where the page is
  // then overwritten.
  store.close();
  overwritePage(path, (file) => {
    const { rootpage } = file.prepare('SELECT rootpage FROM sqlite_master WHERE name = ?').get(name) ?? {};
    // SQLite numbers its pages from 1, and overwritePage counts them from 0.
    return Number(rootpage) - 1;
  });
  const aside: string[] = [];

  store = openOrBeginAnew(path, () => new SessionStore(path), { databaseSetAside: (copy) => void aside.push(copy) });

  // The new store is empty, and the damaged file still exists under the path that was reported.
  expect([store.list(workspace.id, {}), aside.map(existsSync)]).toEqual([[], [true]]);
  user(create().id, 'msg');
});

test('a run whose messages are on a damaged page is closed too, and does not keep the server from starting', () => {
  const path = join(folder, 'sessions.db');
  const [lost = '', kept = ''] = [create().id, create().id];
  for (const id of [lost, kept]) {
    store.openRun(id, { agent: 'velmor' });
    user(id, 'msg_1');
    assistant(id, 'msg_2', 'msg_1');
  }
  for (let part = 0; part < 50; part += 1) {
    // Each text fills half a page, so the parts spread over many pages, and damage to one of them
    // leaves the rows of the other session readable.
    const text = `LOST ${part};`.padEnd(PAGE_BYTES / 2);
    store.putPart(lost, { id: `prt_${part}`, messageID: 'msg_2', sessionID: lost, type: 'text', text });
  }
  store.close();
  // The byte offset of one text, divided by the page size and rounded down, is the index of the
  // page that holds it.
  overwritePage(path, () => Math.floor(readFileSync(path).indexOf('LOST 20;') / PAGE_BYTES));

  store = new SessionStore(path);
  // Reading the messages of the lost session throws, which undoes its transaction, and the run is
  // then closed without touching them. Both runs count.
  expect(settleInterruptedRuns(store)).toBe(2);
  expect([lost, kept].map((id) => store.session(id)?.outcome)).toEqual(['interrupted', 'interrupted']);
  // The other session went the normal way, so its open answer was closed with an error as well.
  expect(store.message(kept, 'msg_2')).toMatchObject({ info: { error: { name: 'MessageAbortedError' } } });
});
