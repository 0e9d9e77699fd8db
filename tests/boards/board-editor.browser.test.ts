/*
 * Draws on boards in the running program, as the user with mouse and keyboard and as the agent
 * through a scripted model, and checks that both end up in one file. Most tests begin with
 * userWithBoard, which lets the agent make a board with two boxes and an arrow. Replies are queued
 * before the prompt that uses them. Results are read from the board's file, from the colours
 * painted on the canvas and from the status of the editor. Saving and painting follow an action
 * with some delay, so the checks poll, and a step that builds on a saved state waits for it first.
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import type { BoardDocument } from '@velmor/shared/board-document';
import { until } from '@velmor/shared/testing/until';
import { expect, it } from 'vitest';
import { createBoardElement, createEmptyBoard } from '../../packages/main/browser/boards/board-document.ts';
import type { Reply } from '../../platform/agent-server/testing/scripted-provider.ts';
import { startLocalSite } from '../browser/testing/local-site.ts';
import { ComposerView, PNG } from '../session/testing/composer-view.ts';
import { gate, userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { BoardView } from './testing/board-view.ts';

/**
 * The canvas is only pixels to a test, so a fill colour serves as the name of a shape: if the
 * colour is painted, the shape is in view.
 */
const [BLUE, GREEN, RED] = ['#a5d8ff', '#b2f2bb', '#ffc9c9'];
/** Longer than the time that other services get to stop. */
const BUSY_MS = 6000;
/**
 * The name has a leading dash, spaces, quotes, '#' and '%25', which mean something in command
 * lines or addresses. Decoding it once too often, for example, would turn '100%25' into '100%' and
 * miss the file.
 */
const NAME = `-计划 #1 100%25 "it's".vboard`;

/**
 * The input is spread after the default path, so a call can aim at another file by giving its own
 * path, as the one for 'away.vboard' does.
 */
const tool = (name: string, input: object) => ({ call: `velmor-board_${name}`, input: { path: NAME, ...input } });
const box = (id: string, x: number, y: number, backgroundColor = BLUE) => ({
  type: 'add_shape',
  shape: 'rectangle',
  id,
  x,
  y,
  label: `步骤 ${id}`,
  backgroundColor,
});
/**
 * All steps go into one call, and the agent's call is stored as one revision however many shapes
 * it draws.
 */
const draw = (...steps: object[]) => [tool('draw', { steps })];

const read = (path: string): BoardDocument => JSON.parse(readFileSync(path, 'utf8'));
/**
 * A deleted element can remain in the file with a mark, so counting the raw list would include
 * shapes that the user no longer sees.
 */
const elementsOf = (path: string) => read(path).canvas.document.elements.filter(({ isDeleted }) => !isDeleted);
const strokesOf = (path: string) => elementsOf(path).filter(({ type }) => type === 'freedraw');

/** A user whose agent has drawn two boxes and an arrow. The board is not open yet. */
async function userWithBoard() {
  const user = await userWithScriptedModel();
  const { page, model, view, program, workspace, work } = user;
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  await work.resize(1400, 900);
  const requests: string[] = [];
  // The listener is added before the reload, so the list also has what the page loads at its
  // start. Tests can therefore show that something was not fetched at all.
  page.on('request', (request) => requests.push(request.url()));
  await work.reload();

  const arrow = { type: 'add_arrow', from: 'a', to: 'b' };
  // The three replies are used in this order: make the file, draw into it, end the run with a
  // text. The arrow comes after the boxes in its call because it refers to their ids.
  model.reply([tool('create_board', { title: 'Plan' })], draw(box('a', 0, 0), box('b', 0, 160), arrow), 'Drawn.');
  await view.start('Draw');
  await view.says('Drawn.');
  await view.idle();

  /** Has the agent make these calls, and waits for the end of its run. */
  async function agentDoes(prompt: string, ...calls: Reply[]) {
    // The closing text repeats the prompt, and the wait looks for exactly that text. Prompts
    // within one test must therefore differ, or an earlier answer would end the wait too soon.
    model.reply(...calls, `Done: ${prompt}`);
    await view.send(prompt);
    await view.says(`Done: ${prompt}`);
    await view.idle();
  }
  const inWorkspace = (name: string) => join(workspace.path, name);
  // Gives full paths in sorted order, so they can be passed straight to the functions that read a
  // board. The board itself does not match the pattern.
  const copies = () =>
    readdirSync(workspace.path)
      .filter((name) => /\.recovery-.*\.vboard$/.test(name))
      .sort()
      .map(inWorkspace);
  return { ...user, requests, agentDoes, inWorkspace, copies, path: inWorkspace(NAME), board: new BoardView(page) };
}

