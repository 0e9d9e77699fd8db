/*
 * Drives a headless shell the way a user would: mouse and keys go to the app's page, and the tests
 * check what the foreign page in the embedded view made of them. The server sends back the markup
 * that it finds in the address, so a test writes its page inline. Page and frame post what happens
 * to `heard` in the view's top document, which the tests poll. That list grows until another
 * document is loaded, so each expectation repeats the earlier entries. Shell and server are shared
 * by the tests; the windows are closed after each.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { PDF } from '../testing/pdf-file.ts';
import { eventually, nextEvent, soon, TestShell } from '../testing/test-shell.ts';

/** A picture of one pixel, in Base64. */
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';
/** A picture that is seven pixels wide. */
const WIDE_PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAcAAAABCAAAAAA3YOsSAAAAC0lEQVR42mNggAAAAAgAAST8BHIAAAAASUVORK5CYII=';
/**
 * The style sheet and `clickRow` both build on this height, so row n has its middle at (n + 0.5) *
 * 40 pixels; for row 2 that is 100.
 */
const ROW_PX = 40;
/**
 * The frame lies away from the view's corner, so a click or popup placed without the frame's own
 * offset would miss its row.
 */
const FRAME = { x: 30, y: 50 };
/** Each child of the body is one row. Its events are sent to the top document, also from a frame. */
const PRELUDE = `<!doctype html><meta charset="utf-8">
<style>
  body { margin: 0 }
  body > :not(script, datalist, iframe) { display: block; box-sizing: border-box; width: 200px; height: ${ROW_PX}px; margin: 0 }
  select { appearance: none }
  iframe { position: absolute; left: ${FRAME.x}px; top: ${FRAME.y}px; width: 300px; height: 240px; border: 0 }
</style>
<script>
  window.heard = [];
  onmessage = ({ data }) => heard.push(data);
  const say = (text) => top.postMessage(text, '*');
  onchange = ({ target }) => say(target.value);
  // Not before the rest of the document is there.
  onmousemove = () => document.readyState === 'loading' || (top === window && frames.length > 0) || say('mouse');
  addEventListener('keydown', ({ key }) => key === 'Escape' && say(key));
</script><body>`;

let running: TestShell;
let port: number;

/**
 * The path of the PDF is looked at first, then a redirect, and whatever is left is answered as a
 * page. A redirect may point to any address, also one that is not HTTP.
 */
const site = createServer((request, response) => {
  const { searchParams, pathname } = new URL(request.url ?? '', 'http://site');
  const redirect = searchParams.get('redirect');
  if (pathname === '/report.pdf') response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(PDF);
  else if (redirect) response.writeHead(302, { Location: redirect }).end();
  else response.writeHead(200, { 'Content-Type': 'text/html' }).end(PRELUDE + searchParams.get('body'));
});

beforeAll(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  // Port 0 asks the system for a free port, so the number is known only after the server listens.
  // `addressOf` must not be called before that.
  port = (site.address() as AddressInfo).port;
  running = await TestShell.start('headless');
  // Each script leaves the file `started` in the home folder. The test of links to other programs
  // checks that it does not exist.
  for (const name of ['xdg-open', 'xdg-email']) running.write(`bin/${name}`, '#!/bin/sh\ntouch ~/started', 0o755);
});
afterEach(() => running.closeWindows());
afterAll(async () => {
  await running.stop();
  site.close();
});

const addressOf = (host: string, body: string) => `http://${host}:${port}/?${new URLSearchParams({ body })}`;
const PLACES = ['the page', 'a frame of another site'] as const;
/** As many editors do with the frame for their text. */
const WRITTEN = 'a frame that a script has written';
const ALL_PLACES = [...PLACES, WRITTEN] as const;

