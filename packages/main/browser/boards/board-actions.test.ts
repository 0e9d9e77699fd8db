/*
 * Checks the board actions against real files, mostly by sending them through the dispatcher as a
 * caller does. Each test gets a new folder from newBoard, with a board at revision 1 and helpers
 * that are bound to its path. Many tests then damage, move, link or lock the file by hand and
 * compare the answer with what is on disk. A few call the functions for documents, images and
 * locks directly, where the way through an action would add nothing.
 */
import { execFileSync, spawn } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import type { ActionsOf } from '@velmor/shared/actions/action';
import type { BoardActions, BoardOperation, BoardWriteResult } from '@velmor/shared/actions/board';
import type { BoardActor, BoardDocument } from '@velmor/shared/board-document';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { AWKWARD_NAMES, testFolder } from '../../core/testing/test-folder.ts';
import { registerBoardActions } from './board-actions.ts';
import { commitBoard, createBoardElement, createEmptyBoard } from './board-document.ts';
import { readBoardFile } from './board-file.ts';
import { embedImage } from './board-images.ts';
import { withBoardLock } from './board-lock.ts';
import { BoardService } from './board-service.ts';
import { UnsavedBoards } from './unsaved-boards.ts';

/**
 * Only the log is a mock; the service and the files are real. The helpers read the file anew at
 * each use, so a test may change it by hand between two calls and still get current values.
 */
async function newBoard(name = 'plan.vboard') {
  const folder = testFolder();
  const path = join(folder, name);
  const actions = new ActionDispatcher();
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn(), debug: vi.fn() };
  const spareFolder = testFolder();
  registerBoardActions(actions, {
    boards: new BoardService(),
    unsavedBoards: new UnsavedBoards(() => {}),
    // Names the folder only while it is missing, which is how the actions learn that a project is
    // away.
    awayFolderOf: async () => (existsSync(folder) ? null : folder),
    spareFolder,
    log,
  });
  // The dispatcher returns a list of answers, and the single handler's is the first. The path can
  // be replaced by one in the params.
  const ask = async (action: ActionsOf<BoardActions, 'request'>, params: object = {}) =>
    (await actions.emitWithReturn(action, { path, ...params } as never))[0];
  // A refusal carries its payload in the same place as a result, so tests read codes and messages
  // through this too.
  const data = async <Data = BoardWriteResult>(action: ActionsOf<BoardActions, 'request'>, params?: object) =>
    (await ask(action, params))?.data as Data;
  // Gives a new object each time, which a test may change without touching the file or another
  // copy.
  const stored = (): BoardDocument => JSON.parse(readFileSync(path, 'utf8'));
  // Good for one change only: at revision 3 it gives "op3" on top of 3, and once that is stored
  // both are out of date.
  const next = () => ({ operationId: `op${stored().revision}`, baseRevision: stored().revision });
  // The actor matters: labels that an agent adds are measured and laid out, while those of a user
  // are left to the editor.
  const apply = (operations: BoardOperation[], type: BoardActor['type'] = 'agent') =>
    data('board:apply', { ...next(), operations, actor: { type } });
  // Finds deleted elements as well, since they stay in the file with isDeleted set.
  const element = (id: string) => stored().canvas.document.elements.find((each) => each.id === id);
  // The blank title makes the creation fall back to the default one.
  await ask('board:create', { title: '  ', context: { sessionId: 's' } });
  return { folder, spareFolder, path, log, ask, data, stored, next, apply, element };
}

test('a new board is a private file that a second creation replaces only when told to', async () => {
  const { folder, path, log, ask, stored } = await newBoard();
  const first = stored();
  expect(first).toMatchObject({ revision: 1, metadata: { title: '未命名画板', context: { sessionId: 's' } } });
  // Fixes the exact form of the file: indented by two spaces, with a line break at the end.
  expect(readFileSync(path, 'utf8')).toBe(`${JSON.stringify(first, null, 2)}\n`);
  // The mask leaves the permission bits: only the owner may read and write. The listing also
  // proves that no lock or temporary file is left behind.
  expect([statSync(path).mode & 0o777, readdirSync(folder)]).toEqual([0o600, ['plan.vboard']]);

  const message = `board already exists: ${path}`;
  const payload = { type: 'vboard_error', code: 'BOARD_EXISTS', message, retryable: false };
  // A refusal arrives as an ordinary answer with code 409, not as a rejected promise, and repeats
  // the message of its payload.
  expect(await ask('board:create', { title: 'B' })).toEqual({ code: 409, data: payload, msg: message, noError: true });
  expect(log.error.mock.calls).toEqual([['[BoardBridge]', payload]]);
  expect(stored()).toEqual(first);
  await ask('board:create', { title: 'B', overwrite: true });
  // Overwriting makes another board with its own id, not a new revision of the first.
  expect(stored().boardId).not.toBe(first.boardId);
});

