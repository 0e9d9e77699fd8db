/*
 * Drives real pages in a headless shell through a page session, and checks what reached the page
 * rather than what the session claims. All tests share one shell, but each gets a view of its own
 * from pageOf, with a small page written for the case. Handlers in the page push words to a list
 * with say, and the test compares that list at the end, so the order of its actions matters.
 * Elements are found by the text of their outline line, whose reference then goes to the session.
 */
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { eventually, TestShell } from '../../../../platform/desktop-shell/testing/test-shell.ts';
import { BrowserPageSession } from './page-session.ts';

let running: TestShell;

beforeAll(async () => {
  running = await TestShell.start('headless');
});
// The arrow function reads the variable only at the end, since it has no value yet when this line
// runs.
afterAll(() => running.stop());

/** A page whose scripts report with `say`. Elements are named as the latest outline writes them: 'button "Send"'. */
async function pageOf(body: string) {
  const view = running.shell.views.create({ partition: 'tabs' });
  // Registered before the page loads, so that the view is also destroyed when loading or the first
  // snapshot fails.
  onTestFinished(() => view.destroy());
  // The list and say are globals of the page, and stand before the body so that its inline
  // handlers and scripts can use them.
  const head = '<!doctype html><meta charset="utf-8"><script>said = []; say = (word) => said.push(word)</script>';
  // Without the encoding, a # in the body, as in href="#x", would end the document there.
  await view.loadUrl(`data:text/html;charset=utf-8,${encodeURIComponent(head + body)}`);
  const session = new BrowserPageSession(view);
  const { signal } = new AbortController();
  let { text: outline } = await session.snapshot(signal);
  // Takes the first line that begins with the given text and has a reference, so a beginning such
  // as 'checkbox "' is enough. If there is none, the test fails and shows the outline.
  const ref = (element: string) => {
    const line = outline.split('\n').find((each) => each.trim().startsWith(element) && each.includes('[ref='));
    return /ref=(\w+)/.exec(line ?? '')?.[1] ?? expect.fail(`No ${element} in:\n${outline}`);
  };
  return {
    view,
    session,
    signal,
    said: () => view.runScript('said'),
    // References are looked up in the outline kept here, so elements that appear later are found
    // only after this call.
    async look() {
      outline = (await session.snapshot(signal)).text;
    },
    click: (element: string) => session.click(ref(element), signal),
    hover: (element: string) => session.hover(ref(element), signal),
    type: (element: string, text: string) => session.type(ref(element), text, true, false, signal),
    upload: (element: string, ...files: string[]) => session.upload(ref(element), files, signal),
  };
}

/**
 * The input has the role but no size, so no point of the page hits it. Only the blue span can be
 * pressed, and its click bubbles to the outer div, which reports the name.
 */
const SWITCH = (name: string) => `<div onclick="say('${name}')" style="position: relative; width: 40px">
  <input type="checkbox" role="switch" aria-label="${name}" style="position: absolute; width: 0; height: 0; margin: 0">
  <span style="display: block; height: 20px; background: blue"></span></div>`;
/**
 * Fills the nearest positioned ancestor, so the section around it needs position: relative. The
 * class name appears in the expected error.
 */
const COVER = '<div class="cover" style="position: absolute; inset: 0"></div>';