it('lets the user and the agent draw on one board, and loses nothing of either', async () => {
  const { page, model, view, board, path, requests, agentDoes, copies, inWorkspace } = await userWithBoard();
  const isCanvasFile = (url: string) => /board-canvas|\/canvas\/fonts\//.test(url);
  // No board is open yet, so neither the code of the canvas nor its fonts may have been loaded.
  expect(requests.filter(isCanvasFile)).toEqual([]);

  // Opening, looking around, a change by the agent and a save shortcut write nothing.
  await board.open(path);
  await board.shows(BLUE);
  await board.canvas.hover({ force: true });
  await page.mouse.wheel(0, 30);
  await page.keyboard.press('Control+s');
  await agentDoes('One more', draw(box('c', 100, 80, GREEN)));
  await board.shows(GREEN);
  await page.keyboard.press('Control+s');
  await board.reaches('saved');
  // Making the board, the first drawing and the green box are three revisions by the agent. A
  // write caused by opening, scrolling or the shortcut would raise the number or name somebody
  // else as the last to change the file.
  expect(read(path)).toMatchObject({ revision: 3, metadata: { lastModifiedBy: { type: 'agent' } } });

  // A stroke whose first half is saved goes on across a newer revision.
  const halfSaved = gate();
  // The gate comes before the tool call in the same reply, so the red box is held back until the
  // test opens it. That places the agent's revision between the two halves of the stroke.
  model.reply([halfSaved, ...draw(box('d', -100, 80, RED))], 'Red.');
  await view.send('A red one');
  const stroke = await board.beginStroke();
  // Before the stroke is in the file its width is undefined, which Number turns into NaN. NaN is
  // not greater than 39, so the wait simply goes on.
  await until('the first half', () => Number(strokesOf(path)[0]?.width) > 39);
  await board.reaches('saved');
  halfSaved.open();
  await board.shows(RED);
  await stroke.extend();
  await stroke.end();
  // The first stroke in the file must itself have grown past 79. A second half stored as a new
  // stroke would leave its width as it was.
  await until('the whole stroke', () => Number(strokesOf(path)[0]?.width) > 79);
  await board.reaches('saved');
  await view.idle();

  // While the file is away a stroke cannot be saved, so it is sure to meet the agent's next revision.
  renameSync(path, inWorkspace('away.vboard'));
  await board.stroke(0.75);
  await board.reaches('error');
  await board.editor.getByText('找不到此画板的文件').waitFor();
  // The agent works on the file under its temporary name. When the file comes back, its revision
  // is newer than the one the editor knows while the editor has an unsaved stroke, and that is the
  // conflict to be shown.
  await agentDoes('No red', [tool('draw', { path: 'away.vboard', steps: [{ type: 'delete_element', id: 'd' }] })]);
  renameSync(inWorkspace('away.vboard'), path);
  await board.editor.getByText('存在冲突').waitFor();
  await board.button('保留副本并加载新版').click();
  await board.reaches('saved');
  await until('the newer board', async () => !(await board.paints(RED)));
  const [copy = ''] = copies();
  await board.editor.getByText(`本地修改已保存在恢复副本：${copy}`).waitFor();
  // The copy has the earlier stroke and the one that could not be saved, the board only the
  // earlier one. Loading the newer version thus costs the user nothing.
  expect([strokesOf(copy).length, strokesOf(path).length]).toEqual([2, 1]);

  // Both draw at once. Whatever the order, each stroke ends up in the board or in a copy.
  const ids = Array.from({ length: 12 }, (_, index) => `n${index}`);
  // Each box is a call of its own, which gives twelve separate revisions for the strokes to run
  // into.
  model.reply(...ids.map((id, index) => draw(box(id, 300, index * 100))), 'All twelve.');
  await view.send('Twelve more');
  // Counts ids over the board and its copies, since one stroke can be in several files. The count
  // starts at 2: the stroke that was saved in halves, and the one that is only in the first copy.
  const keptStrokes = () => new Set([path, ...copies()].flatMap(strokesOf).map(({ id }) => id)).size;
  for (let count = 1; count <= 6; count += 1) {
    await board.stroke(0.3 + count * 0.05);
    await until(`stroke ${count} to be kept`, async () => {
      // Whether a conflict comes up depends on timing. evaluateAll does not wait for a match, so
      // the button is pressed if it is there and the round goes on if it is not. Being saved is
      // part of the condition, so that the next stroke starts from a settled board.
      await board.button('保留副本并加载新版').evaluateAll((buttons) => buttons[0]?.click());
      return keptStrokes() === 2 + count && (await board.editor.getAttribute('data-board-status')) === 'saved';
    });
  }
  await view.says('All twelve.');
  expect(elementsOf(path).map(({ id }) => id)).toEqual(expect.arrayContaining(['a', 'b', 'c', ...ids]));

  // The fonts must have been requested by now, which shows that the pattern used at the beginning
  // does match them. The next check allows inline data, the program's own addresses and this
  // machine, and nothing else.
  expect(requests.filter((url) => url.includes('/canvas/fonts/'))).not.toEqual([]);
  expect(
    requests.filter((url) => !/^(?:data:|blob:|app|http:\/\/(?:velmor\.localhost|127\.0\.0\.1))/.test(url)),
  ).toEqual([]);

  // A stroke that could not be saved outlasts the page.
  const earlier = copies();
  renameSync(path, inWorkspace('away.vboard'));
  await board.stroke(0.8);
  await board.reaches('error');
  await page.reload();
  // The copies from before are left out, so the result is the one made after the failed save. The
  // file that was moved away has everything that was saved, hence the copy must have exactly one
  // stroke more.
  const lastCopy = await until('one more copy', () => copies().find((each) => !earlier.includes(each)));
  expect(strokesOf(lastCopy)).toHaveLength(strokesOf(inWorkspace('away.vboard')).length + 1);
});

it('opens a delivered board from its card, exports a picture and a scene file, and renames it', async () => {
  const { page, program, work, view, board, path, agentDoes, inWorkspace } = await userWithBoard();
  await agentDoes('Deliver', [{ call: 'velmor-artifacts_present_files', input: { files: [path] } }]);
  const card = view.items.locator('[data-message-artifacts]').getByRole('button');
  await card.filter({ hasText: NAME }).click();
  await board.shows(BLUE);
  // The program is dark during the export, so a picture that followed its theme would not have the
  // white margin expected below.
  await work.setTheme('dark');
  async function exportAs(entry: string, name: string, written: string) {
    await board.button('导出').click();
    await page.getByRole('menuitem', { name: entry }).click();
    const dialog = await program.dialog();
    await dialog.getByLabel('文件名').fill(name);
    // The click is put off with a timer so that evaluate can return first. The click closes the
    // dialog, and a call that is still running in a closing page could fail.
    await dialog
      .getByRole('button', { name: '保存', exact: true })
      .evaluate((button) => void setTimeout(() => button.click()));
    // With throwIfNoEntry off, a missing file gives undefined, and an empty one has the size 0.
    // Both are falsy, so the wait lasts until something has been written.
    await until(written, () => dialog.isClosed() && statSync(inWorkspace(written), { throwIfNoEntry: false })?.size);
    return inWorkspace(written);
  }

  const png = await exportAs('PNG 图片', 'shot', 'shot.png');
  // The file is read again in every round, since it can have a size before it is complete; a part
  // of a picture fails to decode and gives null. The expected size is (180 + 40) * 2 by (240 + 40)
  // * 2. The pixel at 80, 70 is the point 20, 15 of the drawing, inside the first box, and the one
  // at 5, 5 is in the margin.
  const decoded = await until('the whole picture', () =>
    page.evaluate(`(async () => {
      const bytes = Uint8Array.from(atob('${readFileSync(png, 'base64')}'), (each) => each.charCodeAt(0));
      const picture = await createImageBitmap(new Blob([bytes])).catch(() => null);
      if (!picture) return null;
      const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d');
      context.drawImage(picture, 0, 0);
      const at = (x, y) => [...context.getImageData(x, y, 1, 1).data];
      return { size: [picture.width, picture.height], margin: at(5, 5), box: at(80, 70) };
    })()`),
  );
  // The drawing is 180 by 240, with a margin of 20, at twice the size and in light colours.
  expect(decoded).toEqual({ size: [440, 560], margin: [255, 255, 255, 255], box: [0xa5, 0xd8, 0xff, 255] });
  const scene = await exportAs('画板文件', 'drawing', 'drawing.sketch.json');
  // The scene file has the drawing alone, without the revision and the metadata that the board
  // wraps around it.
  expect(JSON.parse(readFileSync(scene, 'utf8'))).toEqual(read(path).canvas.document);

  // At twice the size, this drawing would be larger than a canvas can be.
  const wide = createEmptyBoard({ title: 'Wide' });
  // The boxes reach from 0 to 40,000, so with the margin the picture would be 40,040 * 2 = 80,080
  // pixels wide. The size is spread last because it has to replace the one from
  // createBoardElement.
  wide.canvas.document.elements = [0, 39_900].map((x) => ({
    ...createBoardElement(`at-${x}`, 'rectangle', x, 0),
    ...{ width: 100, height: 60, backgroundColor: GREEN },
  }));
  writeFileSync(inWorkspace('wide.vboard'), JSON.stringify(wide));
  await board.open(inWorkspace('wide.vboard'));
  await board.button('wide.vboard').waitFor();
  await board.shows(GREEN);
  // A PNG begins with a signature of 8 bytes, then the length and the type of its first chunk with
  // 4 bytes each. The width follows at byte 16, highest byte first.
  const widthOf = (file: string) => readFileSync(file).readUInt32BE(16);
  expect(widthOf(await exportAs('PNG 图片', 'wide', 'wide.png'))).toBe(32_767);
  await board.open(path);
  await board.shows(BLUE);

  writeFileSync(inWorkspace('taken.vboard'), 'mine');
  await board.button(NAME).click();
  // The name is typed without its ending, and the program adds '.vboard'. After the refusal the
  // field must still be open, because the second name is typed without another click on the
  // button.
  await board.typeName('taken');
  await board.editor.getByText('已存在同名文件').waitFor();
  await board.typeName('流程');
  await board.button('流程.vboard').waitFor();
  await board.shows(BLUE);
  await board.stroke();
  await until('the stroke', () => strokesOf(inWorkspace('流程.vboard')).length === 1);
  // A stroke was saved after the rename, so this also shows that saving does not bring the old
  // file back, and that the refused name did not overwrite the other file.
  expect([existsSync(path), readFileSync(inWorkspace('taken.vboard'), 'utf8')]).toEqual([false, 'mine']);

  // The message still has the old name, and the cards are derived from the messages after each run.
  await card.filter({ hasText: '流程.vboard' }).waitFor();
  // The tool uses the default path, so a different board now has the old name. The card must still
  // lead to the renamed board and not to this one.
  await agentDoes('Draw another', [tool('create_board', { title: 'Another' })]);
  await board.open(inWorkspace('wide.vboard'));
  await board.shows(GREEN);
  await card.filter({ hasText: '流程.vboard' }).click();
  await board.button('流程.vboard').waitFor();
  await board.shows(BLUE);
});