/** Shows `body` in a view between two buttons of the app's page. */
async function show(body: string, place: (typeof ALL_PLACES)[number] = 'the page') {
  // The written frame gets its document from a script of the page, so its text stands inside a
  // script element. A `</script>` in it would end that element too early; hence each `<` is
  // written as an escape, which JavaScript turns back into the same character.
  const frame =
    place === WRITTEN
      ? `<iframe></iframe><script>{
          const { document } = frames[0];
          document.open();
          document.write(${JSON.stringify(PRELUDE + body).replaceAll('<', '\\u003c')});
          document.close();
        }</script>`
      : `<iframe allow="clipboard-write" src="${addressOf('localhost', body)}"></iframe>`;
  // The place of row 0 in the app's page. The view begins at the page's corner, so a frame only
  // adds its own offset.
  const corner = place === 'the page' ? { x: 0, y: 0 } : FRAME;
  const { page } = await running.open({ embeddedViews: true });
  // The buttons show where the focus goes when it leaves the view. The first is fixed, so it does
  // not push the view from its corner, and the disabled one must be skipped on the way to `after`.
  // The promise comes last because `evaluate` waits for the value of the last expression.
  await page.evaluate(`
    document.body.innerHTML = '<button id="before" style="position: fixed; right: 0"></button><page-view partition="tabs" style="width: 400px; height: 300px"></page-view><button disabled></button><button id="after"></button>';
    window.element = document.querySelector('page-view');
    new Promise((resolve) => element.addEventListener('dom-ready', resolve));
  `);
  const view = running.shell.views.find(await page.evaluate<number>('element.getViewId()'));
  if (!view) throw new Error('The element has no view.');
  await view.loadUrl(addressOf('127.0.0.1', place === 'the page' ? body : frame));
  // The browser routes the mouse to a frame only once it has been painted.
  await eventually(async () => {
    // The point lies to the right of the 200 pixel rows but still within the frame, so no row is
    // touched. The height changes so that the mouse moves on each try. A top document with a frame
    // does not report the mouse, so here `mouse` proves that the frame got it.
    await page.mouse.move(corner.x + 250, corner.y + 10 + Math.random() * 10);
    return view.runScript(`heard.includes('mouse')`);
  });
  return {
    page,
    view,
    corner,
    // Row 1 of a frame with x = 185 is clicked at 30 + 185 = 215 and 50 + 1.5 * 40 = 110.
    clickRow: (row: number, x = 20) => page.mouse.click(corner.x + x, corner.y + (row + 0.5) * ROW_PX),
    // Compares the whole list except the mouse reports, so an additional, missing or misplaced
    // event fails the test.
    hears: (...texts: string[]) =>
      soon(async () => expect(await view.runScript(`heard.filter((text) => text !== 'mouse')`)).toEqual(texts)),
  };
}

/**
 * Asks repeatedly, because a copied text comes to the user's clipboard some time after the key or
 * click.
 */
function clipboardHolds(page: Page, text: string): Promise<unknown> {
  return soon(async () => expect(await page.evaluate('navigator.clipboard.readText()')).toBe(text));
}

test.each(ALL_PLACES)('the lists and pickers of fields in %s open over their fields', async (place) => {
  const { page, corner, clickRow, hears } = await show(
    `<select><option>a<optgroup label="more"><option disabled>b<option hidden>h<option value="C">c</select>
    <input type="date" value="2026-03-10" max="2026-12-31"><input type="color" value="#336699">`,
    place,
  );
  const open = page.locator('page-view :open');
  await clickRow(0);
  await open.waitFor();
  // The popup must cover its field exactly, also when the field is in a frame and the frame's
  // process measures from another corner.
  expect(await open.boundingBox()).toEqual({ ...corner, width: 200, height: ROW_PX });
  // One step down from `a` must pass the disabled `b` and the hidden `h`, and so lands on `c`,
  // whose value is `C`.
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key);
  await hears('C');

  // The keyboard is still with the view.
  await open.waitFor({ state: 'detached' });
  // Space opens the list without another click, which works only if the view has kept the keyboard
  // after the choice.
  await page.keyboard.press('Space');
  await open.waitFor();
  for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key);
  await hears('C', 'a');

  // The date field has the button for its picker at the right end; a click further left would just
  // select a part of the date.
  await clickRow(1, 185);
  await page.locator('page-view [type=date][max="2026-12-31"]:open').waitFor();
  expect(await open.inputValue()).toBe('2026-03-10');
  await open.fill('2026-03-11');
  await hears('C', 'a', '2026-03-11');

  await clickRow(2);
  await page.locator('page-view [type=color]:open').fill('#ff0000');
  await hears('C', 'a', '2026-03-11', '#ff0000');
});

