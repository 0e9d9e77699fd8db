/*
 * Runs the link between host and page in a real headless browser, from both ends: the host side
 * through `running.shell.pages` and `window.page`, the page side through scripts evaluated in
 * `page`. One shell serves all the tests, so handlers registered on it outlive the test that set
 * them, while windows and the list of received messages are new for each test. Where something
 * must not arrive, the tests send a later message and rely on the order of delivery.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PageMessage, ShellWindow } from '../index.ts';
import { eventually, nextEvent, soon, TestShell } from '../testing/test-shell.ts';

/**
 * Its width of 7 shows that the browser has decoded it, and its text supplies the bytes for the
 * range requests.
 */
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>';

let running: TestShell;
let window: ShellWindow;
let page: Page;
let said: PageMessage[];

beforeAll(async () => {
  running = await TestShell.start('headless');
  // Registered once, but it reads `said` at each message, so it fills the array that `beforeEach`
  // has just assigned.
  running.shell.pages.onMessage('say', (message) => said.push(message));
  // `decodeURIComponent` throws on a malformed address such as `%E0%A4%A`. A later test expects a
  // 404 for that.
  running.shell.pages.serveFiles((url) => decodeURIComponent(url.slice('appfile://'.length)));
});
beforeEach(async () => {
  said = [];
  ({ window, page } = await running.open());
});
afterEach(() => running.closeWindows());
afterAll(() => running.stop());

/** The test driver gets this event a little later than the shell. */
const reload = () => Promise.all([page.waitForEvent('load'), window.page.reload()]);

test('the bridge runs before the page, at every load, and leaves nothing else in it or in its frames', async () => {
  await reload();
  expect(await page.evaluate('[sawPortAtOnce, settings.colour, typeof callShell]')).toEqual([
    true,
    'blue',
    'undefined',
  ]);
  // A `srcdoc` frame shares the page's origin, so the page can look into its globals. The promise
  // waits for the frame to load.
  await page.evaluate(
    `new Promise((onload) => document.body.append(Object.assign(document.createElement('iframe'), { srcdoc: 'x', onload })))`,
  );
  expect(await page.evaluate('[typeof frames[0].port, typeof frames[0].callShell]')).toEqual([
    'undefined',
    'undefined',
  ]);
});

test('messages arrive in order, with their sender and their bytes; other channels are dropped', async () => {
  const onSecret = vi.fn();
  running.shell.pages.onMessage('secret', onSecret);
  // The forbidden message goes first. Since order is kept, it would have been seen by the time the
  // other three are there. The view covers two of four bytes, and only those two may arrive.
  await page.evaluate(`
    port.send('secret', 1);
    port.send('say', { action: '无参数', params: undefined });
    port.send('say', { view: new Uint8Array([9, 1, 2, 9]).subarray(1, 3), whole: new Uint8Array(5e6).fill(200).buffer });
    port.send('say', { $bytes: 0 });
  `);
  await eventually(() => said.length === 3);
  expect(said[0]).toMatchObject({ window, page: window.page });
  // The strict comparison tells a missing `params` from one that is undefined. JSON drops the key.
  expect(said[0]?.data).toStrictEqual({ action: '无参数' });
  const { view, whole } = said.map(({ data }) => data)[1] as { view: Uint8Array; whole: ArrayBuffer };
  expect([...view]).toEqual([1, 2]);
  expect(Buffer.from(whole).equals(Buffer.alloc(5e6, 200))).toBe(true);
  // This looks like the mark that replaces bytes, but the call carries no list of bytes, so the
  // host leaves it as it is.
  expect(said[2]?.data).toEqual({ $bytes: 0 });
  expect(onSecret).not.toHaveBeenCalled();
});

test('requests run side by side, fail with the message of the host, and are not answered to the next document', async () => {
  // Holds the open answers, so that the test decides when and in which order they are given.
  const waiting: ((answer: string) => void)[] = [];
  running.shell.pages.handleRequests('ask', async (data) => {
    if (data === 'fail') throw new Error('不行');
    return data === 'slow' ? new Promise((resolve) => waiting.push(resolve)) : [data];
  });
  // `void` keeps `evaluate` from waiting for a promise that stays open.
  await page.evaluate(`void port.request('ask', 'slow')`);
  expect(await page.evaluate(`port.request('ask', 'quick')`)).toEqual(['quick']);
  expect(await page.evaluate(`port.request('ask', 'fail').catch((error) => error.message)`)).toBe('不行');

  await reload();
  const second = page.evaluate(`port.request('ask', 'slow')`);
  // Both requests must have reached the host first. The stale answer then goes out before the
  // fresh one and would win if it were delivered, since call ids start again in a new document.
  await eventually(() => waiting.length === 2);
  waiting[0]?.('stale');
  waiting[1]?.('fresh');
  expect(await second).toBe('fresh');
});