it('keeps one shape library for all boards, and draws a pasted diagram apart from the page', async () => {
  const { page, view, work, board, path, inWorkspace } = await userWithBoard();
  const other = createEmptyBoard({ title: 'Other' });
  other.canvas.document.elements = [
    { ...createBoardElement('r', 'rectangle', 0, 0), width: 90, height: 90, backgroundColor: GREEN },
  ];
  writeFileSync(inWorkspace('other.vboard'), JSON.stringify(other));
  const shapes = board.editor.locator('.library-unit');
  const openLibrary = () => board.editor.locator('.sidebar-trigger').click({ force: true });
  // The colour tells which of the boards is on screen. The loop depends on the order of the
  // entries, as the second board has to find the shape that was stored from the first.
  const boards = { [path]: BLUE, [inWorkspace('other.vboard')]: GREEN };
  for (const [index, [name, colour]] of Object.entries(boards).entries()) {
    await board.open(name);
    await board.shows(colour);
    // The click goes to a free place and gives the canvas the keyboard, without which Control+a
    // would not reach the drawing.
    await board.canvas.click({ force: true, position: { x: 20, y: 300 } });
    await page.keyboard.press('Control+a');
    await openLibrary();
    // The library shows the current selection beside what it has stored: 0 + 1 for the first
    // board, 1 + 1 for the second. Clicking the selection stores it, and localStorage must then
    // have the same number.
    await until('the selected and the earlier shapes', async () => (await shapes.count()) === index + 1);
    await shapes.first().click();
    const stored = `JSON.parse(localStorage.getItem('board-library')).length`;
    await until('the stored shapes', async () => (await page.evaluate(stored)) === index + 1);
  }
  await work.reload();
  await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
  await view.open('Draw');
  await board.open(path);
  await board.shows(BLUE);
  await openLibrary();
  // After the reload nothing is selected, so both shapes must come from the store.
  await until('both shapes', async () => (await shapes.count()) === 2);

  const site = await startLocalSite({});
  // The event is made in the page and goes to the document, so the clipboard of the system is not
  // involved. JSON.stringify turns the text into a literal for the script, which keeps line breaks
  // and quotes intact.
  const paste = (text: string, html = '') =>
    page.evaluate(`{
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', ${JSON.stringify(text)});
      clipboardData.setData('text/html', ${JSON.stringify(html)});
      document.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
    }`);
  await board.canvas.click({ force: true, position: { x: 20, y: 300 } });
  // The label has a picture from a site that records its requests. Drawing the diagram within the
  // page would fetch it, and the empty list at the end of the test would show that.
  await paste(`flowchart TD\n  A["<img src='${site.origin}/leak.png'>"] --> B`);
  const picture = await until('the diagram', () => elementsOf(path).find(({ type }) => type === 'image'));
  expect(picture.width).toBeGreaterThan(50);
  // This begins with a word that also begins a diagram, but it is not one and has to arrive as the
  // text it is.
  await paste('graph of the year');
  await until('the text', () => elementsOf(path).some(({ text }) => text === 'graph of the year'));
  await paste('Part of a page', `<p>Part of a page<img src="${site.origin}/photo.png"></p>`);
  await until('its text', () => elementsOf(path).some(({ text }) => text === 'Part of a page'));
  // With Shift held down, the source of a diagram is added as text instead of being drawn. The key
  // is released only once the text is in the file.
  await page.keyboard.down('Shift');
  await paste('flowchart TD\n  A --> B');
  await until('the source', () => elementsOf(path).some(({ text }) => text === 'flowchart TD\n  A --> B'));
  await page.keyboard.up('Shift');
  expect(site.requests).toEqual([]);
  site.close();
});

