/*
 * Drives the edit actions against real pages in a headless shell and compares the file on disk
 * with what it should hold. The helper editing() writes a page, opens it in a view and registers
 * the actions with a small fake tab manager; its helpers send mouse and key events through the
 * debugger. A typical test picks an element, types or applies an edit, asks for a save and reads
 * the file. The shell is shared, while each call of editing() gets its own workspace folder and
 * view.
 */
import { chmodSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { BrowserEditActions } from '@velmor/shared/actions/browser-edit';
import type { BrowserTabSummary } from '@velmor/shared/actions/browser-tab';
import type { EditElementSelection } from '@velmor/shared/page-editing';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { eventually, TestShell } from '../../../../platform/desktop-shell/testing/test-shell.ts';
import { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { tabKeyOf } from '../driving/tab-key.ts';
import { BrowserTabRecord } from '../tabs/browser-tab.ts';
import { browserRuntimeId } from '../tabs/runtime-id.ts';
import { MAX_TABS } from '../tabs/tab-limit.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { registerEditActions } from './edit-actions.ts';
import { EditModeController } from './edit-mode-controller.ts';

/**
 * Spelled out instead of imported, so a change to the wording shows up here.
 */
const CHANGED_OUTSIDE = 'The HTML file changed outside the editor. Reload before saving.';
/**
 * All the structural tags are written out, so the expected file can be built from the body alone
 * and compared as a whole.
 */
const documentOf = (body: string, head = '<meta charset="utf-8">') =>
  `<!DOCTYPE html>\n<html><head>${head}</head><body>${body}</body></html>`;

/** Of the modifier keys. */
const CONTROL = 2;

/**
 * Takes the prefix off the action names, so 'browser:editSaveHtml' can be asked for as 'SaveHtml'.
 */
type Action = keyof BrowserEditActions extends `browser:edit${infer Name}` ? Name : never;

let running: TestShell;
/**
 * Numbers the workspaces. A folder of its own lets a test list the directory and find any
 * temporary file left behind.
 */
let folders = 0;

beforeAll(async () => {
  running = await TestShell.start('headless');
});
afterAll(() => running.stop());

/** A real page in a view, behind the edit actions. */
async function editing(content: string | Buffer) {
  const file = running.write(`workspace-${++folders}/page.html`, content);
  const view = running.shell.views.create({ partition: 'tabs' });
  onTestFinished(() => view.destroy());
  await view.loadUrl(pathToFileURL(file).href);
  // click, press and type send their commands through the debugger, so it must be attached before
  // them.
  await view.debugger.attach('1.3');
  // The view only asks after a press that has come through a window.
  view.asksToStay = async () =>
    (await view.runScript(`!dispatchEvent(new Event('beforeunload', { cancelable: true }))`)) === true;
  // The manager hands out this same object, so a test can change the tab's state by assigning to
  // it.
  const tab = { sessionId: 'mine', isAiTab: false, agentControlled: false } as BrowserTabSummary;
  const record = new BrowserTabRecord('mine', view.url, false, 'automation');
  const manager = {
    recordOf: () => record,
    getTabSummary: (id: string) => (id === 'tab' ? tab : null),
    // The wider return type lets a test replace this with a function that returns null.
    getTabWebContents: (): typeof view | null => view,
  };
  const actions = new ActionDispatcher();
  const scopes = { resolveScopeViewManager: () => manager };
  const controller = new EditModeController();
  registerEditActions(actions, { scopes, controller, log: { warn: () => {} } });

  // The given parameters come last and so can override the scope, for example with another
  // session. A refused action is not thrown: it comes back as a reply with its code and message.
  async function ask(action: Action, params: object = {}) {
    const scope = { workspacePath: dirname(file), sessionId: 'mine', tabId: 'tab' };
    const [reply] = await actions.emitWithReturn(`browser:edit${action}`, { ...scope, ...params });
    return reply ?? expect.fail('No reply');
  }
  // Clicks 8 pixels below the element's top edge and by default 4 pixels in from its left. A
  // larger value of right reaches past a short text. The selector is put between single quotes and
  // must contain none.
  async function click(selector: string, { right = 4, clickCount = 1 } = {}): Promise<void> {
    const box = `document.querySelector('${selector}').getBoundingClientRect().toJSON()`;
    const { x, y } = (await view.runScript(box)) as { x: number; y: number };
    for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
      const button = type === 'mouseMoved' ? 'none' : 'left';
      await view.debugger.sendCommand('Input.dispatchMouseEvent', { type, x: x + right, y: y + 8, button, clickCount });
    }
  }
  // Without text the key only acts as a key. Enter needs '\r' to make a line break.
  async function press(key: string, code: string, windowsVirtualKeyCode: number, text?: string, modifiers = 0) {
    for (const type of ['keyDown', 'keyUp']) {
      const event = { type, key, code, windowsVirtualKeyCode, text, modifiers };
      await view.debugger.sendCommand('Input.dispatchKeyEvent', event);
    }
  }
  /** Gives the pick's answer, once the picker waits in the page. */
  async function startPick() {
    // Entries of an earlier pick would satisfy the wait below at once, before the new pick has
    // reached the page. On a fresh page the controller does not exist yet.
    await view.runScript('window.__velmorBrowserPickerController?.waiting.splice(0)');
    const answer = ask('PickElement');
    await eventually(() => view.runScript('window.__velmorBrowserPickerController?.waiting.length'));
    // Wrapped in an object, because an async function would otherwise wait for the promise it
    // returns, and the click that settles it comes later.
    return { answer };
  }
  return {
    file,
    view,
    tab,
    record,
    manager,
    controller,
    ask,
    click,
    startPick,
    // Only right for UTF-8 pages. The tests of other encodings read the bytes as Latin-1.
    saved: () => readFileSync(file, 'utf8'),
    press,
    /** Also selects the whole text, to replace it. */
    async pick(selector: string) {
      const { answer } = await startPick();
      await click(selector);
      const selection = (await answer).data as EditElementSelection;
      // Skipped when nothing was picked, as the keys would then go to the page itself.
      if (selection?.kind !== 'none') await press('a', 'KeyA', 65, undefined, CONTROL);
      return selection;
    },
    // Inserts the text in one go without key events, much like an input method.
    type: (text: string) => view.debugger.sendCommand('Input.insertText', { text }),
    undo: () => press('z', 'KeyZ', 90, undefined, CONTROL),
  };
}

test('typing replaces the picked text, no marks are saved, and the page gets neither click nor key', async () => {
  // The page's script records each click and key press that gets through to it, and the list must
  // be empty at the end.
  const rest = `<p contenteditable="plaintext-only">own</p><p>see <a href="other.html">link</a></p>
<script>heard = []; onclick = onkeydown = ({ type }) => heard.push(type)</script>`;
  const { file, view, ask, pick, click, type, press, saved, startPick } = await editing(
    documentOf(
      `<div id="a.b"><h1>x</h1><h1 class="big red more">Old\n title</h1></div><button><b>Go</b> on</button>${rest}`,
    ),
  );
  // The usual umask takes write permission from a new file, so this mode only survives if the save
  // restores it explicitly.
  chmodSync(file, 0o666);
  // The dot in the id is escaped in the selector, the label stops after two classes, and the line
  // break in the text is read as a space.
  expect(await pick('.big')).toMatchObject({
    selector: 'div#a\\.b > h1:nth-of-type(2)',
    kind: 'text',
    label: 'h1.big.red',
    text: 'Old title',
    style: { fontSize: '32px' },
  });
  expect((await ask('AutoSaveHtml')).data).toMatchObject({ skipped: true });
  await type('新');
  await ask('ApplyStyle', { selector: '.big', property: 'fontSize', value: '20px' });

  await pick('b');
  await type('a');
  // No text goes with this key, yet the saved text must have the space. In a button the key would
  // otherwise press it.
  await press(' ', 'Space', 32);
  await type('b');
  await pick('[contenteditable=plaintext-only]');
  // Imitates a node that the program itself has put into the page. It must not appear in the file.
  await view.runScript(`document.body.insertAdjacentHTML('beforeend', '<i data-velmor-host-node="cursor"></i>')`);
  await ask('AutoSaveHtml');
  const edited = '<div id="a.b"><h1>x</h1><h1 class="big red more" style="font-size: 20px;">新</h1></div>';
  // Editable text may hold a no-break space where a space was typed, so both forms are accepted.
  expect(saved().replace('&nbsp;', ' ')).toBe(documentOf(`${edited}<button><b>a b</b> on</button>${rest}`));
  // The mode is unchanged, and no temporary file is left beside the page.
  expect([statSync(file).mode & 0o777, readdirSync(dirname(file))]).toEqual([0o666, ['page.html']]);

  expect(await pick('a')).toMatchObject({ kind: 'none' });
  expect(await view.runScript(`[heard, document.querySelector('p').contentEditable]`)).toEqual([[], 'plaintext-only']);

  // A click in the edited text only places the caret, and Escape removes the picker.
  await pick('h1');
  // The heading is already being edited, so the click does not answer this second pick. Escape
  // does, with null.
  const { answer } = await startPick();
  await click('h1');
  await press('Escape', 'Escape', 27);
  expect(await answer).toEqual({ code: 0, data: null, msg: 'ok' });
});

test('what is typed after the last automatic save is written before the tab ends', async () => {
  const { controller, file, view, pick, type, saved } = await editing(documentOf('<h1>Title</h1>'));
  // The key has to equal the one the actions derive from the same folder and tab id, or
  // saveLastEdits would find no session.
  const runtimeId = browserRuntimeId(dirname(file));
  // Without a session there is nothing to save, and the call simply returns.
  await controller.saveLastEdits();
  await pick('h1');
  await type('Last words');
  // The key of another tab must leave this page's edits unsaved.
  await controller.saveLastEdits(tabKeyOf(runtimeId, 'other'));
  expect(saved()).toContain('<h1>Title</h1>');
  await controller.saveLastEdits(tabKeyOf(runtimeId, 'tab'));
  expect(saved()).toContain('<h1>Last words</h1>');

  await type('!');
  // Once the view is gone its page cannot be read. The call must still resolve, and the file keeps
  // what was saved before.
  view.destroy();
  await controller.saveLastEdits();
  expect(saved()).toContain('<h1>Last words</h1>');
});

test('the rest of the file stays as its author has written it', async () => {
  // CRLF line ends, unquoted attributes, a named reference and omitted end tags would all change
  // if the document were written anew from its tree.
  const content = `<!doctype html>\r
<html lang=zh>\r
<meta charset='utf-8'>\r
<h1\r
   class="big">Report &copy; 2026</h1>\r
<table><tr><td>Open<td id=second>Open<tr><td>Open</table>\r
</html>\r
`;
  const { ask, pick, type, saved } = await editing(content);
  await pick('h1');
  await type('New');
  await ask('AutoSaveHtml');
  // The first save has shortened the file, so this edit must find its place in the new version.
  await pick('#second');
  await type('Done');
  await ask('SaveHtml');
  expect(saved()).toBe(content.replace('Report &copy; 2026', 'New').replace('id=second>Open', 'id=second>Done'));
});

test.each([`<h1\n  class="big"\n  title="A"\n>`, `<h1 class='big' title='A'>`, '<h1 class=big title=A>'])(
  'a chosen style is all that changes in a tag written as %j',
  async (tag) => {
    // The second heading has the same class and must stay without the style.
    const content = `<!doctype html>\n<html lang='zh'>\n<meta charset='utf-8'>\n${tag}Old</h1>\n<h1 class='big'>Other</h1>\n`;
    const { ask, pick, saved } = await editing(content);
    const { selector } = await pick('h1');
    await ask('ApplyStyle', { selector, property: 'fontSize', value: '20px' });
    await ask('SaveHtml');
    // The pattern takes the closing bracket with a line break before it, if there is one, and puts
    // both back after the attribute. '<h1 class=big title=A>' thus ends in 'title=A
    // style="font-size: 20px;">'.
    expect(saved()).toBe(content.replace(tag, tag.replace(/\n?>$/, ' style="font-size: 20px;"$&')));
  },
);

test('a chosen style also beats an important rule of the page, and is marked as important only then', async () => {
  // The transition delays the computed colour, so a chosen colour that works can look as if it had
  // no effect for a moment.
  const rules = 'p { transition: color 0.1s } .text-white { color: white !important }';
  // With a style given, the first paragraph gets that style and the second the plain colour
  // without '!important'. Without one, neither has a style attribute.
  const page = (style = '') =>
    documentOf(
      `<style>${rules}</style><p class="text-white"${style}>Text</p><p id="plain"${style && ' style="color: rgb(255, 0, 0);"'}>Text</p>`,
    );
  const { view, ask, pick, saved } = await editing(page());
  for (const target of ['.text-white', '#plain']) {
    const { selector } = await pick(target);
    await ask('ApplyStyle', { selector, property: 'color', value: '#ff0000' });
  }
  // The colour only arrives when the transition has ended.
  await eventually(() => view.runScript(`getComputedStyle(document.querySelector('p')).color === 'rgb(255, 0, 0)'`));
  await ask('AutoSaveHtml');
  expect(saved()).toBe(page(' style="color: rgb(255, 0, 0) !important;"'));
});

test('undo also takes back chosen styles, and typing between them in its turn', async () => {
  const page = (text: string, style = '') => documentOf(`<p${style}>${text}</p><hr>`);
  const { ask, pick, click, type, undo, saved, startPick } = await editing(page('Old'));
  const { selector } = await pick('p');
  const choose = (property: string, value: string) => ask('ApplyStyle', { selector, property, value });
  await choose('backgroundColor', '#ff0000');
  await type('New');
  await choose('fontSize', '20px');
  await choose('fontSize', '30px');
  await click('hr');
  const red = ' style="background-color: rgb(255, 0, 0);"';
  // The first undo takes back 20px and 30px together: choices of the same property in a row are
  // one step. The second removes the typing and the third the background.
  for (const expected of [page('New', red), page('Old', red), page('Old')]) {
    const { answer } = await startPick();
    await undo();
    await ask('AutoSaveHtml');
    expect(saved()).toBe(expected);
    // The undo itself answers the waiting pick with the element it changed, so the panel can show
    // the restored values.
    expect((await answer).data).toMatchObject({ selector, style: { fontSize: '16px' } });
  }
});

test('typed and pasted lines stay in their paragraph, which can be picked again', async () => {
  const { ask, pick, type, press, saved } = await editing(documentOf('<p>text</p><h1>Title</h1>'));
  await pick('p');
  await type('one');
  // Enter would normally split the paragraph. The file must get a line break within it instead.
  await press('Enter', 'Enter', 13, '\r');
  await type('two\nthree');
  await pick('h1');
  await ask('AutoSaveHtml');
  expect(saved()).toBe(documentOf('<p>one<br>two<br>three</p><h1>Title</h1>'));
  expect(await pick('p')).toMatchObject({ tagName: 'p' });
});

test('pasting and the keys for bold and italics bring no formatting into a text', async () => {
  const list = '<ul style="color: red"><li><b>two</b></li><li>three</li></ul>';
  const { view, ask, pick, press, type, saved } = await editing(documentOf(`<p>text</p>${list}`));
  // Sends an editing command along with an empty key event, as a menu or a shortcut would trigger
  // it.
  const run = (command: string) =>
    view.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  // Copied from the page itself, so the clipboard holds the list's markup with its red colour and
  // bold text.
  await view.runScript('getSelection().selectAllChildren(document.querySelector("ul"))');
  await run('copy');
  await pick('p');
  await press('b', 'KeyB', 66, undefined, CONTROL);
  await type('one ');
  await run('toggleItalic');
  await run('paste');
  await pick('li + li');
  await ask('AutoSaveHtml');
  // The two list items arrive as two lines, and neither the pasted nor the toggled formatting
  // remains.
  expect(saved()).toBe(documentOf(`<p>one two<br>three</p>${list}`));
  expect(await pick('p')).toMatchObject({ tagName: 'p' });
});

test('a click in the edited text places the caret, and neither follows its link nor runs the page’s handler', async () => {
  const link = '<a href="#away" onclick="document.title = 1"><span>Word</span></a>';
  const { view, pick, click } = await editing(documentOf(link));
  await pick('span');
  // The text gets the focus once more at the frame after the pick.
  await view.runScript('new Promise(requestAnimationFrame)');
  await click('span');
  // An unchanged hash means the link was not followed, and an empty title that its handler did not
  // run. 'Caret' shows that the click replaced the selection of the whole text.
  expect(await view.runScript('[location.hash, document.title, getSelection().type]')).toEqual(['', '', 'Caret']);
});

test('typing changes a text where it was clicked, and undo also reaches the texts that were edited before', async () => {
  const original = documentOf('<p>Our plan</p><h1>Title</h1><button><b>Go</b> on</button><hr>');
  const { ask, click, type, undo, saved, startPick } = await editing(original);
  // One pick is enough for all three texts, as each later click moves the editing to another
  // element.
  await startPick();
  for (const selector of ['p', 'h1', 'button']) {
    // 300 pixels lie beyond the short texts, so the caret goes to their end. In the button 8
    // pixels put it at the start, which gives '+Go'.
    await click(selector, { right: selector === 'button' ? 8 : 300 });
    await type('+');
  }
  await ask('AutoSaveHtml');
  expect(saved()).toBe(documentOf('<p>Our plan+</p><h1>Title+</h1><button><b>+Go</b> on</button><hr>'));
  await click('hr');
  // The names only show the order in which the edits are taken back, the latest first.
  for (const _ of ['button', 'h1', 'p']) await undo();
  await ask('AutoSaveHtml');
  expect(saved()).toBe(original);
  // The caret is where the text has changed. Outside edit mode, undo does nothing, and is possible again in the next.
  await type('s');
  await ask('AutoSaveHtml');
  expect(saved()).toBe(original.replace('plan', 'plans'));
  // Leaving edit mode does not forget the steps. The undo right after it must change nothing, and
  // the one after the next pick must remove the 's'.
  await ask('CancelPicker', { exit: true });
  await undo();
  await startPick();
  await undo();
  await ask('AutoSaveHtml');
  expect(saved()).toBe(original);
});

test('a text inside a button is saved also after the button itself was edited, and so is its undo', async () => {
  // The fixed width and left alignment leave empty space on the right, so a click can reach the
  // button's own text instead of the bold one.
  const page = (bold: string, text: string) =>
    documentOf(`<button style="width: 200px; text-align: left"><b>${bold}</b> ${text}</button><hr>`);
  const { ask, click, type, undo, saved, startPick } = await editing(page('Go', 'on'));
  await startPick();
  // Edits the bold text, then the button around it, then the bold text again. The third edit must
  // still find its place after its parent was edited.
  for (const right of [8, 150, 8]) {
    await click('button', { right });
    await type('+');
    await click('hr');
  }
  await ask('AutoSaveHtml');
  expect(saved()).toBe(page('++Go', 'on+'));
  // One undo for each plus sign that was typed.
  for (const _ of '+++') await undo();
  await ask('AutoSaveHtml');
  expect(saved()).toBe(page('Go', 'on'));
});

test('the end of edit mode leaves no text that can be edited but is not saved', async () => {
  const { view, ask, pick, type } = await editing(documentOf('<h1>Old</h1>'));
  await pick('h1');
  await type('New');
  await ask('CancelPicker', { exit: true });
  // Nothing is editable any more, so these letters must go nowhere. Otherwise the user would see
  // text that no save will write.
  await type('er');
  expect(await view.runScript('document.body.innerHTML')).toBe('<h1>New</h1>');
});

test('what is typed while a save runs is written by the next, and a failed save is tried again', async () => {
  const { view, file, ask, pick, type, saved } = await editing(documentOf('<p>text</p>'));
  await pick('p');
  // Bound before the spy replaces the method, so the spy can still call the real one.
  const runScript = view.runScript.bind(view);
  // Runs one step in the gap between reading the changes from the page and writing them to the
  // file. The call is recognised by its source text, and the spy removes itself first, so later
  // saves run undisturbed.
  const afterSerialising = (step: () => unknown) => {
    const spy = vi.spyOn(view, 'runScript').mockImplementation(async (source) => {
      const answer = await runScript(source);
      if (!source.includes('pageScript.fileChanges(')) return answer;
      spy.mockRestore();
      await step();
      return answer;
    });
  };
  await type('a');
  // The 'b' comes too late for this save. It must stay marked as unsaved, so that the next one
  // writes it.
  afterSerialising(() => type('b'));
  await ask('AutoSaveHtml');
  expect(saved()).toBe(documentOf('<p>a</p>'));
  await ask('AutoSaveHtml');
  expect(saved()).toBe(documentOf('<p>ab</p>'));

  await type('c');
  // The file changes after the first comparison in the save. Only the second one, just before the
  // rename, can notice it.
  afterSerialising(() => writeFileSync(file, 'by the agent'));
  expect(await ask('AutoSaveHtml')).toMatchObject({ code: -1, msg: CHANGED_OUTSIDE });
  // The agent's version is kept, and the temporary file has been removed after the failure.
  expect([saved(), readdirSync(dirname(file))]).toEqual(['by the agent', ['page.html']]);
  expect((await ask('SaveHtml')).msg).toBe(CHANGED_OUTSIDE);
  // The same bytes give the same digest, so the session continues and the 'c' that was refused can
  // be written.
  writeFileSync(file, documentOf('<p>ab</p>'));
  await ask('AutoSaveHtml');
  expect(saved()).toBe(documentOf('<p>abc</p>'));
});

test('the page asks before it is left until typed texts and chosen styles are saved', async () => {
  const { file, view, ask, pick, type } = await editing(documentOf('<p>old</p>'));
  const { selector } = await pick('p');
  // Kept as functions, so that each edit happens only after the page has been found clean.
  const edits = [() => type('new'), () => ask('ApplyStyle', { selector, property: 'color', value: '#ff0000' })];
  for (const edit of edits) {
    expect(await view.asksToStay()).toBe(false);
    await edit();
    expect(await view.asksToStay()).toBe(true);
    await ask('AutoSaveHtml');
  }
  writeFileSync(file, 'changed outside');
  await type('newer');
  // Also at every moment of the next save, as the user may close the tab just then.
  let isSaving = true;
  // Not awaited, so the loop can question the page while the save is running.
  void ask('AutoSaveHtml').finally(() => (isSaving = false));
  while (isSaving) expect(await view.asksToStay()).toBe(true);
  // The save has failed because of the outside change, so the page must go on asking.
  expect(await view.asksToStay()).toBe(true);
});

test('edits that could not be saved stay in the page after edit mode has ended, and are saved when it begins again', async () => {
  const { file, view, ask, pick, startPick, type, saved } = await editing(documentOf('<p>old</p>'));
  await pick('p');
  writeFileSync(file, 'by the agent');
  await type('new');
  expect((await ask('AutoSaveHtml')).msg).toBe(CHANGED_OUTSIDE);
  await ask('FinishElement');
  await ask('CancelPicker', { exit: true });
  expect(await view.asksToStay()).toBe(true);
  // The page would have to be loaded again.
  expect((await ask('PickElement')).msg).toBe(CHANGED_OUTSIDE);
  // The pick was refused instead of reloading the page, which would have thrown the text away.
  expect(await view.runScript('document.body.textContent')).toContain('new');

  writeFileSync(file, documentOf('<p>old</p>'));
  // The file again matches what the page was loaded from, so the new session opens without a
  // reload and finds the earlier edit.
  const { answer } = await startPick();
  await ask('AutoSaveHtml');
  expect([saved(), await view.asksToStay()]).toEqual([documentOf('<p>new</p>'), false]);
  await ask('CancelPicker', { exit: true });
  // Leaving edit mode must also settle the pick that was still waiting.
  expect(await answer).toEqual(expect.anything());
});

test('an agent that needs a tab does not close the page that the user is editing, also when all is saved', async () => {
  const { manager, record, ask, pick, type } = await editing(documentOf('<p>old</p>'));
  const { manager: tabs } = testBrowser();
  const edited = (await tabs.createTab())?.tabId ?? '';
  // The session marks the record it is given as edited. This one belongs to a real tab manager,
  // which can then be filled up to its limit.
  manager.recordOf = () => tabs.recordOf(edited) ?? record;
  await pick('p');
  await type('new');
  await ask('AutoSaveHtml');
  const openAgentTab = () => tabs.createTab({ isAiTab: true, activate: false });
  while (tabs.tabCount() < MAX_TABS) await openAgentTab();
  // At the limit a new tab needs another to give way. The edited one must not, so there is no tab
  // for the agent.
  expect(await openAgentTab()).toBeNull();

  // Ending the session clears the mark, and the next agent tab may take this one's place.
  await ask('CancelPicker', { exit: true });
  expect(await openAgentTab()).not.toBeNull();
  expect(tabs.getTabSummary(edited)).toBeNull();
});

test('a session begins on the newest version of the file, and its own saves cause no reload', async () => {
  const { view, file, ask, pick, type, saved } = await editing(documentOf('<p>old</p>'));
  // Written after the page was loaded, so the first pick has to reload it before it reads the
  // text.
  writeFileSync(file, documentOf('<p>new</p><h1>by the agent</h1>'));
  expect(await pick('p')).toMatchObject({ text: 'new' });
  await type('mine');
  await ask('SaveHtml');
  expect(saved()).toBe(documentOf('<p>mine</p><h1>by the agent</h1>'));

  await ask('CancelPicker', { exit: true });
  // A variable on the window disappears with the document, so it shows whether the next pick has
  // reloaded the page.
  await view.runScript('window.sameDocument = true');
  await pick('p');
  expect(await view.runScript('window.sameDocument')).toBe(true);

  // Leaving while the page reloads must not leave a picker behind.
  await ask('CancelPicker', { exit: true });
  writeFileSync(file, documentOf('<p>newer</p>'));
  // All three are sent at once and take turns by key: the save and the cancel wait until the
  // reload is over. The cancel then answers the pick.
  const answers = await Promise.all([ask('PickElement'), ask('AutoSaveHtml'), ask('CancelPicker', { exit: true })]);
  expect(answers.map(({ code }) => code)).toEqual([0, 0, 0]);
  expect(await view.runScript('document.body.innerHTML')).toBe('<p>newer</p>');
});

/**
 * Each character stands for one byte, as the pages below are turned into buffers as Latin-1.
 */
const GBK = '\xD6\xD0\xCE\xC4';

test.each([
  [
    'Windows-1252 without a declaration',
    `<!-- Licence: <h1>It's Old</h1> -->\r
<!DOCTYPE HTML PUBLIC "-//W3C//DTD HTML 4.01//EN">
<H1>It&#39;s Old</H1>
<P CLASS=price NOWRAP>18 \x80 \x96 \x84now\x93 &amp; here &copy; A & B</P>
<p>18 \x80</p>`,
    ['<P CLASS=price NOWRAP>', '<P CLASS=price NOWRAP style="font-size: 20px;">'],
  ],
  [
    'UTF-8 with instructions for the server',
    `<?php include 'top.php' ?>
<html><meta charset=utf-8><h1>Old</h1><P
  style='color:red' Title='"A" & B'>Text<BR/>more</P><?php echo 1 ?></html>
<!-- end -->`,
    ['color:red', 'color:red; font-size: 20px;'],
  ],
  [
    'GBK with a long document type',
    `<?xml version="1.0" encoding="gb2312"?>
<!DOCTYPE html PUBLIC "-//W3C//DTD XHTML 1.0 Transitional//EN" "http://www.w3.org/TR/xhtml1/DTD/xhtml1-transitional.dtd">
<html xmlns="http://www.w3.org/1999/xhtml"><head><meta http-equiv="Content-Type" content="text/html; charset=gb2312" />
<title>${GBK}</title></head><body><h1>Old</h1><p>${GBK}&nbsp;&copy;\x810\x842</p></body></html>`,
    ['<p>', '<p style="font-size: 20px;">'],
  ],
] as const)('only the edited places of an old page change: %s', async (_, content, [tag, styledTag]) => {
  // Latin-1 maps each character to the byte of the same value, so the page can hold bytes that are
  // not valid UTF-8.
  const { file, ask, pick, type } = await editing(Buffer.from(content, 'latin1'));
  await pick('h1');
  await type('New');
  await ask('AutoSaveHtml');
  const { selector } = await pick('p');
  await ask('ApplyStyle', { selector, property: 'fontSize', value: '20px' });
  await ask('SaveHtml');
  // The lookahead passes over the heading inside the comment, which has the same text. Only the
  // real heading may change.
  const expected = content.replace(/(It&#39;s )?Old(?!<.h1> -->)/, 'New').replace(tag, styledTag);
  expect(readFileSync(file, 'latin1')).toBe(expected);
});

test.each([
  ['a part of a page', '<nav>{{ site }}</nav>&#79;ld'],
  ['front matter', '---\ntitle: A\n---\n&#79;ld'],
  ['front matter before a whole page', '---\ntitle: A\n---\n<!doctype html><html><body>&#79;ld</body></html>'],
  ['a block without a body around it', '<!doctype html><title>A</title>{% block main %}&#79;ld{% endblock %}'],
  ['a loop in a table', '&#79;ld<table>{% for row in rows %}<tr><td>{{ row }}</td></tr>{% endfor %}</table>'],
  ['a condition within a tag', '&#79;ld<p {% if big %}class="big"{% endif %}>Text</p>'],
  ['a comparison', '&#79;ld<p>{% if count > 1 %}many{% endif %}</p>'],
  ['another template language', '&#79;ld<p><% if (many) { %>many<% } %></p>'],
  [
    'instructions for the server',
    '<?php $page->top() ?>\n<!DOCTYPE HTML PUBLIC "-//W3C//DTD HTML 4.01//EN">\n&#79;ld<?php echo "a>b" ?></body></html>',
  ],
  [
    'tags that are not closed or nested',
    `&#79;ld<table><tr><td>a < b & c &mdash;<td>d</table><P NOWRAP><b><i>e</b></i><BR/>f`,
  ],
])('only the edited text changes in a page with %s', async (_, page) => {
  // Puts a list into each page whose edited item mixes references, server code, a template block
  // and CRLF. An edit at either end must leave all of that as it is written.
  const content = page.replace(
    '&#79;ld',
    '<ul>\n<li>One\n<li id="edited">&#79;ld &copy;&#13; <?php echo 1 ?> {% if 2 > 1 %}yes{% endif %} A &amp;\r\nB\r\n</ul>',
  );
  const { ask, pick, press, type, undo, saved } = await editing(content);
  await pick('#edited');
  // Moves the caret to the start, so the typed text is added and nothing selected is replaced.
  await press('Home', 'Home', 36);
  await type('New ');
  const edited = content.replace('&#79;ld', 'New &#79;ld');
  expect([(await ask('AutoSaveHtml')).msg, saved()]).toEqual(['ok', edited]);
  await press('End', 'End', 35);
  await type('s C');
  await ask('AutoSaveHtml');
  expect(saved()).toBe(edited.replace('B\r\n</ul>', 'Bs C\r\n</ul>'));
  // Two rounds, one for each piece of text typed above.
  for (const _ of 'NC') await undo();
  await ask('AutoSaveHtml');
  expect(saved()).toBe(content);
});

test.each([
  ['front matter', `---\ntitle: A\n---\n<pre>\ncode;</pre><P NOWRAP>it's</P>`],
  [
    'front matter before a whole page',
    `---\r\ntitle: A\r\n---\r\n<!doctype html>\r\n<body><pre class=a>\r\ncode;</pre>`,
  ],
  ['no template', `<!doctype html>\n<pre>other</pre><pre\n>\ncode;</pre><PRE>\ncode;</PRE>`],
])('an edit at the start of a code listing changes nothing else in a page with %s', async (_, content) => {
  const { ask, pick, press, type, saved } = await editing(content);
  // The parser drops a line break directly after a pre tag. A place counted in the page's text is
  // therefore one short of the place in the file.
  await pick('pre:last-of-type');
  await press('Home', 'Home', 36);
  await type('new ');
  await ask('AutoSaveHtml');
  // The last occurrence, because one of the pages has two listings with the same text.
  const place = content.lastIndexOf('code;');
  expect(saved()).toBe(`${content.slice(0, place)}new ${content.slice(place)}`);
  await press('a', 'KeyA', 65, undefined, CONTROL);
  await type('all');
  await ask('SaveHtml');
  // 'code;' has five characters, and the line break before it must survive even when the whole
  // text is replaced.
  expect(saved()).toBe(`${content.slice(0, place)}all${content.slice(place + 5)}`);
});

test.each([
  ['beside', ''],
  ['below', '\n'],
])('a code listing that begins %s its tag keeps a first line that the user empties', async (_, lineBreak) => {
  const page = (code: string) => `<!doctype html>\n<pre>${code}\nlast</pre><P NOWRAP>it's</P>`;
  const { ask, pick, press, type, saved } = await editing(page(`${lineBreak}a`));
  await pick('pre');
  await press('Home', 'Home', 36, undefined, CONTROL);
  await press('Delete', 'Delete', 46);
  await ask('AutoSaveHtml');
  // The text now starts with a line break. The parser would swallow a single one after the tag, so
  // the file needs two to keep the empty line.
  expect(saved()).toBe(page('\n'));
  await type('b');
  await ask('AutoSaveHtml');
  // With text in the first line again, the extra line break goes or stays as it was in the
  // original.
  expect(saved()).toBe(page(`${lineBreak}b`));
});

test.each([
  ['GBK', `<meta charset="gbk"><h1>X</h1>${GBK}`, '\xD6\xD0&#128512;'],
  ['Shift-JIS', '<meta charset="shift_jis"><h1>X</h1>\x95\x5C', '\x92\x86&#128512;'],
  ['UTF-8 with a byte order mark', '\xEF\xBB\xBF<h1>X</h1>', '\xE4\xB8\xAD\xF0\x9F\x98\x80'],
  ['ASCII without a declaration', '<!-- Licence -->\n<h1>X</h1>', '&#20013;&#128512;'],
  ['UTF-8 with a part in GBK', `<meta charset="utf-8"><h1>X</h1>${GBK}`, '\xE4\xB8\xAD\xF0\x9F\x98\x80'],
  ['GBK with a part in UTF-8', '<meta charset="gbk"><h1>X</h1>\xE4\xB8\xAD', '\xD6\xD0&#128512;'],
])('a page in %s keeps its encoding, and other characters become references', async (_, content, written) => {
  const { file, ask, pick, type } = await editing(Buffer.from(content, 'latin1'));
  await pick('h1');
  // The first character exists in some of these encodings and the emoji only in UTF-8, so a row
  // can need bytes for one and a reference for the other.
  await type('中😀');
  await ask('AutoSaveHtml');
  expect(readFileSync(file, 'latin1')).toBe(content.replace('X', written));
});

test.each(['utf-16le', 'utf-16be'])('a page in %s keeps its encoding', async (encoding) => {
  const bytes = (title: string) => {
    // The head is left empty, since its declaration of UTF-8 would contradict the byte order mark.
    const text = Buffer.from(`\uFEFF${documentOf(`<h1>${title}</h1><p>中文 😀</p>`, '')}`, 'utf16le');
    // swap16 exchanges the two bytes of each unit in place, which turns little-endian into
    // big-endian.
    return encoding === 'utf-16le' ? text : text.swap16();
  };
  const { file, ask, pick, type } = await editing(bytes('Old'));
  // The second round edits a file that a save has already written, so the encoding has to survive
  // twice.
  for (const title of ['New', '新 é']) {
    await pick('h1');
    await type(title);
    await ask('SaveHtml');
    expect(readFileSync(file, 'latin1')).toBe(bytes(title).toString('latin1'));
  }
});

test('every kind of edit reaches the page or says why not, and a revert takes them all back', async () => {
  const body =
    '<h1 data-od-id="a&quot;b">title</h1><a id="one" href="x"><i></i> go </a><a id="two"><b>1</b>2</a><img alt="a"><p>1</p><em>2</em><u>3</u>';
  const { view, ask, pick } = await editing(documentOf(body));
  // Cuts off the editor's own nodes, from the first of them to the end of the body. The s flag
  // lets the dot match line breaks too.
  const html = () => view.runScript(`document.body.innerHTML.replace(/<div data-velmor.*/s, '')`);
  const { selector } = await pick('h1');
  // An edit without a third entry must succeed. The order matters: 'em' is removed first and can
  // then no longer be found.
  const edits: [Action, object, string?][] = [
    ['ApplyText', { selector, value: '<new>' }],
    ['ApplyStyle', { selector, property: 'color', value: '#ff0000' }],
    ['ApplyLink', { selector: '#one', text: 'stay', href: 'y' }],
    ['ApplyImage', { selector: 'img', src: 'b.png' }],
    ['ApplyOuterHtml', { selector: 'p', html: 'dropped <h2>1</h2>' }],
    ['RemoveElement', { selector: 'em' }],
    ['ApplyLink', { selector: '#two', text: 'x' }, 'This link contains nested markup. Edit its HTML instead.'],
    ['ApplyLink', { selector: 'u' }, 'Selected link is no longer available'],
    ['ApplyImage', { selector: 'u' }, 'Selected image is no longer available'],
    [
      'ApplyOuterHtml',
      { selector: 'u', html: '<p></p><p></p>' },
      'Replacement HTML must contain exactly one root element',
    ],
    ['ApplyOuterHtml', { selector: 'u', html: ' ' }, 'Element HTML is empty or too long'],
    ['RemoveElement', { selector: 'em' }, 'Selected element is no longer available'],
    ['ApplyText', {}, 'Invalid element selector'],
  ];
  for (const [action, params, message = 'ok'] of edits) expect((await ask(action, params)).msg).toBe(message);
  // The typed markup is escaped as text, a missing alt becomes empty, and the words beside the
  // single root element of the replacement are dropped.
  expect(await html()).toContain(
    'style="color: rgb(255, 0, 0);">&lt;new&gt;</h1><a id="one" href="y"><i></i>stay</a><a id="two"><b>1</b>2</a><img alt="" src="b.png"><h2>1</h2><u>3</u>',
  );
  // Without exit the session stays open, and only the edits are taken back.
  await ask('CancelPicker', { revert: true });
  expect(await html()).toBe(body);
});

test('edits are refused without a session, in another session, under the agent and on another page', async () => {
  const { view, tab, manager, file, ask, pick } = await editing(documentOf('<p>text</p>'));
  manager.getTabWebContents = () => null;
  expect((await ask('Eligibility')).data).toEqual({ editable: false, reason: 'unavailable' });
  manager.getTabWebContents = () => view;
  expect((await ask('Eligibility')).data).toMatchObject({ editable: true });
  // No pick has opened a session yet.
  expect((await ask('FinishElement')).msg).toBe('Edit session has expired');
  await pick('p');
  expect((await ask('SaveHtml', { sessionId: 'other' })).msg).toBe('Browser tab does not belong to this session');
  expect(await ask('Eligibility', { tabId: 'gone' })).toEqual({
    code: -1,
    data: { editable: false, reason: 'unavailable' },
    msg: 'Browser tab not found',
  });
  // Cancelling needs only the ids of the tab, so it succeeds even when the tab has gone.
  expect((await ask('CancelPicker', { tabId: 'gone', exit: true })).code).toBe(0);

  tab.agentControlled = true;
  expect((await ask('Eligibility')).data).toEqual({ editable: false, reason: 'agent-controlled' });
  expect((await ask('SaveHtml')).msg).toBe('The page is currently controlled by Agent');
  // An agent's tab that no session holds is open to every session, so the save refused above is
  // now allowed.
  Object.assign(tab, { agentControlled: false, isAiTab: true, sessionId: null });
  expect((await ask('SaveHtml', { sessionId: 'other' })).code).toBe(0);

  // The next page is in the workspace and could be edited itself. The save must still be refused,
  // as the session belongs to the first file.
  writeFileSync(file.replace('page', 'next'), 'next');
  await view.loadUrl(pathToFileURL(file.replace('page', 'next')).href);
  expect((await ask('SaveHtml')).msg).toBe('The page is no longer an editable workspace HTML file');
  await view.loadUrl('about:blank');
  expect((await ask('PickElement')).msg).toBe('Only workspace HTML files can be edited');
});

test('the copy of a picked element does not play the page’s sound', async () => {
  // Eight samples of silence.
  const sound = 'data:audio/wav;base64,UklGRiwAAABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YQgAAACAgICAgICAgA==';
  // Runs for each audio element that has loaded. The original is in the document and ignored, so
  // only a detached copy reports whether it plays.
  const note = `this.isConnected || (window.copy = this.paused ? 'silent' : 'playing')`;
  const { view, pick } = await editing(
    documentOf(`<button>text<audio autoplay loop src="${sound}" oncanplaythrough="${note}"></audio></button>`),
  );
  await pick('button');
  expect(await eventually(() => view.runScript('window.copy'))).toBe('silent');
});

test('what scripts have drawn is neither saved nor edited, and the edited text is found beside it', async () => {
  const head = `<meta charset="utf-8"><!-- <noscript>old</noscript> --><noscript><p>No scripts</p></noscript>`;
  // The script puts two more rows before the one in the file, a heading before the real one and
  // other words into a paragraph. The names list and changed are the elements with these ids.
  const script = `<script>
    for (const row of ['a', 'b', 'Row']) list.insertAdjacentHTML('afterbegin', '<li>' + row + '</li>');
    document.body.insertAdjacentHTML('afterbegin', '<h1>Drawn</h1>');
    changed.textContent = 'By the script'; // <noscript>
    document.documentElement.className = 'ready';
  </script>`;
  const page = (title: string, row: string) =>
    documentOf(
      `<h1>${title}</h1><ul id="list"><li>${row}</li></ul><p id="changed">In the file</p>${script}<noscript><b>Please</b></noscript>`,
      head,
    );
  const { view, ask, pick, type, saved } = await editing(page('Title', 'Row'));
  // The drawn heading comes first in the page, so the one from the file is the second.
  await pick('h1:nth-of-type(2)');
  await type('New');
  await ask('SaveHtml');
  expect(saved()).toBe(page('New', 'Row'));

  expect(await pick('h1')).toMatchObject({ kind: 'none', notInFile: true });
  expect(await pick('#changed')).toMatchObject({ kind: 'none', notInFile: true });
  const drawn = "This content is drawn by the page's script and is not in the HTML file";
  // The refusal must not depend on the picker: an action that names the element directly gets it
  // too.
  expect((await ask('ApplyText', { selector: '#changed', value: 'lost' })).msg).toBe(drawn);
  expect(await view.runScript('changed.textContent')).toBe('By the script');

  await ask('CancelPicker', { exit: true });
  // The listener has to be in place before the reload starts, or the event could be missed.
  const reloaded = new Promise((resolve) => view.on('dom-ready', resolve));
  view.reload();
  await reloaded;
  await pick('h1:nth-of-type(2)');
  await type('Newer');
  await ask('AutoSaveHtml');
  expect(saved()).toBe(page('Newer', 'Row'));
});

test('an edit is never written to another place with the same text', async () => {
  const row = (name: string, state: string) => `<tr><td>${name}</td><td>100</td><td>${state}</td></tr>`;
  // The script sorts the rows by name, so Adler moves from second to first, and then overwrites
  // the states of Meier and Otto. Zimmer and Adler are both 'unpaid' in the file.
  const page = (adler: string) =>
    documentOf(`<table>${row('Zimmer', 'unpaid')}${row('Adler', adler)}${row('Meier', 'late')}${row('Otto', 'open')}</table>
<ul><li><a href="b">B</a> <b>Call</b></li><li><a href="a">A</a> <b>Call</b></li></ul>
<div><i>Same</i><i>Same</i><i>Same</i><i>Same</i></div><script>
const rows = [...document.querySelectorAll('tr')];
rows[0].parentElement.append(...rows.sort((a, b) => (a.textContent < b.textContent ? -1 : 1)));
rows[1].lastChild.textContent = 'open';
rows[2].lastChild.textContent = 'paid';
document.querySelector('div').prepend('Sorted');
</script>`);
  const { ask, pick, type, saved } = await editing(page('unpaid'));
  expect(await pick('tr:first-child td:last-child')).toMatchObject({ text: 'unpaid' });
  await type('PAID');
  await ask('AutoSaveHtml');
  // The edit must reach Adler's row, although Zimmer's has the same state and comes first in the
  // file.
  expect(saved()).toBe(page('PAID'));
  // A script has written this state, which another row has in the file.
  expect(await pick('tr:nth-child(2) td:last-child')).toMatchObject({ kind: 'none', notCertain: true });
  // Four equal texts in an element that a script has changed: nothing tells which of them in the
  // file was clicked, so the pick is refused.
  expect(await pick('i:nth-child(2)')).toMatchObject({ kind: 'none', notCertain: true });
  expect((await ask('ApplyText', { selector: 'i:nth-child(2)', value: 'lost' })).msg).toContain('not certain');
});
