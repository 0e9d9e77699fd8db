/*
 * Checks what a run leaves behind: file diffs on the answers, the list of artifacts, and a
 * repaired widget text. Apart from the first test, which calls the diff reader directly, each one
 * opens a scripted session, feeds it events or status changes, and reads the session state or the
 * shared artifact store. Most sessions open as busy, because ending the run is what triggers the
 * work under test.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { expect, it, vi } from 'vitest';
import { success } from '../../../../shell/testing/test-host.ts';
import { artifactStore } from '../../artifacts/artifact-store.ts';
import { testArtifact } from '../../artifacts/testing/test-artifact.ts';
import {
  answer,
  holdNext,
  openSession,
  scriptedRuntime,
  settle,
  snapshot,
  textPart,
  user,
} from '../testing/scripted-session.ts';
import { buildSessionDiffEntries } from './turn-diff.ts';

/**
 * The path doubles as the part id, so two writes in one message need different paths.
 */
const write = (messageID: string, filePath: string) => ({
  id: filePath,
  messageID,
  sessionID: 'A',
  type: 'tool',
  tool: 'write',
  state: { input: { filePath }, output: '' },
});
/**
 * The set is read at each request, so a test can delete a file later by changing the set.
 */
const disk = (files: Set<unknown>) => ({
  'fileOps:info': (params: unknown) => success({ isFile: files.has(fieldsOf(params).filePath) }),
});
const listed = () => artifactStore.getBySession('A').map(({ path }) => path);

it('reads diffs: inside the root only, deletions, and long texts cut', () => {
  const long = 'x'.repeat(70_000);
  // The first three entries yield nothing: one lies outside the root, one is the root itself and
  // one has no path. The fourth is already relative and counts as deleted because its "after" is
  // null.
  const raw = [
    { file: '/elsewhere/a' },
    { file: '/work' },
    {},
    { path: 'gone', before: 'old', after: null, deletions: 1 },
    { file: '/work/big', patch: long, before: 'a', after: 'b', additions: Number.NaN },
  ];
  // The big file's short "before" and "after" are blanked too, since its patch alone exceeds the
  // limit. Its NaN count becomes 0.
  expect(buildSessionDiffEntries(raw, '/work')).toEqual([
    { path: 'gone', deleted: true, additions: 0, deletions: 1, before: 'old', after: '', truncated: false },
    {
      path: 'big',
      patch: long.slice(0, 65_536),
      deleted: false,
      additions: 0,
      deletions: 0,
      before: '',
      after: '',
      truncated: true,
    },
  ]);
});

it("lists a running turn's files only at its end, with the turn's diff, and forgets them on leaving", async () => {
  const messages = [
    user('u1'),
    answer('a1', [write('a1', '/work/old')]),
    user('u2', 3),
    answer('a2', [write('a2', '/work/new'), write('a2', '/work/removed')], { time: { created: 4 } }),
  ];
  const session = await openSession(snapshot('busy', messages), disk(new Set(['/work/old', '/work/new', '/work/c'])));
  // The session is busy, so only messages before u2 count, although the new file is already on
  // disk.
  expect(listed()).toEqual(['old']);

  // Only an "after" text is given, so the file reaches the list through the diff and not through a
  // tool call.
  session.client.getSessionDiff.mockResolvedValue([{ file: '/work/c', after: 'text' }]);
  await session.idle();
  await session.emit('session.idle');
  // The run's end is signalled twice, by status and by event, but the diff is requested once.
  expect(session.client.getSessionDiff.mock.calls).toEqual([['ws', 'A', { messageID: 'u2' }]]);
  expect(session.state().messages[3]?.parts[2]).toMatchObject({ id: 'a2:session-diff', diffs: [{ path: 'c' }] });
  // The removed file was written by a tool call but is not on the fake disk, so the check drops
  // it.
  expect(listed()).toEqual(['new', 'c', 'old']);

  await session.select(null);
  // Leaving closes the session's store, and its abort listener clears the artifacts.
  expect(artifactStore.getState()).toEqual({ sessions: {}, messageArtifacts: {} });
});

it('attaches an announced diff without asking', async () => {
  const session = await openSession(snapshot('busy', [user('u'), answer('a')]));
  // The diff waits in memory until the run ends. As it is not empty then, the server is not asked.
  await session.emit('session.diff', { diff: [{ file: '/work/announced' }] });
  await session.idle();
  expect(session.client.getSessionDiff).not.toHaveBeenCalled();
  expect(session.state().messages[1]?.parts).toMatchObject([{ diffs: [{ path: 'announced' }] }]);
});

