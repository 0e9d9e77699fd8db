/*
 * Tests the browser tools of the agent against a local site whose pages are given as HTML strings
 * or request handlers. userWithBrowserTools supplies the site and the tools, and tools.open
 * returns a page whose methods call the tools for one tab. click and type name an element by its
 * role and label, while page.ref gives the reference that a raw call needs. Where possible, the
 * proof comes from outside the tools: the requests that reached the site, the list of tabs and the
 * files in a folder.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { userWithBrowserTools } from './testing/browsing-user.ts';

/**
 * A form sends neither an editable div nor a field in a shadow root, so both copy their text into
 * hidden inputs. The root is closed, so host.shadowRoot gives no way in.
 */
const FORM = `<title>Form</title><form action="/done">
  <label>Name <input name="name" value="old"></label>
  <label>Count <input type="number" name="count"></label>
  <label>Locked <input name="locked" value="kept" readonly></label>
  <label>Off <input value="kept" disabled></label>
  <label>City <select name="city"><option>Rome<option>Paris<option disabled>Oslo</select></label>
  <label>Day <input type="date" name="day"></label>
  <label><input type="checkbox" name="styled" style="width: 0; height: 0; margin: 0"> Styled</label>
  <label><input type="checkbox" name="plain"> Plain</label>
  <div contenteditable role="textbox" aria-label="Note" oninput="document.forms[0].note.value = textContent">old note</div>
  <input type="hidden" name="note">
  <div id="host"></div><input type="hidden" name="shadow">
  <label>File <input type="file" name="file"></label>
  <iframe srcdoc="<button>In a frame</button>"></iframe>
  <button>Send</button>
</form>
<script>
  host.attachShadow({ mode: 'closed' }).innerHTML =
    '<input aria-label="In the shadow" oninput="document.forms[0].shadow.value = value">';
</script>`;

/**
 * These controls make a simple click at a fixed point go wrong. The link, for example, breaks
 * after its first word: 24 letters, a space and "two" fill 28 of 30 columns. The middle of the box
 * around both lines, near column 14, therefore lies on neither part. redraw replaces the hovered
 * button with a copy that lacks the handler, so it happens once.
 */
const OBSTACLES = `<title>Obstacles</title>
<nav style="position: fixed; inset: 0 0 auto; height: 100px; background: white" onclick="say('bar')"></nav>
<main style="margin: 120px 0 3000px">
  <p id="said">said:</p>
  <button onclick="say('under the bar')">Under the bar</button>
  <p style="width: 30ch; font-family: monospace">aaaaaaaaaaaaaaaaaaaaaaaa <a href="javascript:say('wrapped')">two lines</a></p>
  <span id="restless"><button onclick="say('redrawn')" onmouseover="redraw()">Redrawn</button></span>
  <p><button onclick="say('moved')" onmouseover="style.marginLeft = '300px'">Moved</button></p>
  <button onclick="this.remove()">Once</button>
  <button onmouseover="say('hovered')">Hover</button>
  <div role="listbox" style="width: 0; height: 0; overflow: hidden"><div role="option">Unseen</div></div>
  <button onclick="veil.hidden = false">Veil</button>
</main>
<div id="veil" class="veil" style="position: fixed; inset: 0" hidden></div>
<script>
  function say(word) { said.textContent += ' ' + word + ';'; }
  function redraw() { restless.innerHTML = restless.innerHTML.replace('redraw()', ''); }
  onscroll = () => scrollY === 100 && say('scrolled');
</script>`;