// The names get the ending of a board, since a path with another ending is refused. The last one
// is in capitals, so the check of the ending must ignore case.
test.for([...AWKWARD_NAMES.map((name) => name.replace('.txt', '.vboard')), 'LOUD.VBOARD'])(
  'a board named %j is changed and copied',
  async (name) => {
    const { folder, apply, data, stored } = await newBoard(name);
    await apply([{ type: 'set_title', title: ' New ' }]);
    const copy = await data<{ path: string }>('board:createRecoveryCopy');
    // The copy gets the time in its name, before the ending, with hyphens where a time has colons
    // and a dot. Without that part, the name must be the board's own, character for character.
    expect(copy.path.replace(/\.recovery-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z/, '')).toBe(join(folder, name));
    expect(JSON.parse(readFileSync(copy.path, 'utf8'))).toEqual(stored());
    expect(stored().metadata.title).toBe('New');
  },
);

describe('reading', () => {
  // Each row below spoils one thing in this board, so a refusal can have only that cause.
  const valid = createEmptyBoard({ title: 'A' });
  // Replaces whole top-level fields without merging what is in them. A field set to undefined
  // disappears from the JSON.
  const changed = (fields: object) => JSON.stringify({ ...valid, ...fields });
  const canvas = (fields: object) => changed({ canvas: { ...valid.canvas, ...fields } });

  // A row holds the content of the file, the code and a part of the message. The second one is cut
  // off after 200 characters, as a writer that stopped halfway would leave it.
  test.for([
    ['', 'INVALID_VBOARD', 'invalid JSON in board: '],
    [changed({}).slice(0, 200), 'INVALID_VBOARD', 'invalid JSON in board: '],
    ['null', 'INVALID_VBOARD', 'file type must be velmor-board'],
    [changed({ schemaVersion: 2 }), 'UNSUPPORTED_SCHEMA', 'unsupported vboard schema: 2'],
    [changed({ revision: 0 }), 'INVALID_VBOARD', 'positive integer revision'],
    [changed({ revision: '3' }), 'INVALID_VBOARD', 'positive integer revision'],
    [changed({ metadata: { title: '' } }), 'INVALID_VBOARD', 'metadata.title is required'],
    [canvas({ engine: 'other' }), 'UNSUPPORTED_ENGINE', 'unsupported board engine: other'],
    [canvas({ document: { type: 'excalidraw', version: 2 } }), 'INVALID_VBOARD', 'must contain elements'],
    [changed({ extensions: { ...valid.extensions, webpages: null } }), 'INVALID_VBOARD', 'are required arrays'],
    [changed({ commit: {} }), 'INVALID_VBOARD', 'commit metadata is invalid'],
  ] as const)('refuses a damaged file, and no change overwrites it (%#)', async ([text, code, message]) => {
    const { path, data } = await newBoard();
    writeFileSync(path, text);
    const refusal = { code, message: expect.stringContaining(message), retryable: false };
    // The same refusal is expected of a write that brings a valid board. Otherwise a save would
    // wipe out content that someone could still repair by hand.
    expect(await data('board:read')).toMatchObject(refusal);
    expect(await data('board:write', { operationId: 'a', baseRevision: 1, board: valid })).toMatchObject(refusal);
    expect(readFileSync(path, 'utf8')).toBe(text);
  });

  test('refuses a pipe as a board and as a picture', async () => {
    const { folder, ask, next } = await newBoard();
    const at = (name: string) => join(folder, name);
    // Nobody writes to these pipes, so code that opened one for reading would wait without end.
    // The kind of file has to be looked at first.
    execFileSync('mkfifo', [at('pipe.vboard'), at('pipe.png')]);
    const answers = [
      await ask('board:read', { path: at('pipe.vboard') }),
      await ask('board:createRecoveryCopy', { path: at('pipe.vboard') }),
      await ask('board:importImage', { ...next(), imagePath: at('pipe.png') }),
    ];
    const refusal = expect.objectContaining({ msg: expect.stringContaining('is not a regular file') });
    expect(answers).toEqual([refusal, refusal, refusal]);
  });

  test('supplies the list of webpages, and tells a missing board from a wrong path', async () => {
    const { folder, path, data } = await newBoard();
    // The key is missing from the file, and reading has to fill in an empty list for the result to
    // equal the valid board.
    writeFileSync(path, changed({ extensions: { ...valid.extensions, webpages: undefined } }));
    expect(await data('board:read')).toEqual(valid);
    // Neither file exists, but the wrong ending is noticed first and gives the other code.
    expect(await data('board:read', { path: join(folder, 'no.vboard') })).toMatchObject({ code: 'BOARD_NOT_FOUND' });
    expect(await data('board:read', { path: join(folder, 'no.json') })).toMatchObject({ code: 'INVALID_VBOARD' });
  });
});

