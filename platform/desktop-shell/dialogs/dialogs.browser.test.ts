/*
 * Drives real dialog windows in a running test shell. A test asks `dialogs` for a box or chooser
 * and keeps the promise, finds the dialog's page, acts on it through the test driver or with X
 * input, and then checks what the promise gives. Awaiting the promise first would hang, as it
 * settles only when the dialog closes. One shell and one `work` folder serve the whole run, so
 * files stay from test to test: the folder made in a later test would spoil the exact listings of
 * an earlier one if their order were swapped.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { Dialogs, MessageBoxOptions } from '../index.ts';
import { eventually, soon, TestShell } from '../testing/test-shell.ts';

/**
 * The default button, the cancel button and the first one all differ, so the answers 1, 2 and 0
 * tell Enter, Escape and a click apart.
 */
const QUESTION: MessageBoxOptions = {
  kind: 'warning',
  title: '退出Velmor',
  message: '仍有任务尚未结束',
  buttons: ['继续退出', '稍后', '取消'],
  defaultButton: 1,
  cancelButton: 2,
};

let running: TestShell;
let dialogs: Dialogs;
let folder: string;

beforeAll(async () => {
  running = await TestShell.start('desktop');
  dialogs = running.shell.dialogs;
  folder = join(running.home, 'work');
  // The names exercise the listing: b2 before b10 needs numeric order, "PNG" needs a filter that
  // ignores case, and zoo/c.png brings a folder with it.
  for (const name of ['b10.png', 'b2.PNG', 'notes.txt', '.hidden.png', 'zoo/c.png']) running.write(`work/${name}`, 'x');
});
// Some tests leave a dialog unanswered, which must not be there for the next one.
afterEach(() => running.closeWindows());
afterAll(() => running.stop());

/** The dialog may be closed before the test driver has finished its action. */
function last(act: Promise<void>): Promise<void> {
  // Only an error that speaks of closing is accepted. Any other message fails the expectation and
  // with it the test.
  return act.catch((error: Error) => expect(error.message).toContain('closed'));
}

/**
 * Exact, so that a short label does not also find a longer one that contains it.
 */
const press = (dialog: Page, name: string) => last(dialog.getByRole('button', { name, exact: true }).click());
const entries = (dialog: Page) => dialog.locator('[role=option] span').allTextContents();

/**
 * Does not wait for the new listing, so callers poll for the entries or the message that they
 * expect.
 */
async function typePath(dialog: Page, path: string): Promise<void> {
  await dialog.getByLabel('路径').fill(path);
  await last(dialog.getByLabel('路径').press('Enter'));
}

test.each<[string, (dialog: Page) => Promise<unknown>, number]>([
  ['a button', (dialog) => press(dialog, '继续退出'), 0],
  ['Enter', () => running.xdotool('key', 'Return'), 1],
  ['Escape', () => running.xdotool('key', 'Escape'), 2],
  ['the close button', () => running.xdotool('key', 'alt+F4'), 2],
])('a message box is answered by %s', async (_name, act, index) => {
  const answer = dialogs.showMessage(QUESTION);
  const dialog = await running.nextDialog();
  await dialog.getByText(QUESTION.message).waitFor();
  // xdotool sends keys to whichever window is active, so the box must have the focus before the
  // test acts.
  await soon(async () => expect(await running.xdotool('getactivewindow', 'getwindowname')).toBe(QUESTION.title));
  // A dialog does not count among the windows that the shell lists for the app.
  expect(running.shell.windows.all()).toEqual([]);
  await act(dialog);
  expect(await answer).toBe(index);
});

// In the first row the default is 0 and cancel is 1, so the default moves to the end and leaves
// "取消" on the left. In the second row both are 0 and nothing moves.
test.each([
  [['继续', '取消'], 1],
  [['取消', '放弃'], 0],
])(
  'a message box with the buttons %j and the default of the first one shows "cancel" on the left',
  async (buttons, cancelButton) => {
    // Left unanswered on purpose; the test looks only at the order of the buttons.
    void dialogs.showMessage({ ...QUESTION, buttons, defaultButton: 0, cancelButton });
    const dialog = await running.nextDialog();
    await dialog.getByText(QUESTION.message).waitFor();
    expect((await dialog.getByRole('button').allTextContents())[0]).toBe('取消');
  },
);