test('a click finds the drawn part of a control, and fails where something else would get it', async () => {
  const { click, hover, said } = await pageOf(`
    <style>section { position: relative } nav ul { display: none; position: absolute; background: white; height: 60px }
      nav:hover ul { display: block }</style>
    <nav style="width: 200px"><button>Menu</button><ul><li>Entry</ul></nav>
    <button onclick="say('below the menu')">Below</button>
    <section>${SWITCH('Drawn')}</section>
    <section>${SWITCH('Covered switch')}${COVER}</section>
    <section><button onclick="say('covered')">Covered</button><button>Beside</button>${COVER}</section>
    <section style="width: 200px"><input aria-label="Name" onfocus="say('name')" style="width: 100%">
      <span onclick="this.previousElementSibling.focus()" style="position: absolute; inset: 0">Your name</span></section>
    <label><input type="checkbox" onchange="say('agreed')" style="position: absolute; width: 0; height: 0; margin: 0">
      <i>☐</i> I have read all the <a href="javascript:say('terms')">terms and conditions of this service</a></label>
    <details><summary onclick="say('more')">More</summary>Text</details>
    <div role="menu"><div role="menuitemcheckbox" tabindex="0" onclick="say('ticked')">Grid</div></div>
    <div role="tree"><div role="treeitem" aria-label="Folder" onclick="say(event.target.id)"><p id="folder">Folder</p>
      <div role="group"><div role="treeitem" aria-label="File" id="file" style="height: 80px"></div></div></div></div>
    <p><input type="checkbox" id="hidden" onchange="say('label')" hidden><label for="hidden">Hidden box</label></p>`);
  // Opens the list under the button, which then lies over "Below". The first click thus begins
  // with its target hidden, until the mouse leaves the menu.
  await hover('button "Menu"');
  // In the order of the words expected below. For "checkbox", the middle of the label is a link
  // that would say "terms", so the press has to land near the label's beginning. The middle of the
  // folder lies in the 80 pixels of its entry "File", so "folder" proves that the folder's own
  // line was hit.
  const controls = [
    'button "Below"',
    'switch "Drawn"',
    'textbox "Name"',
    'checkbox "',
    'Disclosure',
    'menuitem',
    'treeitem',
    'Label',
  ];
  for (const element of controls) await click(element);
  expect(await said()).toEqual(['below the menu', 'Drawn', 'name', 'agreed', 'more', 'ticked', 'folder', 'label']);
  // The cover shares the section with both controls. The drawn part of the switch lies beneath it
  // at the same point, so the cover can't pass for that part as the span does in "Drawn".
  for (const element of ['button "Covered"', 'switch "Covered switch"']) {
    await expect(click(element)).rejects.toThrow('is covered by div.cover');
  }
});

test('files reach the field behind a button, an area or a label', async () => {
  const { upload, look, said } = await pageOf(`
    <input type="file" id="one" onchange="say(files[0].name)" hidden>
    <button onclick="one.click()">Choose</button>
    <div role="button" tabindex="0" onclick="setTimeout(choose, 50)">Drop here</div>
    <label>Attach<input type="file" onchange="say(files[0].name)" hidden></label>
    <button onclick="say('pressed')">Send</button>
    <script>
      function choose() {
        const field = Object.assign(document.createElement('input'), { type: 'file', multiple: true });
        field.onchange = () => say(field.files.length);
        field.click();
      }
    </script>`);
  // Each file contains its own name, and the page reports the name or the number of the files it
  // receives.
  const [a, b] = ['a.txt', 'b.txt'].map((name) => running.write(name, name)) as [string, string];
  await upload('button "Choose"', a);
  // The field behind the button lacks the multiple attribute. Nothing of this attempt may show up
  // in the list below.
  await expect(upload('button "Choose"', a, b)).rejects.toThrow('takes only one file');
  // The page creates this field 50 ms after the click and never adds it to the document, so it can
  // be reached only through the chooser that it opens.
  await upload('button "Drop here"', a, b);
  await upload('LabelText', b);
  // The button is really pressed, as "pressed" shows below: only the missing chooser tells that it
  // takes no files.
  await expect(upload('button "Send"', a)).rejects.toThrow('no file chooser opened');
  // Fails the test if the failed upload has left the session unable to take a snapshot.
  await look();
  expect(await said()).toEqual(['a.txt', 2, 'b.txt', 'pressed']);
});

/**
 * Like the usual code editors: it reads the keys from a tiny field, draws the text itself, and indents new lines. It is
 * ready a moment after it has got the focus.
 */