test('a save is stored once, and only on top of the revision that it knows', async () => {
  const { data, stored } = await newBoard();
  // Kept in a variable because it is sent twice, with the same operation id.
  const save = { operationId: 'a', baseRevision: 1, board: stored(), actor: { type: 'user' } };
  const { result } = await data('board:write', save);
  expect(result).toMatchObject({ revision: 2, commitId: stored().commit.id });
  // By now the board is at revision 2 while the save still names 1. It is answered as a duplicate
  // and not as a conflict, so the operation id must be looked up before the revisions are
  // compared.
  expect((await data('board:write', save)).result).toEqual({ ...result, duplicate: true });

  // Uses a new operation id, since the old one would be answered as a duplicate, and the current
  // revision, so that only the given fields can cause a refusal.
  const refused = (fields: object) => data('board:write', { ...save, operationId: 'b', baseRevision: 2, ...fields });
  // Both numbers are in the answer, and retryable tells the caller that a save on top of the
  // current board may succeed.
  expect(await refused({ baseRevision: 1 })).toMatchObject({
    code: 'REVISION_CONFLICT',
    message: 'board revision is 2, received 1',
    retryable: true,
    expected: 2,
    received: 1,
  });
  // The board in the save must be the one in the file, even when the revision fits.
  expect(await refused({ board: { ...save.board, boardId: 'x' } })).toMatchObject({ code: 'INVALID_VBOARD' });
  // A board without the needed parts still comes back as an answer with a code.
  expect(await refused({ board: {} })).toMatchObject({ code: 'INTERNAL_ERROR' });
  expect(await refused({ operationId: 'x'.repeat(201) })).toMatchObject({ code: 'INVALID_OPERATION' });
  expect(stored().revision).toBe(2);
});

test('a save does not replace the drawing that another git branch has under the same revision', async () => {
  const { path, data, stored, apply } = await newBoard();
  // Kept as bytes, to return the file to revision 1 exactly, as a switch of branches would.
  const common = readFileSync(path);
  await apply([{ type: 'add_text', id: 'mine', text: 'mine' }]);
  const open = stored();
  // From here the file takes another way to revision 2, so two different drawings have the same
  // number.
  writeFileSync(path, common);
  await apply([{ type: 'add_text', id: 'theirs', text: 'theirs' }]);

  const save = { operationId: 'a', baseRevision: 2, board: open };
  // The numbers agree, so a comparison of revisions alone would accept this save and lose the
  // other drawing.
  expect(await data('board:write', save)).toMatchObject({ code: 'REVISION_CONFLICT', retryable: true });
  expect(stored().canvas.document.elements).toMatchObject([{ id: 'theirs' }]);
});

test('a save needs only the data of new pictures, and only pictures that are unknown are sent to the editor', async () => {
  const { path, data, stored } = await newBoard();
  // The data follows the second argument; an empty one is passed on as it is, which gives a
  // picture without its data.
  const picture = (id: string, text = id) => ({
    id,
    mimeType: 'image/png',
    dataURL: text && `data:${text}`,
    created: 0,
  });
  // The current board with its files swapped. Everything else stays as stored, so the saves below
  // differ in their pictures alone.
  const withFiles = (files: object) => {
    const board = stored();
    Object.assign(board.canvas.document, { files });
    return board;
  };
  writeFileSync(path, JSON.stringify(withFiles({ old: picture('old'), gone: picture('gone') })));
  const save = (files: object) => data('board:write', { operationId: 'a', baseRevision: 1, board: withFiles(files) });

  // The data of "old" is missing and has to be taken from the file, while "next" brings its own.
  // The picture "gone" is not in the save and has to leave the file.
  const { board } = await save({ old: picture('old', ''), next: picture('next') });
  const both = { old: picture('old'), next: picture('next') };
  const onlyNext = { old: picture('old', ''), next: picture('next') };
  // The answer leaves out the data that the editor did not send, but the file must hold both
  // pictures in full.
  expect([board.canvas.document.files, stored().canvas.document.files]).toEqual([onlyNext, both]);
  // The editor says which pictures it has, and gets the others with their data. Naming one that
  // the board no longer has does no harm.
  const read = await data<BoardDocument>('board:read', { knownFiles: ['old', 'gone'] });
  expect(read.canvas.document.files).toEqual(onlyNext);

  // Somebody has taken the picture out of the file by hand.
  writeFileSync(path, JSON.stringify({ ...withFiles({}), revision: 1 }));
  // Neither the file nor the save has the data of this picture now. The revision fits, but storing
  // the save would leave an element without its image, so it is refused like a conflict.
  expect(
    await data('board:write', { operationId: 'b', baseRevision: 1, board: withFiles({ old: picture('old', '') }) }),
  ).toMatchObject({ code: 'REVISION_CONFLICT' });
  expect(stored().canvas.document.files).toEqual({});
});