it('stores a stroke that is still being drawn when the program is quit, also when the page is busy for long', async () => {
  const { page, program, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  // The stroke is not ended, and no wait for a save follows, so the program is asked to close with
  // the pointer still down.
  await board.beginStroke();
  // A board with many pictures keeps the page as busy.
  await page.evaluate(`hostBridge.sendToHost({ action: 'window:close' });
    for (const end = Date.now() + ${BUSY_MS}; Date.now() < end; );`);
  // The file is read once the program has ended, when nothing can add the stroke any more. The
  // page is blocked for 6000 ms after the request to close, and the end must still be a regular
  // one with the code 0.
  expect(await program.host.ended).toBe(0);
  expect(strokesOf(path)).toHaveLength(1);
});

it('says why a damaged board cannot be opened, and lets a hostile one run and fetch nothing', async () => {
  const { page, board, path, requests, inWorkspace } = await userWithBoard();
  const whole = readFileSync(path, 'utf8');
  const failure = page.getByRole('alert').filter({ hasText: '无法打开画板' });
  // One file has no content and the other stops after 500 characters, so neither can be parsed.
  // Both must be named in the message and left as they are, since the user may still be able to
  // repair them.
  for (const [name, text] of Object.entries({ 'empty.vboard': '', 'cut.vboard': whole.slice(0, 500) })) {
    writeFileSync(inWorkspace(name), text);
    await board.open(inWorkspace(name));
    await failure.getByText(`invalid JSON in board: ${inWorkspace(name)}`).waitFor();
    expect(readFileSync(inWorkspace(name), 'utf8')).toBe(text);
  }
  // The loop has ended with 'cut.vboard', so that is the board whose message is still on screen.
  // Once its content is whole, trying again has to read the file anew.
  writeFileSync(inWorkspace('cut.vboard'), whole);
  await failure.getByRole('button', { name: '重试' }).click();
  await board.shows(BLUE);

  // The type also serves as the id. The fields come last, so a test can override the size, even
  // with undefined.
  const element = (type: string, x: number, fields: object) => ({
    ...createBoardElement(type, type, x, 0),
    width: 90,
    height: 90,
    ...fields,
  });
  // What the canvas cannot show is announced before a save drops it. Remains without any size are not worth a word.
  const notice = board.editor.getByText('画板中有损坏的元素无法显示');
  const remains = element('rectangle', 200, { width: 0, height: 0 });
  // JSON.stringify leaves out fields that are undefined, so the file gets a text without a width
  // or a height.
  const text = element('text', 300, { text: 'Words', width: undefined, height: undefined });
  // The first two boards lose something that a user could miss: an element of an unknown type and
  // a text without a size. The third has only the remains of size 0, so no notice is expected.
  for (const [name, lost] of Object.entries({
    'kind.vboard': [element('hologram', 100, {})],
    'text.vboard': [text],
    'sound.vboard': [],
  })) {
    const partly = createEmptyBoard({ title: name });
    partly.canvas.document.elements = [element('rectangle', 0, { backgroundColor: GREEN }), remains, ...lost];
    writeFileSync(inWorkspace(name), JSON.stringify(partly));
    await board.open(inWorkspace(name));
    // All three boards are green, so the colour alone could still be that of the previous one. The
    // name has to change first.
    await board.button(name).waitFor();
    await board.shows(GREEN);
    // Absence is checked without a wait. That works because the board has already been painted by
    // then.
    if (lost.length > 0) await notice.waitFor();
    else expect(await notice.count()).toBe(0);
  }

  // The placeholder of a picture that was never finished is not shown, but the user hears of it.
  const unfinished = createEmptyBoard({ title: 'Unfinished' });
  const placeholder = element('image', 100, { fileId: null, status: 'pending' });
  // A dark outline would have grey edges, some of them in the colour of the placeholder.
  const green = element('rectangle', 0, { backgroundColor: GREEN, strokeColor: GREEN });
  unfinished.canvas.document.elements = [green, placeholder];
  writeFileSync(inWorkspace('unfinished.vboard'), JSON.stringify(unfinished));
  await board.open(inWorkspace('unfinished.vboard'));
  await board.editor.getByText('有图片尚未添加完成').waitFor();
  await board.shows(GREEN);
  // This is the colour of the placeholder. It is looked for after the green box has been painted,
  // when the placeholder would be visible too.
  expect(await board.paints('#e7e7e7')).toBe(false);

  const remote = 'https://remote.example/';
  const hostile = createEmptyBoard({ title: 'Hostile' });
  const html = `<script>fetch('${remote}')</script>`;
  // Beside a harmless box there is an element that is null, a picture whose data is a remote
  // address, a frame with a script that calls out, and an embedded page. The box must still be
  // painted.
  Object.assign(hostile.canvas.document, {
    files: { remote: { id: 'remote', mimeType: 'image/png', dataURL: `${remote}a.png`, created: 1 } },
    elements: [
      null,
      element('rectangle', 0, { backgroundColor: GREEN }),
      element('image', 100, { fileId: 'remote' }),
      element('iframe', 200, { customData: { generationData: { status: 'done', html } } }),
      element('embeddable', 300, { link: 'https://gist.github.com/a/b' }),
    ],
  });
  writeFileSync(inWorkspace('hostile.vboard'), JSON.stringify(hostile));
  await board.open(inWorkspace('hostile.vboard'));
  await board.shows(GREEN);
  // The list of requests goes back to before the page was loaded, so a single https request at any
  // time since then would show up here.
  expect([await board.editor.locator('iframe').count(), requests.filter((url) => url.startsWith('https:'))]).toEqual([
    0,
    [],
  ]);

  // Neither does one that is pasted. A dropped scene does not replace the drawing, and a picture that contains one is
  // added as a picture.
  const pasted = element('iframe', 0, { customData: { generationData: { status: 'done', html } } });
  const scene = JSON.stringify({ type: 'excalidraw', version: 2, elements: [element('ellipse', 0, {})] });
  // This is the form in which the canvas library hides a scene in an exported SVG: base64 between
  // two markers inside comments. The file is thus both a picture and a possible drawing.
  const payload = `payload-type:application/vnd.excalidraw+json --><!-- payload-start -->${btoa(scene)}<!-- payload-end`;
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="90"><!-- ${payload} --></svg>`;
  // Builds a script that drops one file 200 pixels right of and 300 below the corner of the
  // canvas. The content is passed through JSON.stringify since both the scene and the SVG have
  // quotes in them.
  const drop = (content: string, name: string, type: string) => `{
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([${JSON.stringify(content)}], '${name}', { type: '${type}' }));
    const canvas = document.querySelector('canvas.interactive');
    const { x, y } = canvas.getBoundingClientRect();
    canvas.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, clientX: x + 200, clientY: y + 300 }));
  }`;
  await board.canvas.click({ force: true, position: { x: 200, y: 200 } });
  // The type is empty here, so the ending of the name is all that marks the file as a scene.
  await page.evaluate(drop(scene, 'other.excalidraw', ''));
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', JSON.stringify(${JSON.stringify({ type: 'excalidraw/clipboard', elements: [pasted] })}));
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  }`);
  await until('the pasted element', () => read(inWorkspace('hostile.vboard')).revision > 1);
  const types = () => elementsOf(inWorkspace('hostile.vboard')).map(({ type }) => type);
  // The null element is gone, and the frame from the file and the pasted one are both stored as
  // embeddable, beside the one that was that already. There is no ellipse, so the dropped scene
  // neither replaced the drawing nor was added to it.
  const all = ['rectangle', 'image', 'embeddable', 'embeddable', 'embeddable'];
  expect(types()).toEqual(all);
  // The scene inside the picture has an ellipse. If it were read, the list would change in another
  // way than by one image at its end.
  await page.evaluate(drop(picture, 'other.svg', 'image/svg+xml'));
  await expect.poll(types).toEqual([...all, 'image']);
  expect(await board.editor.locator('iframe').count()).toBe(0);

  // Object.assign replaces the elements and leaves the rest of the document. An arrow whose points
  // are both null cannot be drawn, and this has to end in the message instead of a broken page.
  Object.assign(hostile.canvas.document, { elements: [element('arrow', 0, { points: [null, null] })] });
  writeFileSync(inWorkspace('undrawable.vboard'), JSON.stringify(hostile));
  await board.open(inWorkspace('undrawable.vboard'));
  await failure.waitFor();
});