test('each subscription of a page ends alone, and one that throws does not stop the others', async () => {
  // The same function is subscribed twice and the first subscription ended at once. One entry in
  // `heard` shows that the second survived this, and the throwing listener before it.
  await page.evaluate(`
    window.heard = [];
    const hear = (data) => heard.push(data);
    port.on('news', () => { throw new Error('broken') });
    port.on('news', hear)();
    port.on('news', hear);
    port.on('other', () => heard.push('wrong'));
  `);
  // A quote, a line separator and a closing script tag are what breaks when text is pasted
  // carelessly into source.
  window.page.send('news', { text: '"\u2028</script>' });
  await soon(async () => expect(await page.evaluate('heard')).toEqual([{ text: '"\u2028</script>' }]));
});

test('a message of megabytes arrives whole and in its turn', async () => {
  await page.evaluate(`window.heard = []; port.on('news', (text) => heard.push([text.length, text.slice(-2)]))`);
  // The middle text has 4,000,000 characters, above the million from which the page must fetch a
  // notice itself. The short third one must not overtake it.
  for (const count of [1, 2_000_000, 2]) window.page.send('news', '文"'.repeat(count));
  const expected = [2, 4_000_000, 4].map((length) => [length, '文"']);
  await soon(async () => expect(await page.evaluate('heard')).toEqual(expected));
});

test('a reply that is too large fails its own request only', async () => {
  // With its JSON wrapping, a reply of 100e6 characters exceeds the limit of 100,000,000. The link
  // then sends an error under the same call id, and the reply of three characters is unaffected.
  running.shell.pages.handleRequests('ask', async (length) => 'x'.repeat(Number(length)));
  const replies = `Promise.all([100e6, 3].map((length) => port.request('ask', length).catch((error) => error.message)))`;
  expect(await page.evaluate(replies)).toEqual([expect.stringContaining('too large'), 'xxx']);
});

test('app:// passes a request to the host and returns its answer', async () => {
  // `query` is taken out because search parameters do not survive `JSON.stringify`. The decoded
  // `id` stands in for them.
  running.shell.pages.serveApp(async ({ query, ...request }) => ({
    status: 409,
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ ...request, id: query.get('id') }),
  }));
  const answer =
    await page.evaluate(`fetch('app://session-events/subscribe?id=a%20b', { method: 'POST', body: '{"名":1}' })
    .then(async (response) => [response.status, response.headers.get('content-type'), await response.json()])`);
  expect(answer).toEqual([
    409,
    'application/json',
    { method: 'POST', host: 'session-events', path: '/subscribe', id: 'a b', body: '{"名":1}' },
  ]);
});

test.each(['appfile', 'file'])('%s:// gives files to pictures, fetch and XMLHttpRequest', async (scheme) => {
  // Space, `#`, `%` and a non-ASCII letter all need escaping in an address. The segments are
  // encoded one by one, which keeps the slashes between them.
  const path = running.write('files/图 #1%.svg', PICTURE);
  await page.evaluate(`window.address = '${scheme}://${path.split('/').map(encodeURIComponent).join('/')}'`);
  const width = `new Promise((resolve) => {
    const image = document.body.appendChild(new Image());
    Object.assign(image, { src: address, onload: () => resolve(image.naturalWidth), onerror: () => resolve('failed') });
  })`;
  expect(await page.evaluate(width)).toBe(7);
  const fetched = (range: string) =>
    page.evaluate(
      `fetch(address, { headers: { Range: 'bytes=${range}' } }).then(async (r) => [r.status, await r.text()])`,
    );
  // Ranges include both ends: bytes 1 to 3 of `<svg` are `svg`. A range of `-2` means the last two
  // bytes, and one that starts beyond the end gives 416.
  expect(await fetched('1-3')).toEqual([206, 'svg']);
  expect(await fetched('-2')).toEqual([206, '/>']);
  expect(await fetched('999-')).toEqual([416, '']);
  // The request is synchronous, so the block's last expression already holds the response.
  const request = `{ const r = new XMLHttpRequest(); r.open('GET', address, false); r.send(); [r.getResponseHeader('content-type'), r.response] }`;
  expect(await page.evaluate(request)).toEqual(['image/svg+xml', PICTURE]);
});

test('what is no file is missing, and the pages’ folder has no way out', async () => {
  running.write('app/secret.txt', 'secret');
  // `/dev/zero` exists but is no regular file, and reading it would not end. The slash in the last
  // address is encoded because the browser would resolve a plain `../` before sending.
  for (const address of ['appfile:///no/such/file', 'appfile:///%E0%A4%A', 'appfile:///dev/zero', '/..%2Fsecret.txt']) {
    expect(await page.evaluate(`fetch('${address}').then((response) => response.status)`), address).toBe(404);
  }
});

test('a user’s HTML file in a frame cannot reach the page', async () => {
  const path = running.write('files/evil.html', '<script>parent.port.send("say", "evil")</script>');
  for (const src of [`appfile://${path}`, `/appfile?address=appfile://${path}`]) {
    await page.evaluate(`document.body.append(Object.assign(document.createElement('iframe'), { src: '${src}' }))`);
  }
  await (await eventually(() => page.frames().find((frame) => frame.url().includes('?address')))).waitForLoadState();
  // A marker: had the loaded frame got a message through, it would stand before this one.
  await page.evaluate(`port.send('say', 'last')`);
  await soon(() => expect(said.map(({ data }) => data)).toEqual(['last']));
});