test('a commit remembers the last 50 operations, each once', () => {
  let board = createEmptyBoard({ title: 'A' });
  // The ids 0 to 50 are one more than the list holds, so 0 drops out. Then 7 comes again: it moves
  // to the front without a second entry, which leaves 7, 50, 49 and so on down to 1.
  for (const id of [...Array(51).keys(), 7]) board = commitBoard(board, undefined, 2, 'commit', String(id));
  const ids = board.commit.recentOperationIds;
  expect([ids.length, new Set(ids).size, ids[0], ids[1], ids.at(-1)]).toEqual([50, 50, '7', '50', '1']);
});

test('a saved board keeps its mode', async () => {
  const { path, apply } = await newBoard();
  // Differs from the mode of a new board, so a save that put a fresh file in place without
  // restoring the mode would be noticed.
  chmodSync(path, 0o664);
  await apply([{ type: 'set_title', title: 'A' }]);
  expect(statSync(path).mode & 0o777).toBe(0o664);
});

// The test plays the writer: it holds the lock, leaves the file incomplete, starts a read and
// completes the file. The read must give the whole board, although its first look found half of
// one.
test('a board of which a writer has written only a part is read when the writer is done', async () => {
  const { path, data, stored } = await newBoard();
  const [text, board] = [readFileSync(path, 'utf8'), stored()];
  const { answer } = await withBoardLock(path, async () => {
    writeFileSync(path, text.slice(0, 200));
    // Started but not awaited, because it cannot finish before this function has completed the
    // file.
    const reading = data('board:read');
    // Takes as long as the first attempt of the other.
    await expect(readBoardFile(path)).rejects.toThrow('invalid JSON');
    writeFileSync(path, text);
    // Wrapped in an object on purpose. An async function that returned the promise itself would
    // wait for it before giving up the lock, and the read is waiting for the writer to be done.
    return { answer: reading };
  });
  expect(await answer).toEqual(board);
});

test('a board that a crash has left half written names the file with its former content', async () => {
  const { folder, path, data } = await newBoard();
  const whole = readFileSync(path, 'utf8');
  // Has a fitting name but is no board, so the message must not point to it.
  writeFileSync(join(folder, '.before-change-another'), 'notes');
  writeFileSync(join(folder, '.before-change-board'), whole);
  writeFileSync(path, whole.slice(0, 200));
  // Names the other file, whose content is a whole board. The read still fails: the user is told
  // where the content is, and nothing is restored without them.
  const message = expect.stringContaining(join(folder, '.before-change-board'));
  expect(await data('board:read')).toMatchObject({ code: 'INVALID_VBOARD', message });
});

test('a damaged board is reported also when a pipe has the name of a file with former content', async () => {
  const { folder, path } = await newBoard();
  const [whole, pipe] = [join(folder, 'whole'), join(folder, 'pipe')];
  // Moves the good board aside. A damaged one takes its place below.
  renameSync(path, whole);
  execFileSync('mkfifo', [pipe]);
  // A program that did read the pipe would get the former content from it.
  const writer = spawn('cp', [whole, pipe]);
  onTestFinished(() => void writer.kill());
  // The name fits the pattern, but the link leads to a pipe, so a check of the name alone would
  // not be enough.
  symlinkSync(pipe, join(folder, '.before-change-1'));
  // Cuts off the last brace and the line break, which is all it takes to make the JSON invalid.
  writeFileSync(path, readFileSync(whole, 'utf8').slice(0, -2));
  // The message is compared as a whole: an added hint at former content would mean that the pipe
  // had been read.
  await expect(readBoardFile(path)).rejects.toMatchObject({ message: `invalid JSON in board: ${path}` });
});

test("another writer's lock is respected until it is stale", async () => {
  const { folder, path, apply } = await newBoard();
  // Sets the time of the last change of the lock. A negative age lies in the future.
  const age = (seconds: number) => utimesSync(`${path}.lock`, new Date(), new Date(Date.now() - seconds * 1000));
  const change = () => apply([{ type: 'set_title', title: 'B' }]);
  writeFileSync(`${path}.lock`, '');
  // A lock from ten minutes ahead, as after a clock was set back, counts as held and not as stale.
  age(-600);
  expect(await change()).toMatchObject({ code: 'BOARD_BUSY', retryable: true, retryAfterMs: 300 });
  age(16);
  // Revision 2 shows that the refused attempt before it stored nothing.
  expect((await change()).result.revision).toBe(2);
  // The stale lock was removed, and the new one was given up after the change.
  expect(readdirSync(folder)).toEqual(['plan.vboard']);
});

