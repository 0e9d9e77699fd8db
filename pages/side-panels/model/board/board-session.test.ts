/*
 * Drives an open board session against an in-memory disk and a controlled clock, to check that
 * edits reach the board or a recovery copy and that outside changes are not overwritten. Apart
 * from the direct check of `boardScene`, the tests get their session from `openTestBoard`, report
 * canvas content with `draw` or `change`, and replace `disk.board` to play another program.
 * Failures are set by swapping entries of `handlers`; copying `working` back ends them. Results
 * depend on the order of edits and clock steps, since saves wait 800 ms after an edit, polls run
 * every 1500 ms, and a closed board retries every 5000 ms.
 */
import type { BoardDocument } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { expect, test, vi } from 'vitest';
import { eventHub } from '../../../shell/host/event-hub.ts';
import { lateAnswer, success, toasts } from '../../../shell/testing/test-host.ts';
import { boardScene } from './board-scene.ts';
import { idsOf, openTestBoard, refusal, shape, testBoard } from './testing/test-board.ts';

/**
 * The async form also runs promise callbacks between timers, so `pass(0)` lets answers from the
 * host arrive without moving the clock.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test('saves after a pause, during steady drawing, and at the end of a stroke, but never for a look around', async () => {
  const { session, disk, change, draw } = await openTestBoard();
  // Scrolling and selection are not part of the fingerprint, which covers elements and files. The
  // session therefore has nothing unsaved, and `saveBoard` returns the base without a write. The
  // scroll position is stored later, along with the first stroke.
  change({ appState: { scrollX: 50, selectedElementIds: {}, onClick() {} } });
  await session.saveBoard();
  await pass(5000);
  draw('a');
  await pass(799);
  expect(disk.board.revision).toBe(1);
  await pass(1);
  expect([disk.board.revision, disk.board.canvas.document.appState]).toEqual([2, { scrollX: 50 }]);

  // Strokes 500 ms apart never leave the 800 ms pause, so the three saves in these 10 seconds
  // (revision 2 to 5) must come from the scheduler's handling of steady drawing. The last strokes
  // are still unsaved then, and `pointerUp` stores them without a wait, as revision 6.
  for (let count = 0; count < 20; count += 1) {
    draw(`steady${count}`);
    await pass(500);
  }
  expect(disk.board.revision).toBe(5);
  session.scheduler.pointerUp();
  await pass(0);
  expect([disk.board.revision, idsOf(disk.board).length]).toEqual([6, 21]);
});

test.for(['stays', 'leaves'])('edits made during a save are stored by the next when the user %s', async (user) => {
  const { session, disk, handlers, working, draw } = await openTestBoard();
  const slow = lateAnswer();
  // The disk changes only after the late answer is given, so the first write stays in progress
  // while `b` is drawn.
  handlers['board:write'] = (params) => slow.handler().then(() => working['board:write'](params));
  draw('a');
  await pass(800);
  draw('b');
  if (user === 'leaves') void session.close();
  // The autosave for `b` falls due in this time but merely joins the running save, which was sent
  // at generation 1 while the edits are at 2. For a user who stays, `store` sees the difference
  // and schedules another save. After `close` it schedules nothing, and `saveAll` sends the second
  // save itself.
  await pass(2000);
  slow.give(null);
  await pass(800);
  expect([idsOf(disk.board), disk.snapshots]).toEqual([['a', 'b'], []]);
  // The one timer left for a user who stays is the poll interval. A timer remaining after `close`
  // would mean that the closed session still polls or saves.
  expect(vi.getTimerCount()).toBe(user === 'leaves' ? 0 : 1);
});

test('a newer revision is shown without being written back; so is a board that was created anew', async () => {
  const { disk, host, change, shown, view } = await openTestBoard();
  disk.board = testBoard(2, ['agent']);
  await pass(1500);
  // Reports the content again after the session has put the new board into the canvas. `push`
  // remembers the fingerprint of what the canvas made of it, so this does not count as an edit and
  // no write follows.
  change({});
  await pass(3000);
  expect([shown(), view().status, host.got('board:write')]).toEqual([['agent'], 'saved', []]);
  // The revision goes down from 2 to 1 here, so the board id has to be compared as well. Another
  // id also makes the session drop its canvas instead of pushing a scene into it.
  disk.board = testBoard(1, [], 'board_2');
  await pass(1500);
  expect(view().baseBoard?.boardId).toBe('board_2');
});

// Each row differs from the open board in one more thing that `isSameState` compares: the
// revision, the commit id, or the elements alone. Comparing revisions only would miss the last
// two.
test.for([
  ['an older revision', testBoard(1, ['b'])],
  ['another commit of the same revision', { ...testBoard(2, ['a']), commit: { id: 'other', recentOperationIds: [] } }],
  ['a change of the file by hand', testBoard(2, ['b'])],
])('the board follows %s', async ([, board]) => {
  const { disk, view } = await openTestBoard(testBoard(2, ['a']));
  disk.board = board as BoardDocument;
  await pass(1500);
  expect(view()).toMatchObject({ baseBoard: board, status: 'saved' });
});

test('a picture that is not ready when the board closes is reported then and when the board opens again', async () => {
  const { session, disk, change, view } = await openTestBoard();
  const picture = { ...shape('p'), type: 'image', fileId: null as string | null };
  change({ elements: [picture] });
  await pass(800);
  await session.close();
  expect(toasts()).toEqual(['画板关闭时有图片尚未添加完成，请重新添加该图片。']);

  const again = await openTestBoard(disk.board);
  expect(again.view().message).toBe('画板关闭时有图片尚未添加完成，请重新添加该图片。');
  // The closed session reports through a toast, while the message belongs to the view of the
  // session opened afterwards.
  expect(view().message).toBeNull();
  // The canvas finishes a picture in the object that it has reported.
  const ready = { ...picture };
  again.change({ elements: [ready] });
  await pass(800);
  // Changes the object in place, with no further report. `close` looks at the element objects
  // themselves, so it finds the picture finished, and the single toast is still the one from the
  // first close.
  ready.fileId = 'f';
  await again.session.close();
  expect(toasts()).toHaveLength(1);
});

test("a slow poll that answers with the user's own save is no conflict", async () => {
  const { disk, handlers, draw, view } = await openTestBoard();
  const slow = lateAnswer();
  handlers['board:read'] = slow.handler;
  await pass(1500);
  draw('a');
  await pass(800);
  draw('b');
  // The poll began with revision 1 as its base, and the save of `a` has since replaced that base.
  // `poll` drops an answer whose base is outdated; otherwise the unsaved `b` would turn the user's
  // own revision 2 into a conflict.
  slow.give(success(disk.board));
  await pass(0);
  expect(view()).toMatchObject({ status: 'dirty', message: null });
});

test('in a conflict the newer board is loaded only when all local edits are in the copy', async () => {
  const { session, disk, handlers, working, draw, shown, view } = await openTestBoard();
  // Puts the stroke 100 ms before the poll at 1500 ms, so the poll finds the newer board first.
  // The autosave follows 700 ms later, is refused, and replaces the poll's message with its own.
  await pass(1400);
  draw('mine');
  disk.board = testBoard(2, ['agent']);
  await pass(100);
  expect(view()).toMatchObject({ status: 'conflict', message: 'Agent 或外部程序更新了画板，本地仍有未保存修改' });
  await pass(700);
  expect([view().message, idsOf(disk.board)]).toEqual(['画板版本已变化，本地修改未被覆盖', ['agent']]);

  // The way out stays on offer during a save that is bound to fail, which the press on its button may start.
  const failing = session.saveBoard();
  expect(view()).toMatchObject({ status: 'saving', inConflict: true });
  await failing;

  handlers['board:writeRecoverySnapshot'] = () => refusal('INTERNAL_ERROR', 'no space left');
  await session.preserveAndReload();
  // Several polls run in this time. They compare the disk with the outside board already noted,
  // not with the base, so they leave the failure message in place.
  await pass(5000);
  expect(view()).toMatchObject({ status: 'conflict', message: 'no space left', recoveryPath: null });

  Object.assign(handlers, working);
  await session.preserveAndReload();
  // There is one copy although several attempts wrote one, because `writeCopy` passes the earlier
  // path along and the same file is updated.
  expect([disk.snapshots, shown()]).toEqual([[['mine']], ['agent']]);
  expect(view()).toMatchObject({
    status: 'saved',
    message: null,
    inConflict: false,
    recoveryPath: '/work/copy.vboard',
  });
});

test('a conflict that the user leaves open has a current copy, which no sudden end of the program can take', async () => {
  const { session, disk, handlers, working, draw } = await openTestBoard();
  draw('a');
  disk.board = testBoard(2, ['agent']);
  await pass(800);
  expect(disk.snapshots).toEqual([['a']]);
  const slow = lateAnswer();
  // Writes the copy at once but holds back the answer, so `backUp` is still waiting when the next
  // stroke comes. The save counts as running until then, and the autosave of that stroke only
  // joins it.
  handlers['board:writeRecoverySnapshot'] = (params) => {
    working['board:writeRecoverySnapshot'](params);
    return slow.handler();
  };
  draw('b');
  await pass(800);
  draw('while the copy is written');
  await pass(800);
  Object.assign(handlers, working);
  slow.give(success({ path: '/work/copy.vboard' }));
  // When the answer arrives, `backUp` sees that the edits have moved on from generation 2 to 3 and
  // schedules another save. That one is refused too and brings the copy up to date.
  await pass(800);
  expect(disk.snapshots).toEqual([['a', 'b', 'while the copy is written']]);

  await session.preserveAndReload();
  expect(disk.snapshots).toHaveLength(1);
  // Loading the newer board has ended the first conflict and cleared the copy's path. A later
  // conflict therefore gets its own file and does not overwrite the edits kept from the first.
  disk.board = testBoard(9, ['agent']);
  draw('later');
  await pass(800);
  expect(disk.snapshots).toHaveLength(2);
});

test('edits that cannot be saved because the file is missing or damaged have a copy at once, too', async () => {
  const { disk, handlers, working, draw, view } = await openTestBoard();
  handlers['board:write'] = () => refusal('INVALID_VBOARD');
  draw('a');
  await pass(800);
  handlers['board:write'] = () => refusal('BOARD_NOT_FOUND');
  draw('b');
  await pass(800);
  expect([disk.snapshots, view().status]).toEqual([[['a', 'b']], 'error']);

  Object.assign(handlers, working);
  // The first save that succeeds contains all the strokes, since the session keeps the whole
  // canvas content and not single changes. The copy made before stays on the disk.
  draw('c');
  await pass(800);
  expect([idsOf(disk.board), disk.snapshots.length]).toEqual([['a', 'b', 'c'], 1]);
});

test('a stroke drawn while the copy is written is not thrown away, and leaving keeps it too', async () => {
  const { session, disk, handlers, working, draw, shown } = await openTestBoard();
  draw('mine');
  disk.board = testBoard(2, ['agent']);
  await pass(800);
  // Steps in once: it restores the normal handlers, then draws while `preserveAndReload` waits for
  // its copy. The copy holds only `mine`, and the changed generation keeps the newer board from
  // replacing the canvas.
  handlers['board:writeRecoverySnapshot'] = (params) => {
    Object.assign(handlers, working);
    draw('late');
    return working['board:writeRecoverySnapshot'](params);
  };
  await session.preserveAndReload();
  expect(shown()).toEqual(['mine', 'late']);
  await session.close();
  expect([disk.snapshots.at(-1), idsOf(disk.board)]).toEqual([['mine', 'late'], ['agent']]);
  expect(toasts()).toEqual(['本地修改已保存在恢复副本：/work/copy.vboard']);
});

test('says where edits are that the last editor could store only in a copy', async () => {
  const { session, handlers, view } = await openTestBoard();
  expect(view().recoveryPath).toBeNull();
  handlers['board:findRecoverySnapshot'] = () => success({ path: '/work/earlier.vboard' });
  await session.loadBoard();
  // `loadBoard` does not wait for the search for an earlier copy, so its answer needs this extra
  // turn.
  await pass(0);
  expect(view()).toMatchObject({ status: 'saved', recoveryPath: '/work/earlier.vboard' });
});

test('edits that could be written nowhere when the board closed are stored once there is room', async () => {
  const { session, disk, handlers, working, draw } = await openTestBoard();
  const full = () => refusal('INTERNAL_ERROR', 'no space left');
  Object.assign(handlers, { 'board:write': full, 'board:writeRecoverySnapshot': full });
  draw('a');
  void session.close();
  await pass(0);
  expect(toasts()).toEqual(['保存失败: no space left']);
  // The retries during this minute fail as well, but add no toasts: `backUp` swallows the error,
  // and only the first attempt goes through `keepCopy`, which reports it.
  await pass(60_000);
  expect(toasts()).toEqual([]);
  Object.assign(handlers, working);
  await pass(5000);
  expect([idsOf(disk.board), disk.snapshots, vi.getTimerCount()]).toEqual([['a'], [], 0]);
});

test('a reload during a save writes a copy of the edits that the save does not contain', async () => {
  const { session, disk, handlers, draw } = await openTestBoard();
  handlers['board:write'] = lateAnswer().handler;
  draw('a');
  await pass(800);
  // The running save already contains `a`, so unloading just joins it. Once `b` is drawn, the save
  // is behind the edits, and the whole content goes to a copy.
  void session.saveBeforeUnload();
  await pass(0);
  expect(disk.snapshots).toEqual([]);
  draw('b');
  void session.saveBeforeUnload();
  await pass(0);
  expect(disk.snapshots).toEqual([['a', 'b']]);
});

test('the end of the program waits until the last edits are stored, or are in a copy', async () => {
  const { disk, host, draw } = await openTestBoard();
  const waits = () => host.got('board:setUnsaved').map((params) => fieldsOf(params).unsaved);
  draw('a');
  draw('b');
  // Two strokes send one message, because the host is told only when the state changes.
  expect(waits()).toEqual([true]);
  void eventHub.emit('board:saveNow', undefined);
  await pass(0);
  expect([idsOf(disk.board), waits()]).toEqual([
    ['a', 'b'],
    [true, false],
  ]);

  draw('c');
  disk.board = testBoard(9, ['agent']);
  void eventHub.emit('board:saveNow', undefined);
  await pass(0);
  expect([disk.snapshots, idsOf(disk.board)]).toEqual([[['a', 'b', 'c']], ['agent']]);
  // The last `false` comes although the board was not saved: the copy holds `c`, so the host need
  // not wait. The session still counts the edits as unsaved.
  expect(waits()).toEqual([true, false, true, false]);

  // An update that could not be installed leaves the program running.
  draw('d');
  expect(waits().at(-1)).toBe(true);
});

test('a busy board is tried again by itself, a full disk at the next request', async () => {
  const { session, disk, handlers, working, draw, view } = await openTestBoard();
  handlers['board:write'] = () => refusal('BOARD_BUSY');
  draw('a');
  await pass(800);
  expect(view()).toMatchObject({ status: 'conflict', message: '画板正在被另一个操作更新，请稍后重试' });
  handlers['board:write'] = () => refusal('INTERNAL_ERROR', 'no space left');
  // No stroke is drawn here; the refusal as busy has itself scheduled this attempt. The other
  // failures schedule none, so the saves below are requested by hand.
  await pass(800);
  expect(view()).toMatchObject({ status: 'error', message: 'no space left' });
  handlers['board:write'] = () => refusal('BOARD_NOT_FOUND', 'board not found: /a');
  await session.saveBoard();
  expect(view().message).toMatch(/^找不到此画板的文件.*恢复副本。$/);
  Object.assign(handlers, working);
  await session.saveBoard();
  expect([view().status, view().message, idsOf(disk.board)]).toEqual(['saved', null, ['a']]);
});

test('only new pictures are sent to be saved, but a recovery copy has them all', async () => {
  const picture = (id: string) => ({ id, mimeType: 'image/png', dataURL: `data:${id}`, created: 0 });
  const [old, next] = [picture('old'), picture('next')];
  const board = testBoard(1);
  board.canvas.document.files = { old };
  const { host, handlers, change, view } = await openTestBoard(board);
  const sent = (action: 'board:write' | 'board:writeRecoverySnapshot') =>
    host.got(action).map((params) => (fieldsOf(params).board as BoardDocument).canvas.document.files);
  change({ files: { old, next } });
  await pass(800);
  // A picture that the base already has goes out with an empty `dataURL`, which spares sending its
  // data again. The base kept in the view must still have the full data, or later copies would
  // lack it.
  expect(sent('board:write')).toEqual([{ old: { ...old, dataURL: '' }, next }]);
  expect(view().baseBoard?.canvas.document.files).toEqual({ old, next });

  handlers['board:write'] = () => refusal('INTERNAL_ERROR');
  change({ elements: [shape('a')] });
  await pass(800);
  expect(sent('board:writeRecoverySnapshot')).toEqual([{ old, next }]);
});

test("deleting a card's rectangle takes its label and its record along, in one save", async () => {
  const board = testBoard(1, ['card', 'label']);
  board.extensions.webpages = [
    { id: 'card', elementId: 'card', labelElementId: 'label', type: 'html', path: 'a.html' },
  ];
  const { disk, change } = await openTestBoard(board);
  change({ elements: [{ ...shape('card'), isDeleted: true }, shape('label')] });
  await pass(800);
  // Reports once more after the save. The revision stays at 2, so removing the label and the
  // record has not caused a second save.
  change({});
  await pass(800);
  expect(disk.board).toMatchObject({ revision: 2, extensions: { webpages: [] } });
  expect(disk.board.canvas.document.elements.map(({ isDeleted }) => isDeleted)).toEqual([true, true]);
});

test('a card that comes back opens its page again: after undo, and after it was cut and pasted', async () => {
  const own = { customData: { velmorWebpageId: 'card' } };
  const card = { id: 'card', elementId: 'card', labelElementId: 'label', type: 'html' as const, path: 'a.html' };
  const board = testBoard(1, ['label']);
  board.canvas.document.elements.push({ ...shape('card'), ...own });
  board.extensions.webpages = [card];
  const { disk, change } = await openTestBoard(board);
  const deleted = { ...shape('card'), ...own, isDeleted: true };
  // Both pasted elements carry the card's id in their custom data, and the text comes first. The
  // rectangle must still become the card's element, and the text its label through `containerId`.
  const pasted = [
    { ...shape('text'), ...own, type: 'text', containerId: 'new' },
    { ...shape('new'), ...own },
  ];
  // After the first step the stored board no longer has the record. It can return because
  // `pendingBoard` puts the base's cards into the memory for this path and board id before
  // building the next board.
  for (const [elements, webpages] of [
    [[deleted], []],
    [[{ ...shape('card'), ...own }], [card]],
    [[{ ...deleted, version: 3 }], []],
    [[deleted, ...pasted], [{ ...card, elementId: 'new', labelElementId: 'text' }]],
  ] as const) {
    change({ elements });
    await pass(800);
    expect(disk.board.extensions.webpages).toEqual(webpages);
  }
});

test('the canvas does not get back a gesture that was under way during a save', () => {
  const board = testBoard(1);
  board.canvas.document.appState = { viewBackgroundColor: '#eee', newElement: shape('a'), contextMenu: {}, width: 9 };
  expect(boardScene(board).appState).toEqual({ viewBackgroundColor: '#eee' });
});

test('a poll reads the board only when its file may have changed', async () => {
  const { disk, handlers, working, shown } = await openTestBoard();
  let modified = new Date().toISOString();
  const read = vi.fn(working['board:read']);
  Object.assign(handlers, { 'board:read': read, 'fileOps:info': () => success({ size: 1, modified }) });

  // A second write within one step of the file system's clock.
  await vi.advanceTimersByTimeAsync(1500);
  disk.board = testBoard(2, ['a']);
  // The modified time has not changed, yet the new board must appear. `poll` skips reading only
  // for a stamp that is not null and equals the last one, so a time this recent must not count as
  // proof that the file is the same.
  await vi.advanceTimersByTimeAsync(6000);
  expect(shown()).toEqual(['a']);

  read.mockClear();
  // Covers 40 polls, which ask for the file's stamp but do not read the board.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(read).not.toHaveBeenCalled();
  [disk.board, modified] = [testBoard(3, ['b']), new Date().toISOString()];
  await vi.advanceTimersByTimeAsync(1500);
  expect(shown()).toEqual(['b']);
});