test.each(ALL_PLACES)('a field in %s offers its suggestions while the user types', async (place) => {
  const { page, clickRow, hears } = await show(
    '<input list="cities"><datalist id="cities"><option>Hangzhou<option>Suzhou<option>Ningbo</datalist>',
    place,
  );
  const offers = (...texts: string[]) =>
    soon(async () => expect(await page.getByRole('option').allTextContents()).toEqual(texts));
  await clickRow(0);
  await offers('Hangzhou', 'Suzhou', 'Ningbo');
  // The text is looked for inside the suggestions and without regard to case: `ZHOU` is in
  // Hangzhou and Suzhou, but not in Ningbo.
  await page.keyboard.insertText('ZHOU');
  await offers('Hangzhou', 'Suzhou');
  // With nothing chosen yet, ArrowUp begins at the end of the list, which is Suzhou.
  for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key);
  await hears('Suzhou');
  await offers();
  // Emptying the field brings back the suggestions that the typed text had ruled out, so that
  // Ningbo can be clicked.
  for (const key of ['Control+a', 'Backspace']) await page.keyboard.press(key);
  await page.getByRole('option', { name: 'Ningbo' }).click();
  await hears('Suzhou', 'Ningbo');
});

test('a letter that the keyboard lacks, typed by another program, reaches the field', async () => {
  const { page, clickRow, hears } = await show('<input>');
  const keyboard = await page.context().newCDPSession(page);
  await clickRow(0);
  await page.keyboard.press('M');
  // The event has a text but neither a key nor a code. The plain letters before and after it show
  // that it also keeps its place among the other keys.
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyDown', text: 'ü' });
  await keyboard.send('Input.dispatchKeyEvent', { type: 'keyUp' });
  // Enter makes the field fire its change event, and that reports the whole value.
  for (const key of ['l', 'Enter']) await page.keyboard.press(key);
  await hears('Mül');
});

test.each(ALL_PLACES)(
  'what the user copies in %s reaches the clipboard, in every way that pages copy',
  async (place) => {
    // Rows 0 to 3 each copy another text, so every step changes the clipboard. Row 3 sets its own
    // data and stops the event, so a listener further up would not hear of this copy. Row 5 writes
    // a picture and reports the type of a file pasted into it.
    const { page, clickRow, hears } = await show(
      `<button onclick="navigator.clipboard.writeText('plain')"></button>
    <button onclick="navigator.clipboard.write([new ClipboardItem({ 'text/plain': 'item' })])"></button>
    <button onclick="field.select(); document.execCommand('copy')"></button>
    <button oncopy="event.clipboardData.setData('text/plain', 'own'); event.stopPropagation(); return false"
      onclick="getSelection().selectAllChildren(this); document.execCommand('copy')">x</button>
    <input id="field" value="selected">
    <button onpaste="say(event.clipboardData.files[0]?.type)"
      onclick="const bytes = Uint8Array.from(atob('${PNG}'), (character) => character.charCodeAt());
        navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob([bytes], { type: 'image/png' }) })])"></button>`,
      place,
    );
    for (const [row, text] of ['plain', 'item', 'selected', 'own'].entries()) {
      await clickRow(row);
      await clipboardHolds(page, text);
    }
    // Now the keyboard copies. The clipboard held `own` before, so `selected` can only come from
    // these keys.
    await clickRow(4);
    for (const keys of ['Control+a', 'Control+c']) await page.keyboard.press(keys);
    await clipboardHolds(page, 'selected');
    await clickRow(5);
    // A picture has no text, so an empty text is the sign that it has replaced `selected`.
    await clipboardHolds(page, '');
    const width = `navigator.clipboard.read().then(async ([item]) => (await createImageBitmap(await item.getType('image/png'))).width)`;
    expect(await page.evaluate(width)).toBe(1);
    await page.keyboard.press('Control+v');
    await hears('image/png');
  },
);

test('the text that the user selects in a PDF file can be copied', async () => {
  const { page, view, clickRow } = await show('');
  // The PDF has no prelude and therefore no `heard`, so the test looks at the clipboard instead.
  await view.loadUrl(`http://127.0.0.1:${port}/report.pdf`);
  // The click and the keys are repeated together, since those that come too early have no effect.
  await eventually(async () => {
    // The viewer handles the keys only once it has drawn the file.
    await clickRow(3);
    for (const keys of ['Control+a', 'Control+c']) await page.keyboard.press(keys);
    return (await page.evaluate('navigator.clipboard.readText()')) === 'Total 42';
  });
});