const CODE_EDITOR = `<pre id="text">old\ntext</pre><textarea aria-label="Code" style="width: 1px; height: 1px"></textarea>
  <script>
    const field = document.querySelector('textarea');
    let isReady = false;
    let isSelected = false;
    field.onfocus = () => setTimeout(() => (isReady = true), 50);
    const put = (added) => {
      text.textContent = added + (isSelected ? '' : text.textContent);
      field.value = '';
      isSelected = false;
    };
    field.onkeydown = (event) => {
      if (event.key === 'a' && event.ctrlKey) isSelected = isReady;
      else if (event.key === 'Delete') put('');
      else return;
      event.preventDefault();
    };
    field.oninput = () => field.value && put(field.value.replaceAll('\\n', '\\n  '));
    field.onpaste = (event) => {
      event.preventDefault();
      put(event.clipboardData.getData('text/plain'));
    };
  </script>`;

test('typing replaces the text of code editors and of rich text fields', async () => {
  const { type, view } = await pageOf(`${CODE_EDITOR}<div id="rich" contenteditable><p>old</p><p>text</p></div>
    <ul><li id="item" role="textbox" aria-label="Item" contenteditable>old</ul>`);
  // In the page, an element's id is also a global variable, so text, rich and item are the
  // elements themselves.
  const texts = () => view.runScript('[text.textContent, rich.innerText.trim(), item.innerText]');
  // Typed as keys, the second line would get two more spaces from the editor and become "
  // b();", so only a paste gives the expected text. The editor also ignores Ctrl+A in the first 50
  // ms after the focus, and then puts the new text before "old" instead of replacing it.
  await type('textbox "Code"', 'if (a) {\n  b();\n}');
  await type('generic', 'new');
  // A list item has a value property of its own, a number. The text must go into its content all
  // the same.
  await type('textbox "Item"', 'new');
  expect(await texts()).toEqual(['if (a) {\n  b();\n}', 'new', 'new']);
  await type('textbox "Code"', '');
  await type('generic', '');
  // The item keeps "new" because only the other two were emptied.
  expect(await texts()).toEqual(['', '', 'new']);
});

test('editors keep the lines of a text, whether they handle the paste or let the browser do it', async () => {
  const { type, view } = await pageOf(`
    <div id="own" role="textbox" aria-label="Blocks" contenteditable>old</div>
    <div id="other" role="textbox" aria-label="Article" contenteditable>old</div>
    <div id="target" contenteditable style="position: absolute; opacity: 0"></div>
    <script>
      saved = { own: ['old'], other: 'old' };
      own.onbeforeinput = (event) => event.inputType.startsWith('delete') && (saved.own = []);
      own.onpaste = (event) => {
        event.preventDefault();
        saved.own.push(...event.clipboardData.getData('text/plain').split('\\n'));
      };
      other.onpaste = () => {
        target.focus();
        setTimeout(() => (saved.other = target.innerText));
      };
    </script>`);
  // This editor keeps its lines in a list, which only a beforeinput event for a deletion empties.
  // Without that event before the paste, "old" would stay in front of "one".
  await type('textbox "Blocks"', 'one\ntwo');
  // This one leaves the paste to the browser, but moves the focus to an invisible element and
  // reads the text from there in a timeout. An insertion that came later, or went to the first
  // element, would be missed.
  await type('textbox "Article"', 'one\ntwo');
  // The page stores the text in a timeout, which may still be pending when typing has ended.
  await eventually(async () => (await view.runScript('saved.other')) !== 'old');
  expect(await view.runScript('saved')).toEqual({ own: ['one', 'two'], other: 'one\ntwo' });
});