test('the agent fills in a form, and its clicks, keys and scrolling work in a page that is not shown', async () => {
  const pages = { '/form': FORM, '/done': '<h1>Thank "you"</h1>', '/obstacles': OBSTACLES };
  const { site, tools, workspacePath } = await userWithBrowserTools(pages);
  const page = await tools.open(`${site.origin}/form`);

  expect(await page.waitFor('In the shadow')).not.toContain('In a frame');
  await page.type('textbox "Name"', '王 & co');
  // Their text must not end up in the focused field.
  await expect(page.type('textbox "Off"', 'lost')).rejects.toThrow('takes no text');
  await expect(page.type('textbox "Locked"', 'lost')).rejects.toThrow('takes no text');
  await page.click('combobox "City"');
  await page.click('option "Paris"');
  await expect(page.click('option "Oslo"')).rejects.toThrow('is disabled');
  // The date field offers its parts as separate spinbuttons, which together give 2025-03-07.
  for (const [part, text] of Object.entries({ Month: '03', Day: '07', Year: '2025' })) {
    await page.type(`spinbutton "${part}`, text);
  }
  // This box has no size of its own, yet the click must tick it and leave the focus there: Tab
  // then goes on to "Plain", which Space ticks.
  await page.click('checkbox "Styled"');
  await page.call('press_key', { key: 'Tab' });
  await page.call('press_key', { key: 'Space' });
  await page.type('textbox "Note"', 'new note');
  // The name begins with two dots but the file lies in the workspace, so a check for paths that
  // lead out of it must not go by the prefix alone.
  writeFileSync(join(workspacePath, '..report.txt'), 'report');
  await page.call('upload', { ref: page.ref('button "File'), files: ['..report.txt'] });
  await page.type('textbox "In the shadow"', 'deep');
  await page.type('spinbutton "Count"', '7', { submit: true });
  await page.waitFor('Thank "you"');
  // The form is sent with GET, so its values stand in the address, and of the file only the name.
  // The "&" in the first value must arrive encoded, or it would split the value in two.
  const sent = new URL(site.requests.find((path) => path.startsWith('/done')) ?? '', site.origin).searchParams;
  expect(Object.fromEntries(sent)).toEqual({
    ...{ name: '王 & co', locked: 'kept', city: 'Paris', day: '2025-03-07', styled: 'on', plain: 'on' },
    ...{ note: 'new note', shadow: 'deep', count: '7', file: '..report.txt' },
  });

  await page.call('navigate', { url: `${site.origin}/obstacles` });
  await page.snapshot();
  await page.call('scroll', { deltaY: 100 });
  await page.waitFor('scrolled');
  for (const element of [
    'button "Under the bar"',
    'link "two lines"',
    'button "Redrawn"',
    'button "Moved"',
    'button "Once"',
  ]) {
    await page.click(element);
  }
  await expect(page.click('button "Once"')).rejects.toThrow(/^STALE_REF: .* is no longer available/);
  await expect(page.click('option "Unseen"')).rejects.toThrow(/^STALE_REF: .* has no visible box/);
  await page.call('hover', { ref: page.ref('button "Hover"') });
  await page.click('button "Veil"');
  await expect(page.click('button "Hover"')).rejects.toThrow(/^STALE_REF: .* is covered by div.veil/);
  // Taken before waitFor, after which the references are new. The button is still in the page, yet
  // its old reference is refused.
  const older = page.ref('button "Hover"');
  // The page's own record shows the actions in order and without a repeat. A click that hit the
  // bar would have added its word.
  await page.waitFor('said: scrolled; under the bar; wrapped; redrawn; moved; hovered;');
  await expect(page.call('click', { ref: older })).rejects.toThrow(`Element reference ${older} is stale or unknown`);

  const sizes = [];
  for (const format of ['png', 'jpeg']) {
    const { text, image } = await page.call('screenshot', { format });
    const { mimeType, width, height } = JSON.parse(text);
    // The first bytes show the real format, to compare with the stated one: "PNG" stands at bytes
    // 1 to 3, "JFIF" at bytes 6 to 9.
    sizes.push([mimeType, width, height, image?.toString('latin1', 0, 12).match(/PNG|JFIF/)?.[0]]);
  }
  expect(sizes).toEqual([
    ['image/png', 1280, 720, 'PNG'],
    ['image/jpeg', 1280, 720, 'JFIF'],
  ]);
});

// The name localhost turns the same server into another site. There the input has the focus and
// the button fills the window, so a late mouse press or Enter would send the form to /paid.
test('a page that leads to another site during a click or a text gets nothing pressed there', async () => {
  const { site, tools } = await userWithBrowserTools({
    '/offer': `<button onmouseover="leave()">Continue</button><input aria-label="Word" oninput="leave()"><script>
      function leave() {
        location = location.origin.replace('127.0.0.1', 'localhost') + '/bank';
      }</script>`,
    '/bank': '<form action="/paid"><input autofocus><button style="position: fixed; inset: 0">Confirm</button></form>',
    '/paid': 'Paid',
  });
  const page = await tools.open(`${site.origin}/offer`);
  // The first step leaves the page once the mouse is over the button, the second once the text is
  // entered, in both cases before the press that was to follow.
  for (const step of [
    () => page.click('button "Continue"'),
    () => page.type('textbox "Word"', 'tea', { clear: false, submit: true }),
  ]) {
    await page.call('navigate', { url: `${site.origin}/offer` });
    await page.waitFor('Continue');
    await expect(step()).rejects.toThrow(/^STALE_REF/);
    await page.waitFor('Confirm');
  }
  expect(site.requests.join()).not.toContain('/paid');
});