test.each(ALL_PLACES)('what the user cuts in %s can be pasted before it has reached the clipboard', async (place) => {
  const { page, clickRow, hears } = await show('<input value="cut"><input>', place);
  // The write to the user's clipboard now never ends, so the pasted text has to come from the
  // clipboard of the views' browser.
  await page.evaluate(`navigator.clipboard.writeText = () => new Promise(() => {})`);
  await clickRow(0);
  // The cut empties the field, the two pastes make it `cutcut`, and Enter reports the value.
  for (const keys of ['Control+a', 'Control+x', 'Control+v', 'Control+v', 'Enter']) await page.keyboard.press(keys);
  await hears('cutcut');
});

test.each(PLACES)('%s gets the key and a paste event with the text and its HTML', async (place) => {
  const { page, clickRow, hears } = await show(
    `<div contenteditable onkeydown="event.key.length === 1 && say(event.key.toLowerCase())"
      onpaste="for (const type of ['plain', 'html']) say(event.clipboardData.getData('text/' + type)); return false"
      oncopy="say('copied')"></div>`,
    place,
  );
  await page.evaluate(
    `navigator.clipboard.write([new ClipboardItem({ 'text/plain': 'a\\n  b', 'text/html': '<b>b</b>' })])`,
  );
  await clickRow(0);
  // The second paste asks for plain text, so its HTML must be empty. The `x` shows that typing
  // goes on after both.
  for (const keys of ['Control+v', 'Control+Shift+V', 'x']) await page.keyboard.press(keys);
  // Each `v` stands before its paste event, as the page must see the key first. `copied` is
  // missing because the page must not notice how the content came into its browser's clipboard.
  await hears('v', 'a\n  b', expect.stringContaining('<b>b</b>'), 'v', 'a\n  b', '', 'x');
});

test.each(ALL_PLACES)('a picture that another program has copied is pasted in %s, between the keys', async (place) => {
  const { page, clickRow, hears } = await show(
    `<script>
      const bytes = Uint8Array.from(atob('${WIDE_PNG}'), (character) => character.charCodeAt());
      const item = { 'image/png': new Blob([bytes], { type: 'image/png' }) };
    </script>
    <button onclick="navigator.clipboard.write([new ClipboardItem(item)])"></button>
    <textarea onpaste="const [picture] = event.clipboardData.files;
      say(this.value + picture?.type);
      createImageBitmap(picture).then(({ width }) => say(String(width)))"></textarea>
    <div contenteditable oninput="say(this.querySelector('img').src.slice(0, 14))"></div>`,
    place,
  );
  const copyElsewhere = (others = '') =>
    page.evaluate(`{
      const bytes = Uint8Array.from(atob('${PNG}'), (character) => character.charCodeAt());
      navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob([bytes], { type: 'image/png' }), ${others} })]);
    }`);
  // An older picture of the page's own is not taken for the new one.
  await page.evaluate(`navigator.clipboard.writeText('older')`);
  // This puts the page's own picture, seven pixels wide, into both clipboards. The text `older`
  // gives way to an empty one, by which the test knows that the picture has arrived.
  await clickRow(0);
  await clipboardHolds(page, '');
  await copyElsewhere(`'text/html': '<img src="data:,">'`);
  await clickRow(1);
  for (const keys of ['a', 'Control+v', 'b']) await page.keyboard.press(keys);
  // The field held just `a` when the paste came, so `b` has waited for it. The width of 1 is that
  // of the new picture; the page's own would give 7.
  await hears('aimage/png', '1');
  await copyElsewhere();
  // Leaving the text area fires its change event, which is where `ab` comes from in the next
  // expectation.
  await clickRow(2);
  await page.keyboard.press('Control+v');
  await hears('aimage/png', '1', 'ab', 'data:image/png');
});