test('a picture that would make the board too large is refused, and deleted pictures make room for it', () => {
  const board = createEmptyBoard({ title: 'A' });
  const scene = board.canvas.document;
  const add = (id: string, megabytes: number) => {
    // Only the length of the data matters here, so no real picture is needed.
    const image = { mimeType: 'image/png', dataURL: 'x'.repeat(megabytes * 1_000_000) };
    embedImage(board, id, image, { operationId: id, imagePath: '/a.png' });
  };
  add('old', 85);
  // 85 and 6 million characters together are over the limit, though either fits alone.
  expect(() => add('next', 6)).toThrow('the board is full');
  // The elements stay in the list and are only marked. Their picture must no longer count, and its
  // data is dropped when the next one is added.
  for (const element of scene.elements) element.isDeleted = true;
  add('next', 6);
  expect(Object.keys(scene.files)).toEqual(['next']);
});

test('a board that would be too large to be opened again is not stored', async () => {
  const { path, data, stored } = await newBoard();
  const before = stored();
  // Each of these characters takes three bytes in UTF-8, so the text is 102 million bytes but only
  // 34 million characters. A limit that counted characters would let it through.
  const context = { text: '画'.repeat(34_000_000) };
  const refusal = { code: 'IMAGE_TOO_LARGE', message: expect.stringContaining('the board is full') };
  // The creation is allowed to overwrite, so the size must be checked before the present board is
  // touched.
  expect(await data('board:create', { path, title: 'B', overwrite: true, context })).toMatchObject(refusal);
  expect(stored()).toEqual(before);
});

test('a recovery snapshot replaces an earlier one of its board, and no other file', async () => {
  const { folder, data, stored } = await newBoard();
  const keep = (earlier?: string) =>
    data<{ path: string }>('board:writeRecoverySnapshot', { board: stored(), earlier });
  const { path } = await keep();
  // The path of the earlier snapshot is used again, so repeated snapshots do not pile up.
  expect(await keep(path)).toEqual({ path });
  // The board itself is given as the earlier snapshot and must survive.
  await keep(join(folder, 'plan.vboard'));
  // Begins like the name of a snapshot but climbs out of the folder. A check of the beginning
  // alone would write or delete a file elsewhere.
  await keep(join(folder, 'plan.recovery-/../../away.vboard'));
  // Everything in the folder is either the board or a snapshot of it, with no temporary file among
  // them.
  expect(readdirSync(folder).every((name) => /^plan\.(?:recovery-[^.]+\.)?vboard$/.test(name))).toBe(true);
  expect(existsSync(join(folder, '..', 'away.vboard'))).toBe(false);
});

test('finds the newest edits that a board lacks, beside it or elsewhere', async () => {
  const { path, spareFolder, data, stored, apply } = await newBoard();
  const find = async () => (await data<{ path: string }>('board:findRecoverySnapshot')).path;
  // Writes a snapshot that has one element more than the given board, by default the stored one.
  // The board in the file does not change, so it lacks that element.
  const keep = async (file: string, id: string, board = stored()) => {
    board.canvas.document.elements.push(createBoardElement(id, 'rectangle', 0, 0));
    // The entries are evaluated in order, so the time is taken after the copy has been written.
    // Waiting for a later millisecond then gives the next copy another time in its name.
    const [copy, start] = [
      await data<{ path: string }>('board:writeRecoverySnapshot', { path: file, board }),
      Date.now(),
    ];
    // The next one needs a name of its own.
    await vi.waitUntil(() => Date.now() > start);
    return copy.path;
  };
  const elsewhere = await keep(join(spareFolder, 'plan.vboard'), 'a');
  // Newer and under the same file name, but of a board with another id, so it must not be offered.
  await keep(join(spareFolder, 'plan.vboard'), 'a', createEmptyBoard({ title: "Another project's" }));
  expect(await find()).toBe(elsewhere);
  const beside = await keep(path, 'b');
  // A save that was running meanwhile.
  await apply([{ type: 'set_title', title: 'Later' }]);
  // The board has been changed since the copy, but it still lacks element b, so the copy remains
  // worth offering.
  expect(await find()).toBe(beside);
  // Now the board has an element b. The copy beside it offers nothing new, and the search falls
  // back to the older one, which holds a.
  await apply([{ type: 'add_shape', id: 'b' }]);
  expect(await find()).toBe(elsewhere);

  // The user has gone on without a copy only when the later change is theirs.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 120_000 });
  onTestFinished(() => void vi.useRealTimers());
  // The rows build on one another. Changes by an agent leave the copy on offer, one by the user
  // ends that, and a further one by an agent does not bring it back.
  for (const [by, found] of [
    ['agent', elsewhere],
    ['agent', elsewhere],
    ['user', null],
    ['agent', null],
  ] as const) {
    // Without an id each call adds another shape, and none of them is the missing element a.
    await apply([{ type: 'add_shape' }], by);
    expect(await find()).toBe(found);
  }
});