// /away redirects to /wiki on localhost, where Enter in the focused field would request /deleted.
// The key is refused there until the agent has been shown that site, and the look must have come
// before the agent chose the key.
test('a key reaches only a site that the agent knew when it called', async () => {
  const { site, tools } = await userWithBrowserTools({
    '/quiz': `<input aria-label="Word" oninput="location = '/away'">`,
    '/stuck': `<script>
      setTimeout(() => {
        for (const end = Date.now() + 1000; Date.now() < end; );
        location = '/away';
      });</script>`,
    '/away': ({ headers }, response) => {
      response.writeHead(302, { Location: `http://${headers.host?.replace('127.0.0.1', 'localhost')}/wiki` }).end();
    },
    '/wiki': '<form action="/deleted"><input autofocus><button>Delete page</button></form>',
    '/search': '<form><input name="word" value="tea" autofocus></form>',
  });
  const page = await tools.open(`${site.origin}/away`);
  const go = (path: string) => page.call('navigate', { url: site.origin + path });
  const enter = () => page.call('press_key', { key: 'Enter' });
  await expect(enter()).rejects.toThrow(/^STALE_REF/);
  // The page blocks for a second, so the wait ends after 250 ms, before the page has moved on.
  await go('/stuck');
  await expect(page.call('wait_for', { text: 'Right', timeoutMs: 250 })).rejects.toThrow('TIMEOUT');
  await expect(enter()).rejects.toThrow(/^STALE_REF/);
  const answerQuiz = async () => {
    await go('/quiz');
    await page.waitFor('Word');
    return page.type('textbox "Word"', 'tea', { clear: false });
  };
  await answerQuiz();
  // A wait that times out doesn't count as a look at the new site.
  await expect(page.call('wait_for', { text: 'Right', timeoutMs: 1000 })).rejects.toThrow('TIMEOUT');
  await expect(enter()).rejects.toThrow(/^STALE_REF/);
  await answerQuiz();
  // Both calls go out together, so the agent chose the key before it could read the answer of the
  // wait. Had the key been accepted, the text below would be "false".
  const [, pressed] = await Promise.allSettled([page.waitFor('Delete page'), enter()]);
  expect(String(pressed.status === 'rejected' && pressed.reason)).toContain('STALE_REF');
  // The agent server makes the calls of one message one after the other.
  await answerQuiz();
  // The shared message id tells that the agent had decided on the key before it saw the result of
  // the wait, although that result came first.
  const caller = { messageID: 'msg_1' };
  await page.call('wait_for', { text: 'Delete page', caller });
  await expect(page.call('press_key', { key: 'Enter', caller })).rejects.toThrow(/^STALE_REF/);
  // The rest of a long page doesn't show what it begins with.
  const readOn = () => page.call('snapshot', { fromLine: 2 });
  await answerQuiz();
  await page.call('wait_for', { urlContains: '/wiki' });
  await expect(readOn()).rejects.toThrow(/^STALE_REF/);
  await expect(enter()).rejects.toThrow(/^STALE_REF/);
  expect(site.requests.join()).not.toContain('/deleted');

  // Where the agent itself has gone, it needs no new look after each step. Elsewhere, a picture is one.
  await go('/search');
  await page.call('reload');
  await readOn();
  await enter();
  // The address alone is no look. A key that comes before the next page would be refused.
  await page.call('wait_for', { urlContains: 'word=tea' });
  await enter();
  // The redirect ends on the other site, so a look is needed again. A picture counts only for a
  // caller that sees images.
  await go('/away');
  await page.call('screenshot', { caller: { seesImages: false } });
  await expect(enter()).rejects.toThrow(/^STALE_REF/);
  await page.call('screenshot');
  await enter();
  await until('the answer', () => site.requests.join().includes('/deleted'));
});