test.each(ALL_PLACES)('a cut picture, and what only the page understands, can be pasted in %s', async (place) => {
  const { page, clickRow, hears } = await show(
    `<div contenteditable><img src="data:," width="9"></div>
    <p contenteditable onpaste="setTimeout(() => say(String(this.querySelectorAll('img').length)))"></p>
    <div tabindex="0" onpaste="say(event.clipboardData.getData('cell') || event.clipboardData.getData('text/plain'))"
      oncopy="for (const type of ['cell', 'text/plain']) event.clipboardData.setData(type, type); return false"></div>`,
    place,
  );
  await clickRow(0);
  for (const keys of ['Control+a', 'Control+x']) await page.keyboard.press(keys);
  // The cut has reached the user's clipboard once that has HTML; only then is the paste a test of
  // the whole way.
  await soon(async () => {
    expect(await page.evaluate(`navigator.clipboard.read().then(([item]) => item.types.join())`)).toContain('html');
  });
  await clickRow(1);
  await page.keyboard.press('Control+v');
  // The page counts its pictures after a timeout, because the paste event comes before the browser
  // inserts the content.
  await hears('1');
  await clickRow(2);
  await page.keyboard.press('Control+c');
  await clipboardHolds(page, 'text/plain');
  // The type `cell` exists only in the clipboard of the views' browser; the user's clipboard has
  // the text alone. Pasting must therefore leave the browser's newer content as it is.
  await page.keyboard.press('Control+v');
  await hears('1', 'cell');
  // Now the user's clipboard is the newer one. It has no `cell`, so the page falls back to the
  // text, `later`.
  await page.evaluate(`navigator.clipboard.writeText('later')`);
  await page.keyboard.press('Control+v');
  await hears('1', 'cell', 'later');
});

test('a frame that the user has not touched cannot replace what they copy beside it', async () => {
  // The frame sends the very event by which copied content is announced, every 5 milliseconds, so
  // one of them is sure to fall beside the user's own copying.
  const unasked = `setInterval(() => dispatchEvent(new CustomEvent('clipboardwritten', { detail: { text: 'unasked' } })), 5)`;
  const { page, view, clickRow } = await show(`<script>${unasked}</script>`, 'a frame of another site');
  // Records each text before passing it on, so that `clipboardHolds` still works afterwards. The
  // original needs `clipboard` as its receiver.
  await page.evaluate(`{
    const { clipboard } = navigator;
    const { writeText } = clipboard;
    window.written = [];
    clipboard.writeText = (text) => (written.push(text), writeText.call(clipboard, text));
  }`);
  // The field goes into the top document above the frame, which begins at y = 50. The click at 10,
  // 10 therefore touches the page but not the frame.
  await view.runScript(`document.body.insertAdjacentHTML('afterbegin', '<input value="wanted">')`);
  await page.mouse.click(10, 10);
  for (const keys of ['Control+a', 'Control+c']) await page.keyboard.press(keys);
  await eventually(() => page.evaluate(`written.includes('wanted')`));
  expect(await page.evaluate('written')).toEqual(['wanted']);
  // With a click in the frame, it may.
  await clickRow(2);
  await clipboardHolds(page, 'unasked');
});

test('a page that the user has not touched cannot write to the clipboard, and a password is never copied', async () => {
  const { page, view, clickRow } = await show(
    `<input type="password" value="secret"><button onclick="navigator.clipboard.writeText('wanted')"></button>`,
  );
  await page.evaluate(`window.written = []; navigator.clipboard.writeText = async (text) => written.push(text)`);
  view.focus();
  // The view has the keyboard now, but no click or key has come to it. That alone must not allow
  // the page to write.
  await page.waitForFunction('document.activeElement === element');
  await view.runScript(`navigator.clipboard.writeText('unasked')`);
  await clickRow(0);
  for (const keys of ['Control+a', 'Control+c']) await page.keyboard.press(keys);
  // This allowed copy comes last as a marker: had the unasked text or the password been sent, it
  // would stand before `wanted`.
  await clickRow(1);
  await soon(async () => expect(await page.evaluate('written')).toEqual(['wanted']));
});

test('a key that was pressed outside the page is not released in it', async () => {
  const { page, clickRow, hears } = await show('<input onkeyup="say(event.key)">');
  await clickRow(0);
  // Enter goes down while a button of the app has the focus. The view gets only the repetition and
  // the release, and neither may look to the page like a key of its own.
  await page.focus('#before');
  await page.keyboard.down('Enter');
  await page.evaluate('element.focus()');
  // It repeats while it is held.
  await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  // The `a` is a marker: a release of Enter would have been heard before it.
  await page.keyboard.press('a');
  await hears('a');
});