test('a field that is read-only until it has the focus takes text, and a tree item is clicked beside its tick box', async () => {
  const { type, click, said } = await pageOf(`
    <input aria-label="Date" readonly onfocus="queueMicrotask(() => (this.readOnly = false))"
      onchange="say(value)">
    <input aria-label="Fixed" readonly>
    <div role="tree">
      <div role="treeitem" aria-label="Reports" onclick="say(event.target.id)" style="display: flex; width: 100px">
        <b onclick="event.stopPropagation(); say('folded')">▸</b>
        <label onclick="event.stopPropagation()" style="width: 70px"><input type="checkbox" onchange="say('ticked')"></label>
        <span id="name" style="flex: 1">R</span></div></div>`);
  // The field becomes writable in a microtask after the focus, so a check made before focusing it
  // would refuse the text.
  await type('textbox "Date"', '2026-03-09');
  await expect(type('textbox "Fixed"', 'text')).rejects.toThrow('takes no text');
  // The item is 100 pixels wide, and its middle at 50 lies in the label, which stops clicks, as
  // the arrow at the left does too. Only the last part, such as the point at 95, reaches the item,
  // and its id gives "name".
  await click('treeitem "Reports"');
  expect(await said()).toEqual(['2026-03-09', 'name']);
});

test('a date or time field takes a value in the form that the field names, and keeps its own when it gets another', async () => {
  const { type, said } = await pageOf(`
    <input type="date" aria-label="Day" value="2026-01-31" onchange="say(value)">
    <input type="time" aria-label="Start" oninput="say(value)">
    <input type="datetime-local" aria-label="End" onchange="say(value)">`);
  // The field would turn empty with this text. It gets its old value back without a change event,
  // so the list below begins with the next date.
  await expect(type('Date "Day"', '12/20/2026')).rejects.toThrow('takes only a value such as 2026-03-07');
  await type('Date "Day"', '2026-12-20');
  await type('InputTime "Start"', '09:30');
  // A space between date and time is accepted, and the field itself turns it into the T expected
  // below.
  await type('DateTime "End"', '2026-12-20 18:00');
  expect(await said()).toEqual(['2026-12-20', '09:30', '2026-12-20T18:00']);
});

test('boxes that only a script makes clickable can be clicked, and no part of a control gets a second reference', async () => {
  const { session, signal, click, said } = await pageOf(`<style>.hand { cursor: pointer }</style>
    <div class="hand" onclick="say('row')"><span>Order 17</span></div>
    <img class="hand" alt="Close" style="width: 20px; height: 20px" onclick="say('closed')">
    <p>Plain</p><button class="hand"><span>Send</span></button><a href="#x">Link</a>`);
  // The span has no handler. It inherits the hand from the row, and its click bubbles there.
  await click('StaticText "Order 17"');
  await click('image "Close"');
  expect(await said()).toEqual(['row', 'closed']);
  // The row's text, the image, the button and the link. "Plain" has no hand, and the span in the
  // button inherits one but belongs to the button.
  expect((await session.snapshot(signal)).elementCount).toBe(4);
});

test('elements that listen for clicks can be clicked without a role, a text or a hand as the mouse pointer', async () => {
  const { session, signal, click, said } = await pageOf(`<div onclick="say('page')">
      <h1>Form</h1><p>Notify me</p>
      <div class="switch small" onclick="say('switched')" style="width: 40px; height: 20px"><span></span></div></div>
    <ul><li onclick="say('chosen')"><span>East</span><svg onclick="say('icon')" width="9" height="9"></svg></ul>
    <table><tr><th>Name<td onclick="say('edit')"><div>Row 1</div></table>
    <div role="grid"><div role="row"><div role="gridcell" aria-label="8 May" onmousedown="say('day')">8</div></div></div>
    <button onclick="say('sent')"><i onclick="say('icon')">Send</i></button>
    <div contenteditable><p>Draft</p><ul><li>Point</ul></div>`);
  // The cell of the grid listens only for mousedown, so a bare click event would not reach it. The
  // button and the editable block are never clicked: they matter for the count below.
  for (const element of ['generic class="switch small"', 'listitem', 'cell "Row 1"', 'gridcell']) await click(element);
  // "page" follows "switched" because the click bubbles to the outer div. "icon" is missing
  // because the list item was pressed beside its icon.
  expect(await said()).toEqual(['switched', 'page', 'chosen', 'edit', 'day']);
  expect((await session.snapshot(signal)).elementCount).toBe(7);
});

