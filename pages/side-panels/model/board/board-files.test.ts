/*
 * Runs renaming and both exports against a test host, and checks which requests reach it. Each
 * test opens its own board and replaces handlers to play a refused save, a dialog's answer or a
 * file that is in the way. The refusals matter as much as the results: after one, the list of
 * rename, export or write requests must still be empty.
 */
import { expect, test } from 'vitest';
import { success } from '../../../shell/testing/test-host.ts';
import { exportBoardPng, exportSceneFile } from './board-export.ts';
import { renameBoard } from './board-rename.ts';
import { idsOf, openTestBoard, refusal } from './testing/test-board.ts';

/**
 * Opens a board on a host that reports a file only at the path `existing`.
 */
async function boardBeside(existing: string) {
  const open = await openTestBoard();
  Object.assign(open.handlers, {
    'fileOps:exists': ({ filePath }: { filePath: string }) => success(filePath === existing),
    'fileOps:rename': ({ newName }: { newName: string }) => success({ newPath: `/work/${newName}` }),
    'fileOps:writeBuffer': () => success(),
    'board:export': () => success({}),
  });
  return open;
}

// The long name has 83 characters of 3 bytes, and ".vboard" adds 7: 256 bytes, one more than
// allowed. "taken" is the only name here that passes the checks of the text and is refused by the
// look at the disk.
test.for([
  [' .vboard', '文件名不能为空'],
  ['a/b', '文件名包含无效字符'],
  ['two\nlines', '文件名包含无效字符'],
  ['end.', '文件名包含无效字符'],
  ['COM1.txt', '文件名包含无效字符'],
  ['画'.repeat(83), '文件名过长'],
  ['taken', '已存在同名文件'],
] as const)('the name %j is refused', async ([name, message]) => {
  const { session, host } = await boardBeside('/work/taken.vboard');
  await expect(renameBoard(session, name)).rejects.toThrow(message);
  expect(host.got('fileOps:rename')).toEqual([]);
});

test('renaming saves first, stops when that fails, and takes a change of case for none', async () => {
  const { session, disk, handlers, working, draw } = await boardBeside('');
  // "PLAN.vboard" equals the present name but for case, so the old path comes back before anything
  // is saved or asked.
  expect(await renameBoard(session, 'PLAN')).toBe('/work/plan.vboard');
  draw('a');
  handlers['board:write'] = () => refusal('INTERNAL_ERROR');
  expect([await renameBoard(session, 'next'), session.path]).toEqual([null, '/work/plan.vboard']);
  Object.assign(handlers, working);
  // Spaces around the name and an ending in capitals are dropped, and "#" is allowed.
  expect(await renameBoard(session, ' console #1.VBOARD ')).toBe('/work/console #1.vboard');
  // The stroke whose save was refused above is stored by the save of this later rename.
  expect(idsOf(disk.board)).toEqual(['a']);
});

test.for([
  ['/a', '/a.sketch.json', '/a.png'],
  ['/a.excalidraw', '/a.sketch.json', '/a.excalidraw.png'],
  ['/a.sketch.json', '/a.sketch.json', '/a.sketch.json.png'],
  ['/a.PNG', '/a.PNG.sketch.json', '/a.PNG'],
  [null, undefined, undefined],
])('the chosen name %s is exported as %s or %s', async ([chosen, outputPath, filePath]) => {
  const { session, host, handlers } = await boardBeside('');
  // The values wrap at 256, so every byte value occurs, and the length needs four slices: three
  // full ones and 1,696 bytes.
  const bytes = Uint8Array.from({ length: 100_000 }, (_, index) => index);
  handlers['fileOps:saveDialog'] = () => success(chosen);
  await exportSceneFile(session);
  await exportBoardPng(session, async () => ({ arrayBuffer: async () => bytes.buffer }) as Blob);
  const contentBase64 = btoa([...bytes].map((byte) => String.fromCharCode(byte)).join(''));
  expect(host.got('board:export')).toMatchObject(chosen ? [{ outputPath, format: 'excalidraw' }] : []);
  expect(host.got('fileOps:writeBuffer')).toEqual(chosen ? [{ filePath, contentBase64 }] : []);
});

test('an export replaces no file that the dialog has not asked about', async () => {
  // The dot in "v1.2" must not pass for an ending: ".2" stays, and the scene ending is added after
  // it.
  const existing = '/flow v1.2.sketch.json';
  const { session, host, handlers } = await boardBeside(existing);
  handlers['fileOps:saveDialog'] = () => success('/flow v1.2');
  await expect(exportSceneFile(session)).rejects.toThrow('已存在同名文件: flow v1.2.sketch.json');
  handlers['fileOps:saveDialog'] = () => success(existing);
  // Now the dialog itself has answered the full name, so the existing file may be replaced. The
  // single request expected below also shows that the refused export sent none.
  await exportSceneFile(session);
  expect(host.got('board:export')).toMatchObject([{ outputPath: existing }]);

  handlers['fileOps:exists'] = () => success(true);
  handlers['fileOps:saveDialog'] = () => success('/flow v1.2');
  await expect(exportBoardPng(session, async () => new Blob())).rejects.toThrow('flow v1.2.png');
  expect(host.got('fileOps:writeBuffer')).toEqual([]);
});