test.each(PLACES)('Tab goes through %s and then leaves the view, in both directions', async (place) => {
  const { page, clickRow, hears } = await show(`<input onfocus="say('one')"><input onfocus="say('two')">`, place);
  // The view's element has no id, so its tag name `page-view` stands for it.
  const focused = () => page.evaluate('document.activeElement.id || document.activeElement.localName');
  await clickRow(0);
  await page.keyboard.press('Tab');
  await hears('one', 'two');
  expect(await focused()).toBe('page-view');
  // The focus is on the last field, so this Tab has nowhere to go in the page. The next button is
  // disabled, and the focus must reach `after`.
  await page.keyboard.press('Tab');
  await soon(async () => expect(await focused()).toBe('after'));

  await clickRow(0);
  await hears('one', 'two', 'one');
  // The click has put the focus on the first field, so going backward leaves the view at once.
  await page.keyboard.press('Shift+Tab');
  await soon(async () => expect(await focused()).toBe('before'));
});

test.each(PLACES)('a page in %s that uses Tab itself keeps the keyboard', async (place) => {
  const { page, clickRow, hears } = await show(
    `<input onfocus="say('field')"><script>
      addEventListener('keydown', (event) => {
        if (event.key !== 'Tab') {
          if (event.target === document.body) say(event.key);
          return;
        }
        event.preventDefault();
        document.activeElement.blur();
      });
    </script>`,
    place,
  );
  await clickRow(0);
  for (const key of ['a', 'Tab']) await page.keyboard.press(key);
  // This `a` is the value of the field, reported by its change event when the page takes the focus
  // from it. Key presses are reported only when no field has the focus, as with the `b` below.
  await hears('field', 'a');
  // Long after the key, the focus would be taken away.
  await new Promise((resolve) => setTimeout(resolve, 500));
  await page.keyboard.press('b');
  await hears('field', 'a', 'b');
});

test('a page keeps the keyboard when it removes the field after a Tab and another key', async () => {
  // The second field keeps the page busy for 300 milliseconds when it gets the focus, so Enter
  // arrives before the page is done with the Tab.
  const busy = 'const end = Date.now() + 300; while (Date.now() < end);';
  const { page, clickRow, hears } = await show(
    `<input onfocus="say('one')"><input onfocus="say('two'); ${busy}" onkeydown="this.remove()">
    <script>addEventListener('keydown', ({ key, target }) => target === document.body && say(key))</script>`,
  );
  await clickRow(0);
  // Enter removes the field that Tab has reached. The page is then left without a focused field,
  // which must not be taken for a Tab that has run out of the page.
  for (const key of ['Tab', 'Enter']) await page.keyboard.press(key);
  // Long after the keys, the focus would be taken away.
  await new Promise((resolve) => setTimeout(resolve, 700));
  await page.keyboard.press('b');
  await hears('one', 'two', 'b');
});

test.each(PLACES)('a key for a reload in %s reaches the app unless the page uses it or is stuck', async (place) => {
  const { page, clickRow, hears } = await show(
    `<textarea></textarea><textarea onkeydown="if (event.key === 'r') event.preventDefault(), say('found')"></textarea>
    <textarea onkeydown="say('stuck'); for (const end = Date.now() + 1500; Date.now() < end; );"></textarea>`,
    place,
  );
  // Notes the keys that reach the app's page together with the element they come from. Control is
  // left out, as it is pressed along with `r`.
  await page.evaluate(`{
    window.reloads = [];
    addEventListener('keydown', ({ target, key }) => key !== 'Control' && reloads.push(target.localName + ' ' + key));
  }`);
  const reloads = (...keys: string[]) => soon(async () => expect(await page.evaluate('reloads')).toEqual(keys));
  await clickRow(0);
  await page.keyboard.press('F5');
  await reloads('page-view F5');
  await clickRow(1);
  await page.keyboard.press('Control+r');
  await hears('found');
  // The same field has no use for F5, so this key must reach the app. The list then also shows
  // that the `r` before it did not.
  await page.keyboard.press('F5');
  await reloads('page-view F5', 'page-view F5');
  await clickRow(2);
  // The third field blocks its page for 1500 milliseconds, so it cannot say in time whether it
  // uses the key. The app gets the key all the same.
  await page.keyboard.press('Control+r');
  await reloads('page-view F5', 'page-view F5', 'page-view r');
});