test('when its folder cannot be written, the last edits of a board go elsewhere', async () => {
  const { folder, spareFolder, data, stored } = await newBoard();
  const board = stored();
  // Tests may run as root, who may write to a read-only folder.
  const path = join(folder, 'plan.vboard/plan.vboard');
  const keep = (earlier?: string) => data<{ path: string }>('board:writeRecoverySnapshot', { path, board, earlier });
  const copy = await keep();
  // The earlier copy is in the spare folder and not beside the board, and it is replaced there
  // just the same.
  expect(await keep(copy.path)).toEqual(copy);
  expect(copy.path).toContain(`${spareFolder}/plan.recovery-`);
  expect(JSON.parse(readFileSync(copy.path, 'utf8'))).toEqual(board);
});

test('a board whose name is as long as the system allows is saved and copied', async () => {
  // 82 characters of three bytes, two letters and the ending make 246 + 2 + 7 = 255 bytes, the
  // usual limit for a file name. Any name made by adding to it, as for a lock or a copy, has to be
  // shortened.
  const { folder, data, stored, apply } = await newBoard(`${'画'.repeat(82)}aa.vboard`);
  await apply([{ type: 'set_title', title: 'B' }]);
  const copy = await data<{ path: string }>('board:writeRecoverySnapshot', { board: stored() });
  expect(await data('board:writeRecoverySnapshot', { board: stored(), earlier: copy.path })).toEqual(copy);
  // The board and one copy: the second snapshot took the place of the first although their names
  // had to be shortened.
  expect([stored().metadata.title, readdirSync(folder).length]).toEqual(['B', 2]);
});

test('a change of a board that was opened through a link goes to the original', async () => {
  const { folder, path, data, stored } = await newBoard();
  const link = join(folder, 'link.vboard');
  symlinkSync(path, link);
  const save = { path: link, operationId: 'a', baseRevision: 1, board: stored() };
  // The answer names the path that was asked for, so the caller does not suddenly deal with
  // another one.
  expect((await data('board:write', save)).result).toMatchObject({ path: link, revision: 2 });
  // Replacing the file at the given path would have turned the link into a board of its own and
  // left the original at revision 1.
  expect([stored().revision, lstatSync(link).isSymbolicLink()]).toEqual([2, true]);
});

test('while its folder is away, an open board does not make it anew, and the last edits go elsewhere', async () => {
  const { folder, spareFolder, ask, data, stored } = await newBoard();
  const board = stored();
  // The folder disappears as a whole, while the board is still open in an editor.
  renameSync(folder, `${folder}-away`);
  const save = await ask('board:write', { operationId: 'a', baseRevision: 1, board });
  // The save must fail rather than create the folder, since a new one would stand in the way when
  // the real one returns.
  expect(save).toMatchObject({ code: 409, data: { code: 'BOARD_NOT_FOUND' } });
  // The creation is stopped by the folder that awayFolderOf reports, and its message names that
  // folder.
  expect(await ask('board:create', { title: 'B' })).toMatchObject({ msg: `项目文件夹不存在：${folder}` });
  const { path } = await data<{ path: string }>('board:writeRecoverySnapshot', { board });
  // The folder is still missing, and the copy holds the complete board.
  expect([existsSync(folder), JSON.parse(readFileSync(path, 'utf8'))]).toEqual([false, board]);
  expect(path).toContain(`${spareFolder}/plan.recovery-`);
  renameSync(`${folder}-away`, folder);
});