it('lists a board made by hand through runs, a rename and a return, until its file is gone', async () => {
  const { page, view, board, workspace, agentDoes, inWorkspace } = await userWithBoard();
  execFileSync('git', ['init', '-q'], { cwd: workspace.path });
  const menu = page.getByRole('menu', { name: '打开页面' });
  // The button for the menu is in the file panel, which may be closed, so the panel is opened
  // first if the button cannot be seen.
  async function openMenu() {
    if (!(await view.button('打开页面').isVisible())) await view.button('打开文件面板').click();
    await view.button('打开页面').click();
  }
  // The match must be exact, as the entry for a new board, '画板', is also a part of '新画板.vboard'
  // and would match both otherwise.
  const listed = (name: string) => menu.getByRole('menuitem', { name, exact: true });
  // A file that has nothing to do with the board. It gives the agent a run in which something
  // changes, after which the board must still be in the menu.
  const write = (filePath: string) => [{ call: 'write', input: { filePath, content: 'text' } }];

  await openMenu();
  await listed('画板').click();
  await board.canvas.waitFor();
  // The new board has the keyboard, and this key selects the tool for rectangles.
  const rectangle = board.editor.getByTestId('toolbar-rectangle');
  // The key is pressed again in each round, since the editor may not listen yet when its canvas
  // appears. Selecting the same tool twice does no harm.
  await expect.poll(() => page.keyboard.press('r').then(() => rectangle.isChecked())).toBe(true);
  // The pointer is still where the menu was, over the toolbar.
  await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'Pasted');
    document.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  }`);
  await until('the pasted text', () => elementsOf(inWorkspace('新画板.vboard')).some(({ text }) => text === 'Pasted'));
  await board.button('新画板.vboard').click();
  await board.typeName('草图');
  await board.button('草图.vboard').waitFor();
  const path = inWorkspace('草图.vboard');

  // Text that is still being typed when the user leaves is saved too.
  await board.chooseTool('text');
  // The click opens a text field on the canvas, and what is typed there is not an element yet.
  // Nothing ends the field before the user leaves for another conversation.
  await board.canvas.click({ force: true });
  await board.editor.locator('textarea').fill('你好');
  // dispatchEvent sends the click alone, without the pointer and the change of focus that a real
  // one brings. The text therefore has to be saved because the editor is closed, not because its
  // field lost the keyboard.
  await view.button('新会话').dispatchEvent('click');
  await view.shows('新会话');
  await until('the text', () => elementsOf(path).some(({ text }) => text === '你好'));
  await view.open('Draw');

  await agentDoes('Write notes', write('notes.md'));
  await openMenu();
  await listed('草图.vboard').waitFor();
  // The board must be listed once, under its new name; an entry with the old one would lead to a
  // file that no longer exists.
  expect(await listed('新画板.vboard').count()).toBe(0);
  await listed('草图.vboard').click();
  // This drawing has texts but no filled shape, so the dark colour of the writing shows that it
  // has been painted.
  await board.shows('#1e1e1e');

  rmSync(path);
  await agentDoes('Write more', write('more.md'));
  await openMenu();
  // The menu is known to be filled once this entry is there. Waiting for an entry to be absent
  // would also succeed in a menu that has not appeared yet.
  await listed('画板').waitFor();
  await listed('草图.vboard').waitFor({ state: 'detached' });
});

it("opens a card's file beside the conversation, or says that it is missing", async () => {
  const { page, board, path, agentDoes, inWorkspace } = await userWithBoard();
  // The file of the card does not exist at first, so the first click on its link leads to the
  // message and the second, after the file was written, to the page.
  const card = { type: 'add_webpage', path: 'demo.html', x: -90, y: 30 };
  await agentDoes('A card', draw({ type: 'delete_element', id: 'a' }, { type: 'delete_element', id: 'b' }, card));
  await board.open(path);
  await board.shows('#e7f5ff');
  await board.canvas.click({ force: true });
  const link = board.editor.locator('a[href*="/webpage/"]');
  await link.click();
  await board.editor.getByText('找不到 HTML 文件：demo.html').waitFor();

  writeFileSync(inWorkspace('demo.html'), '<title>Demo</title>');
  // The listener keeps the details of the event in a variable of the page, where the test can read
  // them. It must be in place before the click.
  await page.evaluate(`addEventListener('browser:open-url-in-tab', (event) => { window.opened = event.detail; })`);
  await link.click();
  // The card has the relative path 'demo.html', while the request must carry the full path within
  // the workspace.
  expect(await until('the request', () => page.evaluate('window.opened'))).toEqual({ path: inWorkspace('demo.html') });
});

it('follows a link from one element of a board to another', async () => {
  const { page, board, path, agentDoes } = await userWithBoard();
  // The drawing is about 2080 high. When all of it is in view, its middle is near 1040, inside
  // this box from 800 to 1280. A click in the middle of the canvas, which is where a click without
  // a position goes, therefore selects it.
  const large = { ...box('large', 0, 800, RED), height: 480 };
  await agentDoes('Far away', draw(large, box('target', 0, 2000, GREEN)));
  await board.open(path);
  await board.shows(BLUE);
  await board.canvas.click({ force: true });
  await page.keyboard.press('Control+k');
  const { origin } = new URL(page.url());
  // The link has the origin of the page itself and names the element in its query. It must move
  // the view within the board, not load a page.
  await board.editor.locator('.excalidraw-hyperlinkContainer input').fill(`${origin}/index.html?element=target`);
  await page.keyboard.press('Enter');
  await board.editor.locator('a[href$="?element=target"]').click();
  // Both parts are needed: green is painted from the start if the whole drawing is in view, and it
  // is the missing blue that shows that the view has moved.
  await until('only the target', async () => (await board.paints(GREEN)) && !(await board.paints(BLUE)));
});

it('keeps a text and a link that are being written when the prompt is clicked, and leaves it the keyboard', async () => {
  const { page, view, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  await board.chooseTool('text');
  await board.canvas.click({ force: true, position: { x: 60, y: 300 } });
  await page.keyboard.type('会议');
  // The text field on the canvas is still open at this point. The click must store its text and
  // also leave the keyboard to the prompt, or 'hello' would be added to the drawing.
  await view.editor.click();
  await page.keyboard.type('hello');
  expect(await view.editor.textContent()).toBe('hello');
  await until('the text', () => elementsOf(path).some(({ text }) => text === '会议'));

  await board.drawBox({ x: 60, y: 400 });
  await page.keyboard.press('Control+k');
  await page.keyboard.type('plan.md');
  // The link was typed but not confirmed with Enter. Leaving the field has to store it, and the
  // next keys belong to the prompt.
  await view.editor.click();
  await page.keyboard.type(' again');
  expect(await view.editor.textContent()).toBe('hello again');
  await until('the link', () => elementsOf(path).some(({ link }) => link === 'plan.md'));

  // The Tab key gives the keyboard to the buttons beside the link.
  await board.drawBox({ x: 160, y: 400 });
  await page.keyboard.press('Control+k');
  await page.keyboard.type('notes.md');
  // The field for the link has lost the keyboard already when the prompt is clicked, so saving
  // cannot depend on the field itself being left at that moment.
  await page.keyboard.press('Tab');
  await view.editor.click();
  await until('the second link', () => elementsOf(path).some(({ link }) => link === 'notes.md'));
});

it('leaves a prompt as it is when the drawing is clicked, or when Ctrl+Z takes back what a button has done', async () => {
  const { page, view, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  await view.editor.click();
  await page.keyboard.type('ac');
  // This puts the cursor between the two letters. If it is still there after the clicks elsewhere,
  // the next key makes 'abc'; a lost place would give 'acb' or 'bac', and lost focus would leave
  // 'ac'.
  await page.keyboard.press('ArrowLeft');
  await board.canvas.click({ position: { x: 60, y: 400 }, force: true });
  await view.main.getByText('Drawn.').click();
  await page.keyboard.type('b');

  await board.drawBox({ x: 60, y: 400 });
  // The button is there as long as something is selected, so its appearing and vanishing tells
  // whether the box is back without reading the file.
  const remove = board.button('删除');
  await remove.click();
  await remove.waitFor({ state: 'hidden' });
  // The last click was on a button that has vanished with the selection. The shortcut must still
  // reach the drawing and not take back what was typed in the prompt.
  await page.keyboard.press('Control+z');
  await remove.waitFor();

  // This click disables the button.
  await board.button('重做').click();
  await remove.waitFor({ state: 'hidden' });
  await page.keyboard.press('Control+z');
  await remove.waitFor();
  expect(await view.editor.innerText()).toBe('abc');
});

it('takes back and restores a pasted picture, and adds every picture of a drop', async () => {
  const { page, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  // A paste has no position of its own, so the pointer is moved first to give the editor one.
  // Paste and drop use different places, which keeps the pictures of the two apart.
  const send = (colours: string[], type: 'paste' | 'drop') =>
    page.evaluate(`{
      const transfer = new DataTransfer();
      for (const colour of ${JSON.stringify(colours)}) {
        const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"><path fill="' + colour + '" d="M0 0h90v60H0z"/></svg>';
        transfer.items.add(new File([svg], colour + '.svg', { type: 'image/svg+xml' }));
      }
      const canvas = document.querySelector('canvas.interactive');
      const { x, y } = canvas.getBoundingClientRect();
      const place = { clientX: x + ${type === 'drop' ? 200 : 150}, clientY: y + 400, bubbles: true };
      canvas.dispatchEvent(new PointerEvent('pointermove', place));
      if ('${type}' === 'drop') canvas.dispatchEvent(new DragEvent('drop', { dataTransfer: transfer, ...place }));
      else document.dispatchEvent(new ClipboardEvent('paste', { clipboardData: transfer }));
    }`);
  // Reduces the board to its strokes and pictures with their widths. The boxes, their labels and
  // the arrow are dropped, since an empty array adds nothing in flatMap.
  const added = () =>
    elementsOf(path).flatMap(({ type, width }) => (/image|freedraw/.test(type) ? `${type} ${width}` : []));
  // The stroke comes first so that there is an earlier step. Taking back the picture must not take
  // the stroke along.
  await board.stroke();
  await expect.poll(added).toHaveLength(1);
  const [stroke] = added();
  await page.keyboard.press('v');
  await send([RED], 'paste');
  const both = [stroke, 'image 90'];
  await expect.poll(added).toEqual(both);
  // Each pair is a key and what must be on the board after it. The picture has to be selected
  // again when it is restored, or Delete would have nothing to remove.
  for (const [keys, outcome] of [
    ['Control+z', [stroke]],
    ['Control+Shift+z', both],
    ['Delete', [stroke]],
    ['Control+z', both],
  ] as const) {
    await page.keyboard.press(keys);
    await expect.poll(added, { message: keys }).toEqual(outcome);
  }

  await send([BLUE, GREEN, RED], 'drop');
  // Counts different positions rather than pictures. Four means that the pasted one and the three
  // dropped ones each have a place of their own, and do not cover one another.
  const places = () => new Set(elementsOf(path).flatMap(({ type, x }) => (type === 'image' ? x : []))).size;
  await expect.poll(places).toBe(4);
});

it.each([90, 4800])(
  'takes back only the next step after a picture of %d pixels was added with its tool',
  async (size) => {
    const { page, board, path } = await userWithBoard();
    await board.open(path);
    await board.shows(BLUE);
    // The many random squares give the photo detail that JPEG cannot compress away, so the large
    // size is also a large file. The last expression is the result, without the prefix of the data
    // address.
    const photo = await page.evaluate<string>(`{
    const canvas = Object.assign(document.createElement('canvas'), { width: ${size}, height: ${size} });
    const context = canvas.getContext('2d');
    for (let count = 0; count < 3000; count += 1) {
      context.fillStyle = 'hsl(' + Math.random() * 360 + ' 80% 50%)';
      context.fillRect(Math.random() * ${size}, Math.random() * ${size}, 50, 50);
    }
    canvas.toDataURL('image/jpeg').split(',')[1];
  }`);
    // A picture becomes its rounded width and whether it has a file, for example '90 true'. The
    // boxes of the agent are left out by their width and label; an unlabelled one of width 40 is
    // what drawBox makes.
    const added = () =>
      elementsOf(path).flatMap(({ type, width, fileId, label }) =>
        type === 'image'
          ? `${Math.round(Number(width))} ${fileId !== null}`
          : type === 'rectangle' && !label && Number(width) === 40
            ? 'box'
            : [],
      );
    // The wait begins before the tool is chosen, because the event could otherwise pass before
    // anybody listens.
    const choosing = page.waitForEvent('filechooser');
    await board.chooseTool('image');
    await (await choosing).setFiles({
      name: 'photo.jpg',
      mimeType: 'image/jpeg',
      buffer: Buffer.from(photo, 'base64'),
    });
    const { x, y } = await board.canvasBox();
    await page.waitForTimeout(500);
    await page.mouse.click(x + 300, y + 400);
    // The picture must have its file, and a width other than 100: '100 true' is refused, while '90
    // true' and '1000 true' pass.
    await expect.poll(added).toEqual([expect.stringMatching(/^(?!100 )\d+ true$/)]);
    const [picture] = added();
    await board.drawBox({ x: 60, y: 400 });
    await expect.poll(added).toEqual([picture, 'box']);
    // The first step back removes the box and the second the whole picture. If adding the picture
    // had left more than one step, it would still be there in some form.
    await page.keyboard.press('Control+z');
    await expect.poll(added).toEqual([picture]);
    await page.keyboard.press('Control+z');
    await expect.poll(added).toEqual([]);
  },
);

it('keeps the detail of a pasted screenshot, and makes one that is too large no smaller than necessary', async () => {
  const { page, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  await board.canvas.click({ force: true, position: { x: 60, y: 400 } });
  // A picture whose file is not stored yet adds nothing to the list, so the poll goes on. Width is
  // measured by decoding the stored data, as the size of the element on the board says nothing
  // about its detail.
  const sizes = async () => {
    const { files } = read(path).canvas.document;
    const pictures = elementsOf(path).flatMap(({ fileId }) => files[String(fileId)] ?? []);
    return page.evaluate(`Promise.all(${JSON.stringify(pictures)}.map(async ({ dataURL }) => {
      const image = new Image();
      image.src = dataURL;
      await image.decode();
      return { width: image.naturalWidth, isLarge: dataURL.length > 4_100_000 };
    }))`);
  };
  // Without noise the columns alternate between two nearly equal colours, which PNG packs very
  // small. With noise each pixel has 24 random bits, so 2600 by 1600 gives about 12 million bytes,
  // far above the limit checked in sizes.
  const paste = (width: number, height: number, noise: boolean) =>
    page.evaluate(`(async () => {
      const canvas = new OffscreenCanvas(${width}, ${height});
      const context = canvas.getContext('2d');
      const picture = context.createImageData(${width}, ${height});
      const pixels = new Uint32Array(picture.data.buffer);
      pixels.forEach((_, index) => { pixels[index] = 0xff000000 | (${noise} ? Math.random() * 0xffffff : index % 2); });
      context.putImageData(picture, 0, 0);
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([await canvas.convertToBlob()], 'shot.png', { type: 'image/png' }));
      document.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
    })()`);
  const screenshot = { width: 3840, isLarge: false };
  await paste(3840, 2160, false);
  await expect.poll(sizes).toEqual([screenshot]);
  await paste(2600, 1600, true);
  // The first picture keeps its 3840 pixels because its data is small. The second has to shrink to
  // fit, but must stay wider than 1440, so a fixed reduction to a small size would fail.
  await expect.poll(sizes).toEqual([screenshot, { width: expect.toSatisfy((width) => width > 1440), isLarge: false }]);
});

it('takes back a deletion also after the user has looked at another page', async () => {
  const { page, board, path, inWorkspace } = await userWithBoard();
  writeFileSync(inWorkspace('notes.txt'), 'Notes');
  await board.open(path);
  await board.shows(BLUE);
  await board.canvas.click({ force: true, position: { x: 60, y: 400 } });
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  await expect.poll(() => elementsOf(path)).toEqual([]);
  await board.open(inWorkspace('notes.txt'));
  // Once the canvas is gone the editor has been closed, so the steps must have been kept somewhere
  // outside it.
  await board.canvas.waitFor({ state: 'detached' });
  // The steps are those of this file, not those of a copy.
  copyFileSync(path, inWorkspace('copy.vboard'));
  await board.open(inWorkspace('copy.vboard'));
  await board.button('copy.vboard').waitFor();
  await board.canvas.waitFor();
  // The copy has the same content as the board, byte for byte, so what is inside the file is not
  // enough to decide whose steps these are.
  await expect.poll(() => board.button('撤销').isDisabled()).toBe(true);
  await board.open(path);
  // Both boards are empty on screen, so only the name tells that the first one is back before the
  // button is pressed.
  await board.button(NAME).waitFor();
  await board.button('撤销').click();
  await board.shows(BLUE);
  await board.button('重做').click();
  await expect.poll(() => board.paints(BLUE)).toBe(false);
});

it('shows the place that the user has left, and the whole drawing when nothing of it is there', async () => {
  const { page, board, inWorkspace } = await userWithBoard();
  const path = inWorkspace('wide.vboard');
  const wide = createEmptyBoard({ title: 'Wide' });
  // The boxes are 90 wide and 2000 apart, so at full size the view can be moved to have one of
  // them or none.
  wide.canvas.document.elements = [BLUE, GREEN, RED].map((backgroundColor, index) => ({
    ...createBoardElement(backgroundColor, 'rectangle', index * 2000, 0),
    ...{ width: 90, height: 90, backgroundColor },
  }));
  writeFileSync(path, JSON.stringify(wide));
  writeFileSync(inWorkspace('notes.txt'), 'Notes');
  // Gives the names of the visible colours in a fixed order, so a failure reads as a list of
  // shapes instead of colour codes.
  const shown = async () => {
    const colours = { BLUE, GREEN, RED };
    const painted = await Promise.all(Object.values(colours).map((colour) => board.paints(colour)));
    return Object.keys(colours).filter((_name, index) => painted[index]);
  };
  const lookElsewhere = async () => {
    await board.open(inWorkspace('notes.txt'));
    await board.canvas.waitFor({ state: 'detached' });
    await board.open(path);
    await board.canvas.waitFor();
  };
  await board.open(path);
  await expect.poll(shown).toEqual(['BLUE', 'GREEN', 'RED']);

  // At full size, the panel has room for one of them.
  await board.canvas.click({ force: true, position: { x: 60, y: 400 } });
  await page.keyboard.press('Shift+)');
  // The middle of the whole drawing is near x = 2045, in the green box. Moving on by 2100 gives
  // 4145, close to the red box at 4000.
  await page.mouse.wheel(2100, 0);
  await expect.poll(shown).toEqual(['RED']);
  // The image of the canvas is compared as a whole, so the return has to restore the exact
  // position and zoom and not merely show the same box.
  const picture = () => board.canvas.evaluate((canvas) => canvas.toDataURL());
  const left = await picture();
  await lookElsewhere();
  await expect.poll(picture).toBe(left);

  // This goes far past the last box. Restoring an empty view would leave the user with no hint of
  // where the drawing is, hence the whole of it is expected.
  await page.mouse.wheel(9000, 0);
  await expect.poll(shown).toEqual([]);
  await lookElsewhere();
  await expect.poll(shown).toEqual(['BLUE', 'GREEN', 'RED']);

  // After a start of the program, only the file knows the place.
  wide.canvas.document.appState = { zoom: { value: 1 }, scrollX: -1900, scrollY: 200 };
  // The new id keeps the program from applying a view that it remembers for the other board. With
  // scrollX at -1900, the green box at 2000 appears 100 from the left edge, while the blue one is
  // at -1900 and the red one at 2100, both out of view.
  writeFileSync(inWorkspace('other.vboard'), JSON.stringify({ ...wide, boardId: randomUUID() }));
  await board.open(inWorkspace('other.vboard'));
  await expect.poll(shown).toEqual(['GREEN']);
});

it('measures a pasted table in its own font, also when that has yet to be loaded', async () => {
  const { page, board, inWorkspace } = await userWithBoard();
  // A text on the board would have loaded the font.
  const path = inWorkspace('empty.vboard');
  writeFileSync(path, JSON.stringify(createEmptyBoard({ title: 'Empty' })));
  await board.open(path);
  await board.canvas.click({ force: true, position: { x: 60, y: 400 } });
  const widths = () => elementsOf(path).map(({ width }) => width);
  // The first paste meets a font that is not loaded, the second one that is. Equal widths mean
  // that the first was measured in the right font too. The two cells are separated by a tab, which
  // is what makes the text a table.
  for (const count of [1, 2]) {
    await page.evaluate(`{
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', 'Ada\\tParis');
      document.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
    }`);
    await expect.poll(widths).toHaveLength(count);
  }
  expect(widths()[0]).toBe(widths()[1]);
});

it('shows help without links to the makers of the canvas, and closes it with Escape', async () => {
  const { page, board, path } = await userWithBoard();
  await board.open(path);
  await board.chooseTool('rectangle');
  await page.keyboard.press('Shift+?');
  const help = page.getByText('快捷键列表');
  await help.waitFor();
  // The help must be open before this check, as a text that has not been shown yet would also
  // count as not visible.
  expect(await page.getByText('提交反馈').isVisible()).toBe(false);
  await page.keyboard.press('Escape');
  await help.waitFor({ state: 'hidden' });
});

it('zooms the drawing and duplicates the selection with the keys that the program uses elsewhere', async () => {
  const { page, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  await board.drawBox({ x: 60, y: 400 });
  // The steps are 1, 0.9, 0.8 and back to 0.9, which is the value expected in the file at the end.
  for (const key of ['0', '-', '-', '=']) await page.keyboard.press(`Control+${key}`);
  await page.keyboard.press('Control+d');
  // Boxes of the agent are wider, so a width of 40 finds the drawn box and its duplicate. The zoom
  // is read after this wait since it reaches the file together with them.
  await until('both boxes', () => elementsOf(path).filter(({ width }) => width === 40).length === 2);
  expect(read(path).canvas.document.appState.zoom).toEqual({ value: 0.9 });
});

it('copies a selection as elements for boards, and as its texts and pictures for the prompt', async () => {
  const { page, view, board, path } = await userWithBoard();
  const composer = await ComposerView.of(page);
  // Parallel tests share the system's clipboard.
  await page.evaluate(`Clipboard.prototype.write = async ([item]) => {
    const read = async (type) => (await item.getType(type)).text();
    window.copied = { text: await read('text/plain'), html: await read('text/html') };
  }`);
  const copied = () => page.evaluate<{ text: string; html: string } | null>('window.copied');
  const typesOnBoard = () => elementsOf(path).map(({ type }) => type);
  await board.open(path);
  await board.shows(BLUE);
  await board.canvas.click({ force: true, position: { x: 20, y: 300 } });
  await composer.paste({ file: { name: 'a.png', type: 'image/png', base64: PNG } });
  await expect.poll(typesOnBoard).toContain('image');
  // Remembered before anything is copied, so that the check after the paste can demand the same
  // kinds a second time and in the same order.
  const types = typesOnBoard();

  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+c');
  const clipboard = await until('the copy', copied);
  // The labels of the boxes are the only text, with an empty line between them; the arrow and the
  // picture add none. The elements and the picture must therefore travel in the HTML part.
  expect(clipboard.text).toBe('步骤 a\n\n步骤 b');
  // Without this, the next wait would end at once with the copy that the keys have made.
  await page.evaluate('window.copied = null');
  await board.canvas.click({ force: true, button: 'right' });
  await board.editor.locator('.context-menu').getByText('拷贝', { exact: true }).click();
  expect(await until('the copy by the menu', copied)).toEqual(clipboard);

  await composer.paste(clipboard);
  await expect.poll(typesOnBoard).toEqual([...types, ...types]);
  await view.editor.click();
  // The very same data goes to the prompt that has just been pasted on the board. Here it must
  // become the texts followed by the picture as an attachment.
  await composer.paste(clipboard);
  await expect.poll(() => composer.content()).toMatch(/^步骤 a\n\n步骤 b\[pasted-.*\.png\] $/);
});

it('keeps the context menu inside the panel', async () => {
  const { page, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  const canvas = await board.canvasBox();
  const menu = board.editor.locator('.context-menu');
  // The clicks are 30 from the right edge and 600, 250 and 10 above the lower one, so the menu has
  // to move sideways each time and, in the low places, upwards as well.
  for (const heightBelow of [600, 250, 10]) {
    const position = { x: canvas.width - 30, y: canvas.height - heightBelow };
    await board.canvas.click({ force: true, button: 'right', position });
    // The menu may be put in its place only after it has appeared, so its box is measured
    // repeatedly. Without a box the result is null and the wait goes on.
    await until('the whole menu', async () => {
      const box = await menu.boundingBox();
      return box && box.x + box.width <= canvas.x + canvas.width && box.y + box.height <= canvas.y + canvas.height;
    });
    await page.keyboard.press('Escape');
    await menu.waitFor({ state: 'hidden' });
  }
});

it('shows the whole link field of an element at the edge of the panel, and offers no embedded pages', async () => {
  const { page, board, path } = await userWithBoard();
  await board.open(path);
  await board.shows(BLUE);
  const canvas = await board.canvasBox();
  const field = board.editor.locator('.excalidraw-hyperlinkContainer');
  // The drawn box is 40 wide, so the second one ends 20 before the right edge of the canvas, as
  // near to it as the first is to the left one.
  for (const [index, x] of [20, canvas.width - 60].entries()) {
    await page.keyboard.press('Escape');
    await board.drawBox({ x, y: canvas.height - 130 });
    await page.keyboard.press('Control+k');
    await field.getByRole('textbox').fill(`https://example.com/${index}`);
    await page.keyboard.press('Enter');
    await field.getByRole('link').waitFor();
    const box = await field.boundingBox();
    expect(box?.x).toBeGreaterThanOrEqual(canvas.x);
    // If the field has no box, Number gives NaN and the comparison fails, so a field that has
    // vanished cannot pass.
    expect(Number(box?.x) + Number(box?.width)).toBeLessThanOrEqual(canvas.x + canvas.width);
  }
  // The last button removes the link of the second box. Waiting for one link instead of none shows
  // that the first box keeps its own.
  await field.getByRole('button').last().click();
  await until('one link', () => elementsOf(path).filter(({ link }) => link).length === 1);

  await board.button('更多工具').click();
  // The entry for the frame tool proves that the menu is open, without which the missing entry for
  // embedded pages would mean nothing.
  await board.editor.getByText('画框工具').waitFor();
  expect(await board.editor.getByText('嵌入网页').isVisible()).toBe(false);
});