test('a letter with Alt is a shortcut and no text', async () => {
  const { page, clickRow, hears } = await show(
    `<input onkeydown="event.altKey && say(event.key)" onkeyup="say(value)">`,
  );
  await clickRow(0);
  await page.keyboard.press('Alt+d');
  // Both keys are reported when they go down. The two empty texts are the field's value at each
  // release; a `d` taken as text would show up there.
  await hears('Alt', 'd', '', '');
});

test.each(PLACES)(
  'a key in %s comes after the click before it, however long the page takes for that',
  async (place) => {
    const slow = 'const end = Date.now() + 500; while (Date.now() < end);';
    const { page, clickRow, hears } = await show(
      `<input onmousedown="${slow}" onfocus="say('one')"><input onfocus="say('two')">`,
      place,
    );
    await clickRow(0);
    for (const key of ['Tab', 'x', 'Enter']) await page.keyboard.press(key);
    // The first field gets the focus only after the page has been busy for 500 milliseconds. A Tab
    // that overtook the click would not lead from `one` to `two`, and `x` would not end up in the
    // second field.
    await hears('one', 'two', 'x');
  },
);

test.each(ALL_PLACES)('a field in %s shows its caret only while the view has the keyboard', async (place) => {
  const { page, view, clickRow } = await show(
    `<input value="ac"><script>
      const field = document.querySelector('input');
      let last = '';
      setInterval(() => {
        const { caretColor, outlineStyle } = getComputedStyle(field);
        const caret = caretColor === 'rgba(0, 0, 0, 0)' ? 'no caret' : 'caret';
        const state = [field.value, caret, outlineStyle].join();
        if (state !== last) say(last = state);
      }, 20);
    </script>`,
    place,
  );
  // The page reports every change of its state, and short ones in between do not matter, so only
  // the latest report is compared.
  const shows = (state: string) =>
    soon(async () => expect(await view.runScript(`heard.findLast((text) => text !== 'mouse')`)).toBe(state));
  await shows('ac,no caret,none');
  await clickRow(0);
  await shows('ac,caret,auto');
  // This puts the caret between `a` and `c`. The `b` typed after the focus has returned gives
  // `abc` only if the page has kept that position.
  for (const key of ['Home', 'ArrowRight']) await page.keyboard.press(key);
  await page.locator('#after').focus();
  await shows('ac,no caret,none');
  // The user goes on where they were.
  await page.locator('page-view').focus();
  await page.keyboard.press('b');
  await shows('abc,caret,auto');
});

test('Escape ends the full screen of a page, as in any browser, and then is the key of the page again', async () => {
  const { page, clickRow, hears } = await show(`
    <button onclick="nextElementSibling.requestFullscreen()"></button><p></p>
    <script>document.onfullscreenchange = () => say(document.fullscreenElement ? 'full' : 'ended')</script>`);
  await clickRow(0);
  await hears('full');
  // The prelude reports each Escape that the page gets. The first one may only end the full
  // screen, so it is missing from the list.
  await page.keyboard.press('Escape');
  await hears('full', 'ended');
  await page.keyboard.press('Escape');
  await hears('full', 'ended', 'Escape');
});

test('a link that belongs to another program starts nothing and leaves the page usable', async () => {
  // One address for a program that may exist, one of an unknown kind, and one that looks like a
  // page of the site until the server redirects it.
  const links = ['mailto:a@example.com', 'unknown:thing', '/?redirect=other:thing'];
  const rows = links.map((link) => `<a href="${link}"></a>`).join('');
  const { view, clickRow, hears } = await show(`${rows}<button onclick="say('alive')"></button>`);
  const { url } = view;
  for (const row of links.keys()) {
    // The browser takes no second link of this kind before a load that the host has asked for.
    await view.loadUrl(url);
    // The listener has to be there before the click, or the event could be missed.
    const refused = nextEvent(view, 'did-fail-load');
    await clickRow(row);
    expect(await refused).toMatchObject({ code: -3 });
    await expect(view.loadUrl('unknown:typed')).rejects.toThrow('ERR_ABORTED');
    // The button is the row after the three links. Each round loads the page anew and so begins
    // with an empty `heard`, which is why one `alive` is expected each time.
    await clickRow(links.length);
    await hears('alive');
  }
  expect(view.url).toBe(url);
  expect(existsSync(join(running.home, 'started'))).toBe(false);
});