describe('operations', () => {
  // Gives no y, so the vertical place comes from the default.
  const page = { type: 'add_page', pageId: 'home', name: 'Home', device: 'mobile', x: 100 };
  const card = { type: 'add_webpage', id: 'w 1', path: 'site/page.htm' };

  test('place elements by their page, and measure the text of an agent', async () => {
    const { apply, element } = await newBoard();
    // One batch, in which elements already refer to the page that its first operation adds.
    await apply([
      page,
      { type: 'add_text', id: 'title', pageId: 'home', text: 'Hello\r\nyou', role: 'heading' },
      { type: 'add_text', id: 'chinese', text: '登录页面 ok', fontSize: 20 },
      { type: 'add_shape', id: 'box', pageId: 'home', shape: 'rectangle', label: 'Login' },
      { type: 'add_shape', id: 'star', shape: 'star', label: 'x'.repeat(10) },
    ]);
    expect(element('frame_home')).toMatchObject({ type: 'frame', x: 100, y: 80, width: 390, height: 844 });
    // Placed 32 inside the page in both directions. Five characters of 28 * 0.6 = 16.8 are 84
    // wide, and two lines of 28 * 1.4 = 39.2 are 78.4 high, so the Windows line break counts once.
    expect(element('title')).toMatchObject({ x: 132, y: 112, fontSize: 28, width: 84, height: expect.closeTo(78.4) });
    // Chinese characters are as wide as the font size of 20, while the blank and the two Latin
    // letters take 12 each.
    expect(element('chinese')?.width).toBe(4 * 20 + 3 * 12);
    expect(element('box')).toMatchObject({ x: 132, y: 180, width: 180, boundElements: [{ id: 'box_label' }] });
    // Five letters of 9.6 make 48, centred in the box: 132 + (180 - 48) / 2 = 198 and 180 + (80 -
    // 22.4) / 2 = 208.8.
    expect(element('box_label')).toMatchObject({ x: 198, y: 208.8, width: 48, height: 22.4, containerId: 'box' });
    // An unknown shape becomes a diamond. Ten letters of 9.6 are 96, with 10 on each side 116, and
    // a diamond needs twice that: 232. One line does not need more than the default height.
    expect(element('star')).toMatchObject({ type: 'diamond', width: 232, height: 80 });

    // The version in the patch is ignored, and the element's own goes up by one. Two letters would
    // be 33.6 wide, but a text is at least 40.
    await apply([{ type: 'update_element', id: 'title', patch: { text: 'Hi', version: 99 } }]);
    expect(element('title')).toMatchObject({ originalText: 'Hi', width: 40, version: 2 });
    await apply([{ type: 'add_shape', id: 'own', label: 'Mine' }], 'user');
    // The label of a user's shape stays a field of the shape, and no text element is made for it.
    expect([element('own')?.label, element('own_label')]).toEqual(['Mine', undefined]);
  });

  test('keep the records of prototypes, interactions and cards in step with their elements', async () => {
    const { apply, element, stored } = await newBoard();
    const attach = (path: string) => ({ type: 'attach_prototype', pageId: 'home', id: 'p', path });
    const connect = { type: 'connect', id: 'i', fromPageId: 'home', toPageId: 'home' };
    // Both attachments have the same id and page, so the second replaces the first. Its path is
    // trimmed, and its ending is accepted in capitals.
    await apply([page, attach('a.html'), attach(' b.HTM '), connect, card]);
    expect(stored().extensions).toMatchObject({
      prototypes: [{ id: 'p', pageId: 'home', type: 'html', path: 'b.HTM' }],
      interactions: [{ id: 'i', sourcePageId: 'home', targetPageId: 'home', trigger: 'click' }],
      webpages: [{ id: 'w 1', elementId: 'w 1', labelElementId: 'w 1_label', type: 'html', path: 'site/page.htm' }],
    });
    expect(element('frame_home')).toMatchObject({ prototypePath: 'b.HTM', prototypeTitle: null });
    // Without a title the card shows the name of the file. The blank in the id is encoded in the
    // link.
    expect(element('w 1_label')).toMatchObject({ text: 'page.htm', link: expect.stringMatching(/\/webpage\/w%201$/) });

    // Deleting the label alone is enough to delete the card and its record, since the two elements
    // stand for one webpage.
    await apply([
      { type: 'detach_prototype', pageId: 'home' },
      { type: 'delete_element', id: 'w 1_label' },
    ]);
    expect(stored().extensions).toMatchObject({ prototypes: [], webpages: [] });
    // The frame keeps its field with null, and the deleted card is still in the file but marked.
    expect([element('frame_home')?.prototypeId, element('w 1')?.isDeleted]).toEqual([null, true]);
  });

  // Each operation follows a valid page and card in the same batch, so the first rows fail on what
  // the batch itself has just added. A Windows drive counts as an absolute path. The name
  // "constructor" exists on every plain object, so a careless lookup by type would find something
  // there.
  test.for<[BoardOperation, string]>([
    [page, 'page already exists: home'],
    [card, 'webpage already exists: w 1'],
    [{ ...card, id: 'frame_home' }, 'webpage element already exists: frame_home'],
    [{ ...card, url: 'https://example.org' }, 'add_webpage requires exactly one of url or path'],
    [{ type: 'add_webpage', url: 'ftp://example.org' }, 'webpage url must be a valid http or https URL'],
    [{ type: 'add_webpage', path: 'C:\\a.html' }, 'webpage path must stay relative to the workspace'],
    [{ type: 'add_webpage', path: 'a.txt' }, 'webpage path must point to an HTML file'],
    [
      { type: 'attach_prototype', pageId: 'home', path: 'a/../../b.html' },
      'prototype path must stay relative to the workspace',
    ],
    [{ type: 'detach_prototype', pageId: 'x' }, 'page not found: x'],
    [{ type: 'connect', fromPageId: 'home', toPageId: 'x' }, 'connect references an unknown page'],
    [{ type: 'remove_webpage', id: 'x' }, 'webpage not found: x'],
    [{ type: 'update_element', id: 'x' }, 'element not found: x'],
    [{ type: 'set_title', title: ' ' }, 'title cannot be empty'],
    [{ type: 'constructor' }, 'unsupported operation: constructor'],
  ])('store nothing of a batch that ends with %j', async ([operation, message]) => {
    const { apply, stored } = await newBoard();
    const before = stored();
    expect(await apply([page, card, operation])).toMatchObject({ code: 'INVALID_OPERATION', message });
    // The two valid operations before the bad one have left no trace, not even a new revision.
    expect(stored()).toEqual(before);
  });

  test.for([0, 201])('come as 1 to 200, not as %i', async (count) => {
    const { apply } = await newBoard();
    // The second copy of the page would fail as a duplicate, so this message shows that the count
    // is checked before any operation runs.
    expect(await apply(Array(count).fill(page))).toMatchObject({ message: 'operations must contain 1 to 200 items' });
  });
});