test('an editor in a frame takes text, and other frames are named with their addresses', async () => {
  const { session, signal, type, view } = await pageOf(`
    <iframe id="editor" title="Message" srcdoc="<body contenteditable><p>old</p><p>text</p>"></iframe>
    <iframe title="Advertisement" src="https://ads.test/1"></iframe><iframe srcdoc="<p>Plain"></iframe>`);
  // The frame has its content in srcdoc and so the origin of the page, which lets scripts reach
  // its body. The reference is that of the frame, not of the body.
  await type('Iframe "Message"', 'new');
  expect(await view.runScript('editor.contentDocument.body.innerText.trim()')).toBe('new');
  const { text, elementCount } = await session.snapshot(signal);
  expect(text).toContain('Iframe "Advertisement" address="https://ads.test/1"');
  // Only the frame with the editable body gets a reference, not the advertisement or the frame
  // with plain text.
  expect(elementCount).toBe(1);
});

test('the wheel moves what scrolls: the middle of the page, or the part under the mouse', async () => {
  const { session, signal, hover, view } = await pageOf(`
    <body style="display: flex; margin: 0; height: 100vh; overflow: hidden">
      <nav id="side" style="width: 200px; overflow: auto"><button>Home</button><p style="height: 3000px"></nav>
      <main id="middle" style="flex: 1; overflow: auto"><p style="height: 3000px"></main>`);
  const positions = () => view.runScript('[side.scrollTop > 0, middle.scrollTop > 0]');
  // The mouse has not been placed yet, so the larger of the two scrolling parts has to be chosen.
  // The body can't scroll, as its overflow is hidden.
  await session.scroll(0, 300, signal);
  // Scrolling may go on after the call has ended. The array is compared as text, because two
  // arrays are never equal by ===.
  await eventually(async () => String(await positions()) === 'false,true');
  // Leaves the mouse over the narrow part, which the next scroll must then prefer although the
  // middle is larger.
  await hover('button "Home"');
  await session.scroll(0, 300, signal);
  await eventually(async () => String(await positions()) === 'true,true');
});

test('a text is found at the end of a long page, and the snapshot leads there', async () => {
  const { session, signal } = await pageOf(`<script>
    for (let at = 1; at <= 1200; at++) document.write('<section><h2>Part ' + at + '</h2><p>Text ' + at + '</section>');
  </script>`);
  const { snapshot, line } = await session.find('Text 1200', signal, 30_000);
  // The snapshot shows only a first part of the outline, while the line counts through all of it.
  expect(snapshot.text).not.toContain('Text 1200');
  let fromLine = 1;
  const read: string[] = [];
  // Each part but the last ends with a line that names where to go on. Without such a line the
  // number becomes 0, which ends the loop.
  for (; fromLine > 0; fromLine = Number(/fromLine (\d+)/.exec(read.at(-1) ?? '')?.[1] ?? 0)) {
    // That line is no part of the outline. If it stayed, every later line would move down by one
    // and no longer match the number from find.
    if (fromLine > 1) read.pop();
    read.push(...(await session.snapshot(signal, fromLine, { site: 'data:' })).text.split('\n'));
  }
  // A gap or an overlap where two parts meet would change this count.
  expect(read.filter((each) => each.includes('heading "Part'))).toHaveLength(1200);
  // Lines count from 1, the array from 0.
  expect(read[line - 1]).toContain('Text 1200');
  expect((await session.find('Text 1201', signal, 30_000)).line).toBe(0);
});