test('a message box grows with its text, shows it as plain text, and closes with its window', async () => {
  const { window } = await running.open();
  const answer = dialogs.showMessage({ ...QUESTION, detail: '<b>line</b>\n'.repeat(8), window });
  const dialog = await running.nextDialog();
  await dialog.getByText('<b>line</b>').waitFor();
  // The box opens 164 high, so passing 250 shows that it has grown. The equal heights show that
  // the window fits the text exactly.
  await dialog.waitForFunction('innerHeight > 250 && innerHeight === document.body.offsetHeight');
  window.close();
  // No button was pressed, so this is the index of the cancel button.
  expect(await answer).toBe(2);
});

test.each(['showMessage', 'askText'] as const)('%s keeps its box in front of a window in use', async (ask) => {
  const { window, page } = await running.open();
  const buttons: [string, string] = ['确定', '取消'];
  // One set of options serves both calls: `askText` needs `text` and sets its own cancel button,
  // and `showMessage` does not read `text`.
  const answer = dialogs[ask]({ ...QUESTION, buttons, cancelButton: 1, text: '', inFrontOf: window });
  const dialog = await running.nextDialog();
  const activeTitle = () => running.xdotool('getactivewindow', 'getwindowname');
  await soon(async () => expect(await activeTitle()).toBe(QUESTION.title));
  // A point just inside the page, in screen coordinates, because the click comes from the X
  // pointer and not from the test driver.
  const [x, y] = await page.evaluate<[number, number]>('[screenX + 20, screenY + 15]');
  await running.xdotool('mousemove', x, y, 'click', 1);
  await soon(async () => expect(await activeTitle()).toBe('Window'));
  await running.xdotool('type', 'on');
  await soon(async () => expect(await page.inputValue('#field')).toBe('on'));
  // This property lists the windows from bottom to top, so the last id is the frontmost one. It
  // must be the box even though the window behind it has the focus.
  const front = execFileSync('xprop', ['-root', '_NET_CLIENT_LIST_STACKING']).toString().trim().split(/[ ,]+/).at(-1);
  expect(await running.xdotool('getwindowname', String(front))).toBe(QUESTION.title);
  await press(dialog, '取消');
  expect(await answer).toBe(ask === 'askText' ? null : 1);
});

test('a box is closed by its signal, as if the user had cancelled', async () => {
  const asking = new AbortController();
  const answer = dialogs.showMessage({ ...QUESTION, signal: asking.signal });
  // Waits until the box is drawn, so that the signal meets an open window and not the early return
  // before it is opened.
  await (await running.nextDialog()).getByText(QUESTION.message).waitFor();
  asking.abort();
  expect(await answer).toBe(2);
});

test('a page’s yes/no box holds the page until the user has answered, in the page’s language', async () => {
  const { page } = await running.open();
  for (const [language, button, expected] of [
    ['en', 'Cancel', false],
    ['zh', '确定', true],
  ] as const) {
    await page.evaluate(`document.documentElement.lang = '${language}'`);
    // Not awaited here: `confirm` holds the page until the box is answered, and the answer comes
    // from the next step.
    const answer = page.evaluate(`confirm('删除？')`);
    await press(await running.nextDialog(), button);
    expect(await answer).toBe(expected);
  }
  // The page must take clicks and keys again once its boxes are gone.
  await page.click('#field');
  await page.keyboard.type('on');
  expect(await page.inputValue('#field')).toBe('on');
});

test.each<[string, (dialog: Page) => Promise<unknown>, string | null]>([
  ['Enter in the line', (dialog) => last(dialog.keyboard.press('Enter')), 'Li'],
  ['the first button', (dialog) => press(dialog, '确定'), 'Li'],
  ['the second button', (dialog) => press(dialog, '取消'), null],
  ['Escape', (dialog) => last(dialog.keyboard.press('Escape')), null],
])('a question for a text is answered by %s; typing replaces the text that it begins with', async (_, act, answer) => {
  const buttons: [string, string] = ['确定', '取消'];
  const asked = dialogs.askText({ title: 'Shop', message: 'shop.example', detail: 'Name?', text: 'Ann', buttons });
  const dialog = await running.nextDialog();
  expect(await dialog.getByRole('textbox', { name: 'Name?' }).inputValue()).toBe('Ann');
  // Typed without a click first. The field has the focus and its text is selected, so "Li" takes
  // the place of "Ann".
  await dialog.keyboard.type('Li');
  await act(dialog);
  expect(await asked).toBe(answer);
});