test('picked and dropped files and folders have their paths, and files created by a script have none', async () => {
  const file = running.write('files/报告.txt', 'text');
  await page.evaluate(`
    document.body.innerHTML = '<input type="file"><div style="height: 300px"></div>';
    ondragover = (event) => event.preventDefault();
    ondrop = (event) => { event.preventDefault(); window.dropped = [...event.dataTransfer.files] };
  `);
  // Events made by a script cannot carry files from the disk, so the drag goes through the
  // browser's debugging protocol.
  const input = await page.context().newCDPSession(page);
  const files = [file, join(running.home, 'files')];
  // The order matters: the page accepts the drop by cancelling `dragover`. The point at 50, 200
  // lies in the tall `div`.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await input.send('Input.dispatchDragEvent', {
      type,
      x: 50,
      y: 200,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  }
  await page.waitForFunction('window.dropped');
  // `getFilePath` is passed to `map` without its object, so it must work unbound. The script's own
  // file and null both give an empty string.
  const paths = `Promise.all([...dropped, new File(['x'], 'x'), null].map(port.getFilePath))`;
  expect(await page.evaluate(paths)).toEqual([...files, '', '']);
});

test('a window never leaves its document, and only web and mail links go to the system', async () => {
  const opened = running.write('opened', '');
  // Takes the place of the system's opener and appends each address to the file that the test
  // reads.
  running.write('bin/xdg-open', `#!/bin/sh\necho "$1" >> "${opened}"\n`, 0o755);
  // The paragraph stops the click from bubbling, and the web link in it must open all the same.
  await page.evaluate(`window.kept = true; document.body.innerHTML = \`
    <a href="http://127.0.0.1:9/away">away</a> <a href="about:blank">blank</a> <a target="_blank" href="ssh://machine">other</a>
    <p onclick="event.stopPropagation()"><a target="_blank" href="https://example.test/?a=1&b">web</a></p>\``);
  for (const name of ['away', 'blank', 'other', 'web']) await page.getByText(name).click({ noWaitAfter: true });
  await page.evaluate(`window.open('mailto:a@example.test')`);
  // Sorted, because the openers are separate processes and may write in either order.
  const lines = () => readFileSync(opened, 'utf8').trim().split('\n').sort();
  await soon(() => expect(lines()).toEqual(['https://example.test/?a=1&b', 'mailto:a@example.test']));
  // The variable is lost as soon as another document replaces this one.
  expect(await page.evaluate('kept')).toBe(true);
  expect(running.pageCount()).toBe(1);
  expect(window.page.isLive()).toBe(true);
  expect(await page.evaluate('history.length')).toBe(1);
});

test('a generated file goes to the download folder without a question, and replaces none', async () => {
  const earlier = running.write('Downloads/diagram.svg', 'earlier');
  await page.evaluate(
    `Object.assign(document.createElement('a'), { href: URL.createObjectURL(new Blob(['new'])), download: 'diagram.svg' }).click()`,
  );
  // The name is taken, so the new file gets a number and the earlier one keeps its content.
  await soon(() => expect(readFileSync(join(running.home, 'Downloads/diagram (1).svg'), 'utf8')).toBe('new'));
  expect(readFileSync(earlier, 'utf8')).toBe('earlier');
});

test('pages may use microphone and clipboard without a question', async () => {
  // A permission that still needed a question would report `prompt`.
  const states = `Promise.all(['microphone', 'clipboard-write'].map(async (name) => (await navigator.permissions.query({ name })).state))`;
  expect(await page.evaluate(states)).toEqual(['granted', 'granted']);
});

test('a page that reloads itself keeps its window and its place; loading the document starts over', async () => {
  const onClose = vi.fn();
  window.on('close', onClose);
  // Waits for the event before the reload starts, so that it cannot be missed.
  const reloaded = nextEvent(window.page, 'load-finished');
  await page.evaluate(`location.hash = '/chat'; location.reload()`);
  expect((await reloaded).url).toMatch(/index\.html#\/chat$/);
  // Unlike a reload, this drops the `#/chat` part of the address.
  await window.page.loadDocument();
  expect(window.page.url).toMatch(/index\.html$/);
  expect(onClose).not.toHaveBeenCalled();
});

test('a crashed page is reported, and has its bridge again after a reload', async () => {
  const gone = nextEvent(window.page, 'process-gone');
  // Not awaited, and its failure ignored: the page that should answer the command is the one that
  // crashes.
  (await page.context().newCDPSession(page)).send('Page.crash').catch(() => undefined);
  expect((await gone).reason).toBe('crashed');
  expect(window.page.isLive()).toBe(false);
  await window.page.reload();
  expect(window.page.isLive()).toBe(true);
  window.close();
});