it("attaches a turn's diff also when a queued prompt follows at once", async () => {
  const session = await openSession(snapshot('busy', [user('u'), answer('a')]));
  // Keeps the diff request open until give is called, so the next prompt is sent while the first
  // turn's diff is still loading.
  const give = holdNext(session.client.getSessionDiff);
  await session.emit('session.status', { status: { type: 'idle' } });
  await session.send();
  await session.emit('session.idle');
  expect(session.client.getSessionDiff.mock.calls).toEqual([['ws', 'A', { messageID: 'u' }]]);
  await give([{ file: '/work/first' }]);
  // The target answer was chosen before the request, so the late diff still lands on it.
  expect(session.state().messages[1]?.parts).toMatchObject([{ diffs: [{ path: 'first' }] }]);
});

it('gives each turn of an opened session its own changes, and keeps them over a reload', async () => {
  // The parentID ties an answer to its prompt; restoring diffs looks answers up by it.
  const turn = (id: string, created: number) => [
    user(`u${id}`, created),
    answer(`a${id}`, [], { parentID: `u${id}`, time: { created: created + 1 } }),
  ];
  const session = scriptedRuntime();
  session.client.getSessionSnapshot.mockResolvedValue(
    snapshot(
      'busy',
      [1, 3, 5].flatMap((at) => turn(`${at}`, at)),
    ),
  );
  // Turn u3 is left out, so its answer must stay without a diff.
  session.client.getTurnsWithChanges.mockResolvedValue(['u1', 'u5']);
  // The requested id becomes part of the path, so a diff attached to the wrong turn would show.
  session.client.getSessionDiff.mockImplementation(async (...parameters) => [
    { file: `/work/of-${fieldsOf(parameters[2]).messageID}` },
  ]);
  await session.select('A');
  const changes = () =>
    session.state().messages.flatMap(({ parts }) => parts.flatMap((part) => fieldsOf(part).diffs ?? []));
  // The last turn still runs.
  expect(changes()).toMatchObject([{ path: 'of-u1' }]);
  const shown = session.state().messages[1];
  expect(shown?.info.id).toBe('a1');

  await session.idle();
  expect(changes()).toMatchObject([{ path: 'of-u1' }, { path: 'of-u5' }]);
  await session.refresh();
  // Compared by identity: the reload must keep the very same message object, not an equal copy.
  expect(session.state().messages[1]).toBe(shown);
  // One request for u1 on opening and one for u5 when its run ended. The reload adds none, because
  // answers that already carry a diff are skipped.
  expect(session.client.getSessionDiff).toHaveBeenCalledTimes(2);
});

it('shows one diff in a turn that was reloaded while it ran', async () => {
  const later = (id: string, created: number) => answer(id, [], { time: { created } });
  const session = await openSession(snapshot('busy', [user('u1'), answer('a1'), user('u2', 3), later('a2', 4)]));
  session.client.getSessionDiff.mockResolvedValue([{ file: '/work/first' }]);
  await session.refresh();
  await settle();
  await session.emit('message.updated', later('a3', 5));
  session.client.getSessionDiff.mockResolvedValue([{ file: '/work/second' }]);
  await session.idle();
  const parts = session.state().messages.flatMap((message) => message.parts);
  // The final diff goes to the newest answer, a3. A diff attached to a2 during the reload would
  // remain beside it and make two.
  expect(parts.filter(({ type }) => type === 'session-diff')).toMatchObject([
    { messageID: 'a3', diffs: [{ path: 'second' }] },
  ]);
});

it("keeps the user's board through runs, reloads and switches, until its file is gone", async () => {
  const files = new Set(['/work/plan.vboard']);
  const session = await openSession(snapshot('busy'), disk(files));
  // No message mentions this file, so it could not be derived again if clearing the session's
  // artifacts dropped it.
  artifactStore.upsert('A', [testArtifact('plan.vboard', { source: 'user-created' })], 1);
  await session.idle();
  await session.select('B');
  await session.select('A');
  expect(listed()).toEqual(['plan.vboard']);
  // Emptying the shared set deletes the file on the fake disk; the entry goes at the next check.
  files.clear();
  await session.busy();
  await session.idle();
  expect(listed()).toEqual([]);
});

it('reloads an answer whose widget arrived broken', async () => {
  const fenced = (body: string) => `\`\`\`visual_widget\n${body}\n\`\`\``;
  const valid = fenced(JSON.stringify({ title: 'Dot', content: '<svg viewBox="0 0 1 1"><circle r="1"/></svg>' }));
  // The fence is closed but the JSON inside breaks off, which makes the widget invalid.
  const session = await openSession(snapshot('busy', [user('u'), answer('a', [textPart('a', fenced('{"tit'))])]));
  session.client.getSessionMessage.mockResolvedValue(answer('a', [textPart('a', valid)]));
  await session.idle();
  // The end of the run does not wait for the repair, so the test has to poll for the text.
  await vi.waitFor(() => expect(session.texts()).toEqual(['u', valid]));
});