test('an error that repeats itself shows one box', async () => {
  const printed = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The second call comes while the first box is still pending, so it is printed but opens
  // nothing.
  for (const text of ['first', 'second']) dialogs.showError('程序异常', text);
  await (await running.nextDialog()).getByText('first').waitFor();
  // A box asked for afterwards has to be the next dialog to appear. A second error box would have
  // come before it.
  void dialogs.showMessage(QUESTION);
  await (await running.nextDialog()).getByText(QUESTION.message).waitFor();
  expect(printed).toHaveBeenCalledTimes(2);
});

test('files are listed by filter and chosen together', async () => {
  const filters = [
    { name: '图片', extensions: ['png'] },
    { name: '所有文件', extensions: ['*'] },
  ];
  const answer = dialogs.openFiles({ filters, multiple: true });
  const dialog = await running.nextDialog();
  await typePath(dialog, '~/work');
  // With the first filter, notes.txt is missing and b2.PNG is kept despite its capitals. The
  // folder comes first, and the hidden file waits for its checkbox.
  await soon(async () => expect(await entries(dialog)).toEqual(['zoo', 'b2.PNG', 'b10.png']));
  await dialog.getByLabel('文件类型').selectOption('所有文件');
  await dialog.getByLabel('显示隐藏项').check();
  const all = ['zoo', '.hidden.png', 'b2.PNG', 'b10.png', 'notes.txt'];
  await soon(async () => expect(await entries(dialog)).toEqual(all));

  await dialog.getByRole('option', { name: 'b2.PNG' }).click();
  // Extends the selection from b2.PNG to the end, which takes in b10.png and notes.txt. The click
  // with Control then takes b10.png out again.
  await dialog.keyboard.press('Shift+End');
  await dialog.getByRole('option', { name: 'b10.png' }).click({ modifiers: ['Control'] });
  await press(dialog, '打开');
  expect(await answer).toEqual({ canceled: false, filePaths: [join(folder, 'b2.PNG'), join(folder, 'notes.txt')] });
});

test('a folder can be made and chosen while another dialog is open; wrong paths and names are explained', async () => {
  // Opened first and answered last, to show that two choosers do not disturb each other.
  const other = dialogs.openFiles({});
  const otherDialog = await running.nextDialog();
  const answer = dialogs.openFolder({ canCreate: true });
  const dialog = await running.nextDialog();
  await typePath(dialog, '/no/such/folder');
  await dialog.getByText('找不到这个位置').waitFor();
  await typePath(dialog, folder);
  // Where a folder is wanted, the files beside it are not listed.
  await soon(async () => expect(await entries(dialog)).toEqual(['zoo']));

  await press(dialog, '新建文件夹');
  const field = dialog.getByRole('textbox', { name: '新建文件夹' });
  // "../out" is refused for its slash before the disk is touched, while "zoo" is refused because
  // making it fails.
  for (const [name, text] of [
    ['../out', '不含'],
    ['zoo', '已经存在'],
  ] as const) {
    await field.fill(name);
    await field.press('Enter');
    await dialog.getByText(text).waitFor();
  }
  await field.fill('新项目');
  await field.press('Enter');
  // The chooser moves into the folder it has made, so the button can then choose that folder with
  // no entry selected.
  await eventually(async () => (await dialog.getByLabel('路径').inputValue()).endsWith('新项目'));
  await press(dialog, '选择');
  expect(await answer).toEqual({ canceled: false, filePaths: [join(folder, '新项目')] });
  expect(existsSync(join(folder, '新项目'))).toBe(true);

  await press(otherDialog, '取消');
  expect(await other).toEqual({ canceled: true, filePaths: [] });
});

test('saving adds the filter’s extension and asks before it replaces a file', async () => {
  const answer = dialogs.saveFile({
    defaultPath: join(folder, 'board.png'),
    filters: [{ name: 'PNG', extensions: ['png'] }],
  });
  const dialog = await running.nextDialog();
  await soon(async () => expect(await dialog.getByLabel('文件名').inputValue()).toBe('board.png'));
  // Typed without an extension, so the filter's "png" is added and the result meets the b10.png
  // that is already there.
  await dialog.getByLabel('文件名').fill('b10');
  // The second click of a double click, which comes with the question
  await dialog.evaluate(`{
    const button = document.querySelector('.main');
    new MutationObserver(() => button.click()).observe(button, { childList: true });
  }`);
  await press(dialog, '保存');
  await dialog.getByText('要替换它吗').waitFor();
  await new Promise((resolve) => setTimeout(resolve, 600));
  await press(dialog, '替换');
  expect(await answer).toEqual({ canceled: false, filePath: join(folder, 'b10.png') });
});