test('the tab stays usable after dialogs, downloads, pop-ups and failures, which appear in the records', async () => {
  let isDown = false;
  const { home, site, tools, tabs } = await userWithBrowserTools({
    '/': `<meta http-equiv="Content-Security-Policy" content="style-src 'none'"><p id="said"></p>
      <button onclick="alert('a'); said.textContent = 'answers: ' + [confirm('b'), prompt('c')].map(String)">Ask</button>
      <a href="/file">Download</a> <a href="/next" target="_blank">Next</a>
      <script>onbeforeunload = (event) => event.preventDefault(); console.log('ready', 1); missing();</script>`,
    '/file': (_, response) =>
      response.writeHead(200, { 'Content-Disposition': 'attachment; filename=got.bin' }).end('x'),
    '/next': (request, response) => (isDown ? request.socket.destroy() : response.end('The next page')),
    '/favicon.ico': '',
  });
  const page = await tools.open(site.origin);
  await page.waitFor('Ask');
  // The first line is no entry. The match also fixes the number of entries, so a third message
  // would fail the test.
  const [, ...messages] = (await page.call('console', { clear: true })).text.split('\n');
  expect(messages.map((line) => JSON.parse(line))).toMatchObject([
    { level: 'log', text: 'ready 1' },
    { level: 'error', text: expect.stringContaining('missing is not defined') },
  ]);
  expect((await page.call('console')).text).toContain('(no entries)');

  await page.click('button "Ask"');
  // confirm gives false and prompt gives null, as if dismissed. Without String, joining the array
  // would turn null into nothing.
  await page.waitFor('answers: false,null');
  await page.click('link "Download"');
  await until('the refused download', async () => (await page.call('network')).text.includes('ERR_ABORTED'));
  const download = `${site.origin}/file`;
  const refused = `UNSUPPORTED: Downloads are refused: ${download}`;
  await expect(page.call('navigate', { url: download })).rejects.toThrow(refused);
  await expect(tools.open(download)).rejects.toThrow(refused);
  await expect.poll(tabs).toHaveLength(1);
  await page.waitFor('Next');
  await page.click('link "Next"');
  await page.waitFor('The next page');
  // The link asks for a new tab, but its page opens in the same one, despite the beforeunload
  // handler.
  await expect.poll(tabs).toMatchObject([{ url: `${site.origin}/next` }]);
  expect((await page.call('network')).text).toContain(`"type":"response","status":200,"url":"${site.origin}/next"`);
  expect(readdirSync(home.folder, { recursive: true }).filter((name) => name.includes('got.bin'))).toEqual([]);

  await page.call('reload', { ignoreCache: true });
  // The requested 1 ms is raised to 250 ms.
  await expect(page.call('wait_for', { urlContains: 'never', timeoutMs: 1 })).rejects.toThrow('timed out after 250ms');
  // From here on the server cuts the connection for /next. A reload and a navigation then report
  // different codes.
  isDown = true;
  await expect(page.call('reload')).rejects.toThrow(/^NAVIGATION_FAILED: ERR_/);
  await expect(page.call('navigate', { url: `${site.origin}/next?again` })).rejects.toThrow(/^INTERNAL_ERROR: ERR_/);
  await page.call('navigate', { url: site.origin });
  await page.waitFor('Ask');
  await page.call('close');
  expect(await tabs()).toEqual([]);
  await expect(page.snapshot()).rejects.toThrow(/^LEASE_EXPIRED: .*\n.*Call open again/);
});

test('input of the user, a cancel, a crash and the end of the tool server each end the running operation', async () => {
  const { program, site, tools, tabs, startTools, workspacePath } = await userWithBrowserTools({ '/': 'A page' });
  const [first, second] = await Promise.all([tools.open(site.origin), tools.open(site.origin)]);
  const running = (count: number) =>
    until(`${count} running operations`, async () => {
      return (await program.request('browser:getStatus', { workspacePath })).data?.runningOperations === count;
    });
  // Waits for an address that doesn't come. A rejection becomes its message at once, so that it
  // isn't left unhandled while the test does other things.
  const wait = (page: typeof first, signal?: AbortSignal) =>
    page.call('wait_for', { urlContains: 'never', timeoutMs: 30_000 }, signal).catch((error: Error) => error.message);

  const cancel = new AbortController();
  const [paused] = [wait(first), wait(second, cancel.signal)];
  // Both waits must have started, or the activity and the cancel would find nothing to end.
  await running(2);
  await program.request('browser:userActivity', { workspacePath, tabId: first.tabId });
  expect(await paused).toMatch(/^USER_ACTIVE: .*Retry after \d+ ms/s);
  await running(1);
  cancel.abort();
  await running(0);
  // For a while after the activity, calls on this tab are refused. The null makes until try again.
  await until('the quiet period to end', () => first.snapshot().catch(() => null));

  const crashed = wait(second);
  await running(1);
  // loadURL is given no tab, so the tab that is to crash must first be the current one.
  await program.request('browser:switchTab', { workspacePath, tabId: second.tabId });
  await program.request('browser:loadURL', { workspacePath, url: 'chrome://crash' });
  expect(await crashed).toContain(`RENDERER_GONE: Browser renderer for tab ${second.tabId} exited`);
  await expect(second.snapshot()).rejects.toThrow('LEASE_EXPIRED');
  await first.waitFor('A page');

  void wait(first);
  await running(1);
  // SIGKILL leaves the tool server no chance to end its operation or give back its tab. The
  // operation ends first, while the tab stays held for a time.
  process.kill(tools.pid, 'SIGKILL');
  await running(0);
  const held = async () => (await tabs()).filter((tab) => tab.agentControlled).map((tab) => tab.id);
  expect(await held()).toEqual([first.tabId]);
  const successor = await startTools();
  await until('the tab to come free', async () => (await held()).length === 0);
  await (await successor.open(site.origin)).waitFor('A page');
});