test('an image is embedded once, if it is of a known type and small enough', async () => {
  const { folder, data, next, stored } = await newBoard();
  // The default is worked out at each call, so every import without a change of its own gets the
  // current revision.
  const importing = (name: string, bytes: number, change = next()) => {
    // The content is nothing but zero bytes, so the type can only come from the ending of the
    // name.
    writeFileSync(join(folder, name), Buffer.alloc(bytes));
    return data('board:importImage', { ...change, imagePath: join(folder, name) });
  };
  expect(await importing('a.bmp', 3)).toMatchObject({ code: 'UNSUPPORTED_IMAGE' });
  // One byte more than 5 * 1024 * 1024.
  expect(await importing('a.png', 5_242_881)).toMatchObject({ code: 'IMAGE_TOO_LARGE' });
  const change = next();
  const { fileId = '' } = await importing('a.JPG', 3, change);
  // The same change sent again gives the same file id, and the scene below holds a single image.
  expect(await importing('a.JPG', 3, change)).toMatchObject({ fileId, result: { duplicate: true } });
  // Three zero bytes are "AAAA" in Base64. The ending in capitals is recognised as JPEG.
  expect(stored().canvas.document).toMatchObject({
    elements: [{ type: 'image', fileId, x: 80, width: 480 }],
    files: { [fileId]: { dataURL: 'data:image/jpeg;base64,AAAA' } },
  });
});

test('an exported scene holds only what is on the board and can be imported; any other format is a summary', async () => {
  const { folder, path, data, stored } = await newBoard();
  const board = stored();
  const picture = (fileId: string) => ({ ...createBoardElement(fileId, 'image', 0, 0), fileId });
  const file = (id: string) => ({ id, mimeType: 'image/png', dataURL: 'data:image/png;base64,AAAA', created: 1 });
  // What the export should give. The stored board gets this and, in addition, everything that must
  // be left out.
  const drawing = { ...board.canvas.document, elements: [picture('a')], files: { a: file('a') } };
  // Adds a deleted element, the picture that only this element uses, and a leftover of text
  // editing. All of them could reveal content that the user has removed.
  board.canvas.document = {
    ...drawing,
    elements: [...drawing.elements, { ...picture('b'), isDeleted: true }],
    // The canvas's own copy of a text that was edited since.
    appState: { ...drawing.appState, editingTextElement: { text: 'earlier words' } },
    files: { a: file('a'), b: file('b') },
  };
  writeFileSync(path, JSON.stringify(board));
  // The folder "out" does not exist yet, so the export has to create it.
  const [scene, summary] = [join(folder, 'out/scene.json'), join(folder, 'summary.json')];
  await data('board:export', { outputPath: scene, format: 'excalidraw' });
  await data('board:export', { outputPath: summary });
  expect(JSON.parse(readFileSync(summary, 'utf8'))).toMatchObject({ revision: 1, elementCount: 2, webpages: [] });
  expect(JSON.parse(readFileSync(scene, 'utf8'))).toEqual(drawing);

  const importing = (inputPath: string) =>
    data('board:importExcalidraw', { inputPath, outputPath: join(folder, 'new.vboard'), title: 'New' });
  // The summary is valid JSON but has no scene in it, so the import must not make a board of it.
  expect(await importing(summary)).toMatchObject({ code: 'INTERNAL_ERROR' });
  // The import starts a board at revision 1, with a drawing that equals the exported one.
  expect((await importing(scene)).board).toMatchObject({ revision: 1, canvas: { document: drawing } });
  // The board from the line before is in the way, and an import does not replace it.
  expect(await importing(scene)).toMatchObject({ code: 'BOARD_EXISTS' });
});

test('a board whose name is nearly as long as a name may be is saved and gets its recovery copy', async () => {
  // 70 characters of three bytes and the ending make 217 bytes. The time stamp of a recovery copy
  // adds 34, which gives 251 and stays just below the usual limit of 255. A longer addition would
  // need a shortened name.
  const { ask, apply, stored } = await newBoard(`${'图'.repeat(70)}.vboard`);
  await apply([{ type: 'set_title', title: 'Long' }]);
  expect(stored().metadata.title).toBe('Long');
  // The code 0 stands for success, where the refusals above have 409.
  expect(await ask('board:writeRecoverySnapshot', { board: stored() })).toMatchObject({ code: 0 });
});
