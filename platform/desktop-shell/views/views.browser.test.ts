/*
 * Drives the shell's views against a real browser and a small local web server, and checks what
 * the host, the page and the user can observe. The server and one headless shell serve all the
 * tests, and after each test its views and windows are closed. Tests that need no user open a bare
 * view; those about the mouse, the keyboard or visible pixels put a view into a window, send input
 * to that window and look inside with a script. The window, the view's page and the test run apart
 * from one another, so results are polled for, and a promise for an event is mostly created before
 * the step that causes it.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { PageView, PageViewEvents } from '../index.ts';
import { PDF } from '../testing/pdf-file.ts';
import { eventually, nextEvent, soon, TestShell } from '../testing/test-shell.ts';

/**
 * The layout is part of the tests. Clicks near (100, 20) hit the text field, those at (20, 95) the
 * file input, and those around (300, 150) the empty page. The pure blue is what `sees` looks for,
 * the height of 3000 pixels leaves room to scroll, and submitting only stores the text in
 * `window.sent`, so the page stays.
 */
const FORM = `<!doctype html><meta charset="utf-8"><title>表单</title><body style="margin: 0; height: 3000px; background: rgb(0 0 255)">
<form onsubmit="window.sent = field.value; return false"><input id="field" style="width: 200px; height: 40px"></form>
<a href="/popup" target="_blank" style="display: block; height: 40px">link</a><input type="file" id="file" style="height: 40px">`;

/**
 * No charset is given here, so a page with text beyond ASCII has to declare it itself, as the form
 * does.
 */
const HTML = { 'Content-Type': 'text/html' };

/** Shows its frame three documents, one after the other, and then has the title "3". */
const ADVERTISED = `<iframe src="/advert?1"></iframe>`;
/**
 * Goes from "?1" to "?2" and "?3", where the title of the outer page becomes "3". The timeout lets
 * the load event finish first, because a browser replaces the history entry when a page moves on
 * while it still loads.
 */
const ADVERT = `<script>
  const count = Number(location.search.slice(1));
  onload = () => setTimeout(() => (count < 3 ? (location.href = '/advert?' + (count + 1)) : (top.document.title = count)));
</script>`;

/** Shows "/entry" after a moment, or after a click. The addresses say how. */
const MOVING = {
  '/moves?document': `<script>onload = () => setTimeout(() => (location.href = '/entry'))</script>`,
  '/moves?state': `<script>onload = () => setTimeout(() => history.pushState(null, '', '/entry'))</script>`,
  '/moves?click': `<script>onclick = () => setTimeout(() => (location.href = '/entry'))</script>`,
};

/**
 * The title tells which document a frame shows, and its one link leads to the next: chapter 0 has
 * the title "0" and links to "/chapter?1".
 */
const chapter = (count: number) => `<title>${count}</title><a href="/chapter?${count + 1}">next</a>`;

let running: TestShell;
let origin: string;
/**
 * The paths in the order of their arrival. Emptied after each test, unlike `methods`, which is
 * emptied by the test that reads it.
 */
let requested: string[] = [];
let methods: string[] = [];
/**
 * Holds just the views from `openView`. An embedded view ends with its window instead.
 */
let made: PageView[] = [];
/**
 * While this is true, the server cuts off whatever it is asked for. The hook after each test does
 * not reset it, so a test that sets it has to clear it too.
 */
let isSiteDown = false;

/**
 * A path that no branch knows gets the form with status 200, which is why tests can make up
 * addresses such as "/one" or "/next". The check for a cut connection comes first, so it wins over
 * every other answer.
 */
const site = createServer(async (request, response) => {
  const { url = '', method } = request;
  requested.push(url);
  // The browser asks for the icon on its own. Counted here, that request could be taken for the
  // one that a reload sends.
  if (url !== '/favicon.ico') methods.push(String(method));
  // Closes the connection without a single byte, which the browser reports as ERR_EMPTY_RESPONSE.
  if (url === '/cut' || isSiteDown) response.destroy();
  else if (url === '/report.pdf') response.writeHead(200, { 'Content-Type': 'application/pdf' }).end(PDF);
  else if (url === '/private') response.writeHead(401, { 'WWW-Authenticate': 'Basic' }).end('no entry');
  else if (url === '/advertised') response.writeHead(200, HTML).end(ADVERTISED);
  else if (url.startsWith('/advert?')) response.writeHead(200, HTML).end(ADVERT);
  else if (url.startsWith('/chapter?')) response.writeHead(200, HTML).end(chapter(Number(url.slice(9))));
  else if (url === '/stored' && method === 'POST') response.writeHead(303, { Location: '/list' }).end();
  else if (url === '/size') response.end(String((await buffer(request)).length));
  else if (url in MOVING) response.writeHead(200, HTML).end(MOVING[url as keyof typeof MOVING]);
  else if (url === '/linked') response.writeHead(200, HTML).end('<a href="/next" style="position: fixed; inset: 0">');
  else response.writeHead(200, HTML).end(url === '/framed' ? '<iframe src="/cut"></iframe>' : FORM);
});

// Port 0 lets the system pick a free port, so the origin is known only once the server listens.
// The check for the profile folder belongs here, before any test has created a view.
beforeAll(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  running = await TestShell.start('headless');
  // The second browser is not started before a view is needed.
  expect(existsSync(join(running.shell.paths.userData, 'view-profile'))).toBe(false);
});
// The views go before the windows are closed. What a view stored in its partition is not cleared
// here, so tests should not assume that a partition is empty.
afterEach(async () => {
  for (const view of made) view.destroy();
  made = [];
  requested = [];
  await running.closeWindows();
});
// The shell stops first, so that its pages no longer hold connections when the server closes.
afterAll(async () => {
  await running.stop();
  site.close();
});

/**
 * Resolves when the page has loaded, and rejects when the load fails. Views with the same
 * partition share their cookies, and "tabs" is also the partition of the embedded views.
 */
async function openView(path = '/form', partition = 'tabs'): Promise<PageView> {
  const view = running.shell.views.create({ partition });
  // Noted before the load, so that a view whose load fails is destroyed as well.
  made.push(view);
  await view.loadUrl(origin + path);
  return view;
}

/**
 * Gives a view that the user can see and reach, 400 by 300 pixels in size. The script ends with a
 * promise, so the evaluation waits for "dom-ready". `acts` collects the kinds of input that the
 * element itself hears of, which tells input of the user from input sent through the debugger.
 */
async function embedView() {
  const { window, page } = await running.open({ embeddedViews: true });
  await page.evaluate(`
    document.body.innerHTML = '<page-view partition="tabs" src="${origin}/form" style="width: 400px; height: 300px"></page-view><p></p>';
    window.element = document.body.firstChild;
    window.acts = new Set();
    for (const type of ['pointerdown', 'wheel', 'keydown']) element.addEventListener(type, () => acts.add(type));
    new Promise((resolve) => element.addEventListener('dom-ready', resolve));
  `);
  // The element and the host know the view by the same id, which leads from the window's page to
  // the object that the test works with.
  const view = running.shell.views.find(await page.evaluate<number>('element.getViewId()'));
  if (!view) throw new Error('The element has no view.');
  // The page takes on the size of the element a little later. Without this wait, a click could
  // meet a page that is still laid out for another size.
  await soon(async () => expect(await view.runScript('[innerWidth, innerHeight]')).toEqual([400, 300]));
  return { window, page, view };
}

/** Waits until the user sees a pure colour in the middle of the view that the page shows. */
function sees(page: Page, colour: number[]): Promise<unknown> {
  // Draws the canvas shifted by half its size, so that its middle lands on the single pixel of the
  // copy. Dividing by 255 and rounding turns each channel into 0 or 1: rgb(0 0 255) gives [0, 0,
  // 1], and a red of 200 still counts as 1, so slight differences of colour do no harm.
  const pixel = `{
    const canvas = [...document.querySelectorAll('*')].find((each) => each.shadowRoot).shadowRoot.firstChild;
    const copy = new OffscreenCanvas(1, 1).getContext('2d');
    copy.drawImage(canvas, -canvas.width / 2, -canvas.height / 2);
    [...copy.getImageData(0, 0, 1, 1).data].slice(0, 3).map((part) => Math.round(part / 255));
  }`;
  return soon(async () => expect(await page.evaluate(pixel)).toEqual(colour));
}

/**
 * Keeps the names alone, in one list for all the events, so that a test can compare their order.
 */
function record(view: PageView, ...names: (keyof PageViewEvents)[]): string[] {
  const events: string[] = [];
  for (const name of names) view.on(name, () => events.push(name));
  return events;
}

test('a page without a title is named by its address, and not like the page before it', async () => {
  const view = await openView();
  const titles: string[] = [];
  view.on('page-title-set', ({ title }) => titles.push(title));
  // The space, the percent sign and the Chinese characters are all escaped in the file's address,
  // so the expected title shows that the address is decoded before it becomes a name.
  const file = join(running.shell.paths.userData, '报告 50%.txt');
  writeFileSync(file, 'text');
  for (const [url, title] of [
    [`${origin}/report.pdf`, `${new URL(origin).host}/report.pdf`],
    [pathToFileURL(file).href, '报告 50%.txt'],
  ] as const) {
    // The form with its own title was shown before the first of these, so a title left over from
    // it would be noticed.
    await view.loadUrl(url);
    await soon(() => expect(titles.at(-1)).toBe(title));
  }
});

test('a view loads, reports each step, and goes back and forth', async () => {
  const view = await openView('/one');
  expect([view.url, view.isLoading(), view.canGoBack()]).toEqual([`${origin}/one`, false, false]);
  // Recorded only from here on, so the first load adds nothing to the list.
  const events = record(view, 'did-start-loading', 'did-navigate', 'dom-ready', 'did-stop-loading');
  const titles: string[] = [];
  // Starts to listen for titles once the new page has been committed, so a late title of "/one" is
  // not counted. A second navigation would add a second listener and double the titles, so all
  // checks of the list come before `goBack`.
  view.on('did-navigate', () => view.on('page-title-set', ({ title }) => titles.push(title)));
  await view.loadUrl(`${origin}/two`);
  expect(events).toEqual(['did-start-loading', 'did-navigate', 'dom-ready', 'did-stop-loading']);
  // The load can be over before the title is reported. Setting the next title at once might hide
  // this first one.
  await eventually(() => titles.length > 0);
  await view.runScript(`document.title = 'later'`);
  await soon(() => expect(titles).toEqual(['表单', 'later']));
  // A text of this length would block the window that shows it.
  await view.runScript(`document.title = 'x'.repeat(3_000_000)`);
  await soon(() => expect(titles).toHaveLength(3));
  // A title is cut to 1000 characters, so a letter added at the end of three million changes
  // nothing that the host can see and must raise no event. The next title after the long one is
  // therefore "short".
  await view.runScript(`document.title += 'y'`);
  await view.runScript(`document.title = 'short'`);
  await soon(() => expect(titles.at(-1)).toBe('short'));
  expect(titles.slice(2)).toEqual(['x'.repeat(1000), 'short']);

  view.goBack();
  expect(await nextEvent(view, 'did-navigate')).toEqual({ url: `${origin}/one` });
  expect([view.canGoBack(), view.canGoForward()]).toEqual([false, true]);
  // Created before the script runs, as the event can arrive before the script's answer does.
  const inPage = nextEvent(view, 'did-navigate-in-page');
  await view.runScript(`location.hash = 'part'`);
  expect(await inPage).toEqual({ url: `${origin}/one#part` });
});

test.each(['127.0.0.1', 'localhost'])('a link in a frame from %s is a step to go back from', async (host) => {
  const { page, view } = await embedView();
  // `kept` lives as long as this document. If going back replaced the outer page and not just the
  // frame's document, the mark would be gone at the end.
  await view.runScript(`new Promise((resolve) => {
    window.kept = true;
    document.body.innerHTML = '<iframe src="${origin.replace('127.0.0.1', host)}/linked" style="height: 100px">';
    document.querySelector('iframe').onload = resolve;
  })`);
  const abilities = () => [view.canGoBack(), view.canGoForward()];
  expect(abilities()).toEqual([false, false]);
  // Whether the browser's history is up to date when the frame reports its document is a matter of chance.
  for (let round = 0; round < 6; round += 1) {
    // The browser drops a click on a frame of another site that has loaded, but is not painted yet.
    const follow = async () => {
      // Clicks again only while no step is known. After a successful click the frame shows the
      // form, and another click could follow the link in that.
      if (!view.canGoBack()) await page.mouse.click(50, 50);
      return abilities();
    };
    // The second between two attempts gives the frame time to be painted and the history time to
    // catch up.
    await expect.poll(follow, { interval: 1000 }).toEqual([true, false]);
    // The 0 at the end matters: a script's value is awaited when it is a promise, and this one
    // settles only after `goBack`, so the test would wait for itself.
    await view.runScript(`{
      const frame = document.querySelector('iframe');
      window.shown = new Promise((resolve) => (frame.onload = resolve));
      0;
    }`);
    view.goBack();
    await soon(() => expect(abilities()).toEqual([false, true]));
    // The next round clicks into the frame, so its document has to be loaded again. The 0 stands
    // in for the load event, which is of no use as a result.
    await view.runScript('window.shown.then(() => 0)');
  }
  // The same address and the surviving mark show that six rounds of back moved nothing but the
  // frame.
  expect([view.url, await view.runScript('window.kept')]).toEqual([`${origin}/form`, true]);
});

// Goes from chapter 0 to chapter 8 by links and then back through 7, 6 and so on to 0. A link that
// did not count as a step would make a `goBack` land on the wrong chapter.
test('each of several links in a frame is a step to go back from', async () => {
  const view = await openView();
  await view.runScript(`document.body.innerHTML = '<iframe src="/chapter?0"></iframe>'; null`);
  const frame = "document.querySelector('iframe').contentWindow";
  /** A link in a document that still loads would be no step. */
  const shows = (chapter: number) =>
    soon(async () => {
      // Title and state are read together, so "3complete" means that chapter 3 itself is complete,
      // not the document before it.
      const state = await view.runScript(`${frame}.document.title + ${frame}.document.readyState`);
      expect(state).toBe(`${chapter}complete`);
    });
  const lastChapter = 8;
  await shows(0);
  for (let chapter = 1; chapter <= lastChapter; chapter++) {
    // Two waits are needed for each step: this one tells that the host has heard of the change,
    // and `shows` tells that the frame's document is ready for the next click.
    const isKnown = nextEvent(view, 'did-stop-loading');
    await view.runScript(`${frame}.document.links[0].click()`);
    await isKnown;
    await shows(chapter);
  }
  for (let chapter = lastChapter - 1; chapter >= 0; chapter--) {
    const isKnown = nextEvent(view, 'did-stop-loading');
    view.goBack();
    await isKnown;
    await shows(chapter);
  }
});

test('documents that a frame shows by itself do not keep the user from going back', async () => {
  const view = await openView();
  const titles: string[] = [];
  view.on('page-title-set', ({ title }) => titles.push(title));
  await view.loadUrl(`${origin}/advertised`);
  // The title "3" is set by the last of the frame's documents, so all of its own moves are over
  // before the test goes back.
  await soon(() => expect(titles.at(-1)).toBe('3'));
  view.goBack();
  // A single `goBack` has to reach the form, however many documents the frame has shown in the
  // meantime.
  await soon(() => expect([view.url, view.canGoForward()]).toEqual([`${origin}/form`, true]));
});

test.each(['document', 'state'])('back passes over a page that goes on by itself to another %s', async (kind) => {
  const view = await openView();
  await view.loadUrl(`${origin}/moves?${kind}`);
  // The load may be reported before the page has moved on, so the address is polled until it is
  // that of the second page.
  await soon(() => expect([view.url, view.canGoBack()]).toEqual([`${origin}/entry`, true]));
  view.goBack();
  // The view was at the form, then at the moving page, then at "/entry". One step back skips the
  // moving page, which would only lead forward again, and the form is the first page, so nothing
  // is left behind it.
  await soon(() => expect([view.url, view.canGoBack(), view.canGoForward()]).toEqual([`${origin}/form`, false, true]));
  // Without a page before it there is nothing to go back to.
  const first = await openView(`/moves?${kind}`);
  // The moving page does come before "/entry" here, but it does not count as a place to return to.
  await soon(() => expect([first.url, first.canGoBack()]).toEqual([`${origin}/entry`, false]));
});

test('back returns to a page that has gone on after a click, and to one left for a typed address', async () => {
  const { page, view } = await embedView();
  await view.loadUrl(`${origin}/moves?click`);
  // A real click of the user, not one by script. It makes the moving page a step of its own, in
  // contrast to the pages that go on by themselves.
  await page.mouse.click(50, 50);
  await soon(() => expect(view.url).toBe(`${origin}/entry`));
  await view.loadUrl(`${origin}/entry#part`);
  // The view has been to the form, the moving page, "/entry" and "/entry#part". Three steps back
  // must meet the first three in reverse order, with none skipped.
  for (const path of ['/entry', '/moves?click', '/form']) {
    expect(view.canGoBack()).toBe(true);
    view.goBack();
    await soon(() => expect(view.url).toBe(origin + path));
  }
});

test('back returns to the page before one that has failed and now loads', async () => {
  const view = await openView();
  isSiteDown = true;
  await expect(view.loadUrl(`${origin}/entry`)).rejects.toThrow();
  // The server answers again before the test moves through the history, so that going forward
  // loads "/entry" properly and not the error once more.
  isSiteDown = false;
  await soon(() => expect(view.canGoBack()).toBe(true));
  view.goBack();
  // The failed load has left one step in the history, no more: a single `goBack` reaches the form,
  // and "/entry" is still there to go forward to.
  await soon(() => expect([view.url, view.canGoForward()]).toEqual([`${origin}/form`, true]));
  view.goForward();
  await soon(() => expect([view.url, view.canGoBack()]).toEqual([`${origin}/entry`, true]));
});

test('a page tells whether its reload would send a form again', async () => {
  const view = await openView();
  /** Follows a step of the page, and returns what is requested at the next reload. */
  const reloadAfter = async (step: string) => {
    // The step has to cause a load, or this wait would not end. That is why the steps that only
    // change the address also call `location.reload()`.
    const loaded = nextEvent(view, 'did-stop-loading');
    await view.runScript(step);
    await loaded;
    // Asked before the reload, as the host would have to know this in time to warn the user.
    const said = view.isFormAnswer();
    const reloaded = nextEvent(view, 'did-stop-loading');
    // Emptied right before the reload, so that the first entry afterwards is the method of the
    // reload itself.
    methods = [];
    view.reload();
    await reloaded;
    // The answer must match what the server saw, both for the page before the reload and for the
    // page after it.
    expect([said, view.isFormAnswer()]).toEqual([methods[0] === 'POST', methods[0] === 'POST']);
    return methods[0];
  };
  const submit = (method: string, path: string) =>
    `document.body.innerHTML = '<form method="${method}" action="${path}"><input name="a">'; document.forms[0].submit()`;
  expect(await reloadAfter(submit('post', '/saved'))).toBe('POST');
  // A change of the fragment keeps the entry in the history as the answer to the form, so the
  // reload still sends a POST.
  expect(await reloadAfter(`location.hash = 'part'; location.reload()`)).toBe('POST');
  // `replaceState` puts a new address on the entry, and the reload then asks for that address with
  // a GET.
  expect(await reloadAfter(`history.replaceState(null, '', '/saved'); location.reload()`)).toBe('GET');
  // The server answers this POST with a 303 redirect, which the browser follows with a GET. What
  // is shown is "/list", and its reload sends no form.
  expect(await reloadAfter(submit('post', '/stored'))).toBe('GET');
  expect(await reloadAfter(submit('get', '/found'))).toBe('GET');
});

test('what the user has typed is there again when they go back', async () => {
  const { page, view } = await embedView();
  await page.mouse.click(100, 20);
  await page.keyboard.type('tea');
  await soon(async () => expect(await view.runScript('field.value')).toBe('tea'));
  await view.loadUrl(`${origin}/other`);
  view.goBack();
  // The path is read along with the value, so the text cannot be mistaken for one read before the
  // view has gone back.
  await soon(async () => expect(await view.runScript('[location.pathname, field.value]')).toEqual(['/form', 'tea']));
});

test('only failures of the page itself are reported, and a request for a password is refused', async () => {
  const view = await openView();
  const onFailure = vi.fn();
  view.on('did-fail-load', onFailure);
  await view.loadUrl(`${origin}/framed`);
  // The answer has the status 401 and asks for a password. With no password given, the body of
  // that answer is shown as the page, which is no failed load.
  await view.loadUrl(`${origin}/private`);
  expect(await view.runScript('document.body.innerText')).toBe('no entry');
  await expect(view.loadUrl(`${origin}/cut`)).rejects.toThrow('ERR_EMPTY_RESPONSE (-324)');
  // Exactly one call is expected: the broken frame in "/framed" and the refused password must have
  // added none.
  expect(onFailure.mock.calls).toEqual([[{ code: -324, description: 'ERR_EMPTY_RESPONSE', url: `${origin}/cut` }]]);
});

test('the host can refuse a navigation, also from one local file to another', async () => {
  // The content of both files is their own name, so the text of the page tells which file is
  // shown.
  const [allowed, secret] = ['a.html', 'secret.html'].map((name) => pathToFileURL(running.write(name, name)).href);
  const view = await openView();
  // `&&` ends early for every other address, so the first file loads as usual.
  view.on('will-navigate', (event) => event.url === secret && event.preventDefault());
  await view.loadUrl(String(allowed));
  const failed = nextEvent(view, 'did-fail-load');
  await view.runScript(`location.href = 'secret.html'`);
  expect(await failed).toMatchObject({ code: -3, url: secret });
  // A refused navigation leaves the page that was there before.
  expect(await view.runScript('document.body.innerText')).toBe('a.html');
});

test('the host is asked about every local file that a page shows, in frames at any depth too', async () => {
  // The width of 7 pixels serves as proof: a picture that loads has a `naturalWidth` of 7, and a
  // refused one has 0.
  const picture = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>';
  // One file for each way in which a page can pull in another: frames, a frame within a frame, an
  // object, a picture, a script and a style sheet.
  const ways = ['frame.html', 'deep.html', 'object.html', 'image.svg', 'script.js', 'style.css'];
  for (const name of ways) running.write(`secret/${name}`, name.endsWith('.svg') ? picture : 'window.leak = 1');
  running.write('site/own.svg', picture);
  running.write('site/inner.html', '<iframe src="../secret/deep.html"></iframe>');
  const page = `<img id="own" src="own.svg"><img id="other" src="../secret/image.svg">
    <iframe src="../secret/frame.html"></iframe><iframe src="inner.html"></iframe>
    <object data="../secret/object.html"></object><script src="../secret/script.js"></script>
    <link rel="stylesheet" href="../secret/style.css">`;
  const view = await openView();
  const refused = new Set<string>();
  // An address without the folder "secret" has no second part, so the page, its own picture and
  // the inner frame are let through. A set collects the names, as one file may be asked about more
  // than once.
  view.on('will-load-file', (event) => {
    const [, name] = event.url.split('/secret/');
    if (!name) return;
    refused.add(name);
    event.preventDefault();
  });
  await view.loadUrl(pathToFileURL(running.write('site/index.html', page)).href);
  await soon(() => expect([...refused].sort()).toEqual(ways.toSorted()));
  // The page's own picture is there, the other one is not, and the script that would have set
  // `leak` has not run. The refusals so hit only what they were meant for.
  expect(await view.runScript('[own.naturalWidth, other.naturalWidth, typeof leak]')).toEqual([7, 0, 'undefined']);
});

test('scripts give their values and errors, and null when the page leaves; its boxes hold nothing up', async () => {
  const view = await openView();
  expect(await view.runScript('Promise.resolve({ active: navigator.userActivation.isActive })')).toEqual({
    active: true,
  });
  await expect(view.runScript('Promise.reject(new Error("坏了"))')).rejects.toThrow('坏了');
  // The boxes return at once with the values of a user who dismisses them: null, false and null,
  // where the first stands for the undefined that `alert` gives.
  expect(await view.runScript('[alert(1), confirm(2), prompt(3)]')).toEqual([null, false, null]);
  // The promise in the script never settles, so its result comes from the page being left. The
  // handler that wants the user to stay must not hold that up either.
  expect(await view.runScript(`onbeforeunload = () => 'stay'; new Promise(() => location.assign('/next'))`)).toBeNull();
  await eventually(() => view.url === `${origin}/next` && !view.isLoading());
  const waiting = view.runScript('new Promise(() => {})');
  // A second script is answered while the first still waits, so the view is destroyed with one
  // script truly pending.
  await view.runScript('0');
  view.destroy();
  expect(await waiting).toBeNull();
  expect(running.shell.views.find(view.id)).toBeNull();
});

test('a view is a stranger: no bridge, no way to the app, no permissions, and storage only within its partition', async () => {
  const view = await openView();
  // The values come in this order: the two names of the app's bridge, signs of a headless or
  // automated browser, a mouse as pointing device, the name of a reporting function, and the error
  // of a request for the location.
  const probe = `(async () => [typeof port, typeof callShell, navigator.userAgent.includes('Headless'),
    navigator.webdriver, matchMedia('(hover: hover) and (pointer: fine)').matches, typeof reportToShell,
    await new Promise((resolve) => navigator.geolocation.getCurrentPosition(resolve, (error) => resolve(error.code)))])()`;
  // The last value, 1, is the code of the Geolocation API for a denied permission.
  expect(await view.runScript(probe)).toEqual(['undefined', 'undefined', false, false, true, 'undefined', 1]);
  await view.runScript(`document.cookie = 'who=me'`);
  // The same partition finds the cookie in a new view, and the partition "other" does not.
  expect(await (await openView()).runScript('document.cookie')).toBe('who=me');
  expect(await (await openView('/form', 'other')).runScript('document.cookie')).toBe('');
  // This load may fail, which is fine. What counts is that no page of the app has run its script
  // in the view.
  await view.loadUrl('http://velmor.localhost/index.html').catch(() => undefined);
  expect(await view.runScript('typeof sawPortAtOnce')).toBe('undefined');
});

test('a download is refused and reported', async () => {
  const view = await openView();
  // Preventing the save is what leads to "download-refused" below.
  view.on('will-save-file', (request) => request.preventDefault());
  const urls: string[] = [];
  view.on('download-refused', ({ url }) => urls.push(url));
  await view.runScript(
    `void document.body.insertAdjacentHTML('beforeend', '<a id="save" download href="/table.csv">')`,
  );
  await view.runScript(`document.querySelector('#save').click()`);
  await eventually(() => urls.length > 0);
  // The second round uses a blob address, which exists within the page alone and has no request to
  // the server that could be refused.
  await view.runScript(`document.querySelector('#save').href = URL.createObjectURL(new Blob(['a,b']))`);
  await view.runScript(`document.querySelector('#save').click()`);
  await eventually(() => urls.length > 1);
  // Neither click may move the view away from the form.
  expect([urls, view.url]).toEqual([[`${origin}/table.csv`, expect.stringMatching('^blob:')], `${origin}/form`]);
});

test('a file that a script of the page makes is saved, and never replaces another one', async () => {
  const { downloads } = running.shell.paths;
  const view = await openView();
  const paths: string[] = [];
  view.on('file-saved', ({ path }) => paths.push(path.replace(`${downloads}/`, '')));
  // `address` is put into the script as source text, so it can be a call as well as a quoted
  // string. The link is revoked right after the click, and the file has to be saved all the same.
  const save = (address: string) =>
    view.runScript(`{
      const link = Object.assign(document.createElement('a'), { href: ${address}, download: '标注.csv' });
      link.click();
      URL.revokeObjectURL(link.href);
    }`);
  await save(`URL.createObjectURL(new Blob(['第一份']))`);
  await eventually(() => paths.length === 1);
  await save(`'data:text/csv,second'`);
  await eventually(() => paths.length === 2);
  // Both files ask for the same name, and the second gets a number before the extension. The
  // contents are compared next, since the names alone would not show an overwritten file.
  expect(paths).toEqual(['标注.csv', '标注 (1).csv']);
  expect(paths.map((path) => readFileSync(join(downloads, path), 'utf8'))).toEqual(['第一份', 'second']);
  // The folder for files on their way must be empty in the end, but that may come after the report
  // of the saved file, hence the polling.
  await soon(() => expect(readdirSync(join(running.shell.paths.userData, 'view-profile/incoming'))).toEqual([]));
});

test('files that a page makes are the wish of the user only after a click in its document', async () => {
  const { page, view } = await embedView();
  const asked: boolean[] = [];
  // The save is prevented, so the test leaves no files behind and just notes whether the user is
  // held to have wished it.
  view.on('will-save-file', (request) => {
    request.preventDefault();
    asked.push(request.byUser);
  });
  // `event` is the source text to which the function is assigned, here `window.save`. Calling it
  // offers a file without any further click.
  const offer = (event: string) => `{
    const link = Object.assign(document.createElement('a'), { href: 'data:text/csv,a', download: 'a.csv' });
    ${event} = () => link.click();
  }`;
  const heard = (...wishes: boolean[]) => soon(() => expect(asked).toEqual(wishes));
  // Scripts run with user activation, as another test shows, yet this first file must not count as
  // the user's wish.
  await view.runScript(`${offer('window.save')} save(); onclick = save`);
  await heard(false);
  await page.mouse.click(300, 150);
  await heard(false, true);
  // The click before this was a real one in the same document, so a file that a script offers
  // afterwards counts as wished as well.
  await view.runScript('save()');
  await heard(false, true, true);
  // A new document starts afresh: the earlier click no longer speaks for it.
  await view.loadUrl(`${origin}/linked`);
  await view.runScript(`${offer('window.save')} save()`);
  await heard(false, true, true, false);
});

test('a page finds no file pickers that would fail here, and so uses its downloads and file fields', async () => {
  const view = await openView();
  const pickers = ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker'];
  expect(await view.runScript(`${JSON.stringify(pickers)}.filter((name) => name in window)`)).toEqual([]);
});

test('the viewer of a PDF file goes on after the user has pressed its print button', async () => {
  const view = await openView('/report.pdf');
  let saves = 0;
  view.on('download-refused', () => (saves += 1));
  await view.debugger.attach('1.3');
  const press = async (distanceFromRight: number) => {
    // A view without an element is 1280 pixels wide, and the viewer's buttons keep their distance
    // from the right edge. The distance 104 therefore gives x = 1176, and 68 gives x = 1212.
    const place = { x: 1280 - distanceFromRight, y: 28, button: 'left', clickCount: 1 };
    for (const type of ['mousePressed', 'mouseReleased']) {
      await view.debugger.sendCommand('Input.dispatchMouseEvent', { type, ...place });
    }
  };
  // Presses the save button until another refused download is counted. The viewer may not be ready
  // for the first presses, so one press would not be enough.
  const canSave = async () => {
    const before = saves;
    await eventually(async () => {
      await press(104);
      return saves > before;
    });
  };
  await canSave();
  // This is the print button. If printing blocked the viewer, the second round of saving would get
  // no answer.
  await press(68);
  await canSave();
});

test('a capture is the visible page, as PNG or JPEG', async () => {
  const image = await (await openView()).capture();
  // The form is 3000 pixels high, so a height of 720 shows that the picture stops at the visible
  // part.
  expect([image.isEmpty(), image.getSize()]).toEqual([false, { width: 1280, height: 720 }]);
  const [coarse, fine] = await Promise.all([image.toJpeg(10), image.toJpeg(95)]);
  // JPEG files begin with the bytes ff d8.
  expect(fine.subarray(0, 2).toString('hex')).toBe('ffd8');
  expect(coarse.length).toBeLessThan(fine.length);
});

test('the debugger has a separate session, loses its domains when it is detached, and ends with the page', async () => {
  const view = await openView();
  const channel = view.debugger;
  const heard: string[] = [];
  channel.on('message', ({ method }) => heard.push(method));
  await expect(channel.sendCommand('Runtime.enable')).rejects.toThrow('not attached');
  await channel.attach('1.3');
  await expect(channel.attach('1.3')).rejects.toThrow('already attached');
  await expect(channel.sendCommand('DOM.getBoxModel', { backendNodeId: 99_999 })).rejects.toThrow('node');
  await view.loadUrl(`${origin}/again`);
  // The load raises no message, as no domain has been enabled on this session, whatever the view
  // itself uses to follow the page.
  expect(heard).toEqual([]);
  await channel.sendCommand('Runtime.enable');
  await view.runScript('console.log(1)');
  await eventually(() => heard.includes('Runtime.consoleAPICalled'));

  channel.detach();
  // Messages from before the detachment must not count in the check that follows.
  heard.length = 0;
  await channel.attach('1.3');
  await view.runScript('console.log(2)');
  // Its answer comes after any console message that the session would have passed on. Checking
  // right after the script could be too early to notice one.
  await channel.sendCommand('Accessibility.getFullAXTree');
  expect(heard).toEqual([]);
  view.destroy();
  await nextEvent(channel, 'detached');
  expect(channel.isAttached()).toBe(false);
});

test('the user works in an embedded view; the agent’s input reaches the page but raises nothing on the element', async () => {
  const { page, view } = await embedView();
  await sees(page, [0, 0, 1]);
  await view.debugger.attach('1.3');
  // Sent through the debugger, this click gives the focus to the text field in the page, so the
  // space and the Enter key below submit " ".
  for (const type of ['mousePressed', 'mouseReleased']) {
    await view.debugger.sendCommand('Input.dispatchMouseEvent', { type, x: 20, y: 20, button: 'left', clickCount: 1 });
  }
  for (const [key, code, windowsVirtualKeyCode] of [
    [' ', 'Space', 32],
    ['Enter', 'Enter', 13],
  ]) {
    await view.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'keyDown', key, code, windowsVirtualKeyCode });
  }
  await soon(async () => expect(await view.runScript('window.sent')).toBe(' '));
  // The page has received the agent's click and keys, but the element in the window has heard of
  // none of them.
  expect(await page.evaluate('[...acts]')).toEqual([]);

  await page.mouse.click(100, 20);
  await page.keyboard.press('Backspace');
  await soon(async () => expect(await view.runScript('field.value')).toBe(''));
  // The user has so far only removed the space. Deleting does not count as typing, but "Hi" does.
  expect(view.isTyped()).toBe(false);
  await page.keyboard.type('Hi');
  await eventually(() => view.isTyped());
  // The session belongs to the window's page, not to the view, so the composition takes the way of
  // a user's input method: "ni" is being composed and then replaced by the final character.
  const inputMethod = await page.context().newCDPSession(page);
  await inputMethod.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  await inputMethod.send('Input.insertText', { text: '你' });
  // Cuts the whole text "Hi你" to the clipboard. Pasting it twice and pressing Enter then sends it
  // doubled, which covers select, cut and paste in one go.
  for (const keys of ['Control+a', 'Control+x']) await page.keyboard.press(keys);
  await soon(async () => expect(await view.runScript('field.value')).toBe(''));
  for (const keys of ['Control+v', 'Control+v', 'Enter']) await page.keyboard.press(keys);
  await soon(async () => expect(await view.runScript('window.sent')).toBe('Hi你Hi你'));
  await page.mouse.wheel(0, 500);
  await eventually(() => view.runScript('scrollY > 0'));
  expect(await page.evaluate('[...acts].sort()')).toEqual(['keydown', 'pointerdown', 'wheel']);
});

test('a page learns of the key that begins a word of an input method, and may only then choose the field', async () => {
  const { page, view } = await embedView();
  // Nothing has the focus at first. The page moves it to the field on the key code 229, which
  // browsers report for a key that an input method handles.
  await view.runScript(`{
    document.body.innerHTML = '<input id="cell">';
    document.onkeydown = ({ keyCode }) => keyCode === 229 && cell.focus();
  }`);
  // The click lands beside the field, so the view gets the focus while the field does not.
  await page.mouse.click(100, 200);
  const inputMethod = await page.context().newCDPSession(page);
  const key = { key: 'Process', code: 'KeyN', windowsVirtualKeyCode: 229 };
  await inputMethod.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await inputMethod.send('Input.imeSetComposition', { text: 'n', selectionStart: 1, selectionEnd: 1 });
  // A further key during the composition makes the page call `focus` again. That must not break
  // off or double the word: the field holds the character once.
  await inputMethod.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key });
  await inputMethod.send('Input.insertText', { text: '你' });
  await soon(async () => expect(await view.runScript('cell.value')).toBe('你'));
});

test('a picture that is slow to encode never replaces a newer one', async () => {
  const { page, view } = await embedView();
  await page.evaluate(`element.style.cssText = 'width: 1600px; height: 1000px'`);
  await soon(async () => expect(await view.runScript('innerWidth')).toBe(1600));
  await sees(page, [0, 0, 1]);
  // Wraps the call that puts a picture on the canvas and notes the number of each frame first,
  // since the bitmap is used up by the transfer. The pixel at (20, 20) lies in the grey square:
  // frame 7 has a grey of 42, and 42 / 6 gives 7 again.
  await page.evaluate(`{
    window.shown = [];
    const { prototype } = ImageBitmapRenderingContext;
    const { transferFromImageBitmap } = prototype;
    prototype.transferFromImageBitmap = function (picture) {
      const copy = new OffscreenCanvas(1, 1).getContext('2d');
      copy.drawImage(picture, -20, -20);
      shown.push(Math.round(copy.getImageData(0, 0, 1, 1).data[0] / 6));
      transferFromImageBitmap.call(this, picture);
    };
  }`);
  // Every other frame is full of noise. The grey in the corner numbers the frames.
  await view.runScript(`(async () => {
    document.body.innerHTML = '<canvas width="1600" height="1000"></canvas>';
    const canvas = document.body.firstChild.getContext('2d');
    const noise = new ImageData(1600, 1000);
    noise.data.forEach((_, index) => (noise.data[index] = index % 4 === 3 ? 255 : Math.random() * 255));
    for (let frame = 1; frame <= 40; frame += 1) {
      canvas.clearRect(0, 0, 1600, 1000);
      if (frame % 2) canvas.putImageData(noise, 0, 0);
      canvas.fillStyle = 'rgb(' + Array(3).fill(frame * 6) + ')';
      canvas.fillRect(0, 0, 64, 64);
      await new Promise(requestAnimationFrame);
    }
  })()`);
  // The last frame has to arrive in the end, even if others are left out.
  await eventually(() => page.evaluate('shown.includes(40)'));
  // A white page before the first frame gives 255 / 6, rounded to 43, so leading numbers above 40
  // are dropped.
  const shown = await page.evaluate<number[]>('shown.slice(shown.findIndex((frame) => frame < 41))');
  // Frames may be missing or repeated, but the numbers must never fall. The noisy frames take
  // longer to encode than the plain ones, so a picture shown as soon as it is ready would break
  // this order.
  expect(shown).toEqual(shown.toSorted((first, second) => first - second));
});

test('a file input that the user clicks shows the open dialog', async () => {
  const { page, view } = await embedView();
  await page.mouse.click(20, 95);
  const dialog = await running.nextDialog();
  // The dialog is a page of the shell itself, so the test can fill in its path field like any
  // other.
  await dialog.getByLabel('路径').fill(running.write('upload.txt', 'x'));
  await dialog.evaluate(`document.querySelector('.main').click()`);
  await soon(async () => expect(await view.runScript('file.files[0]?.name')).toBe('upload.txt'));
});

test('a page can send a large file in one request, and is refused a password before and after', async () => {
  const { page, view } = await embedView();
  // `options` is source text, as it has to name `file.files[0]`, which exists only inside the
  // page.
  const fetchText = (path: string, options = '{}') =>
    view.runScript(`fetch('${path}', ${options}).then((response) => response.text())`);
  expect(await fetchText('/private')).toBe('no entry');
  const video = running.write('video.mp4', '');
  // Extends the empty file to 100 million bytes without writing them.
  truncateSync(video, 100_000_000);
  await page.mouse.click(20, 95);
  const dialog = await running.nextDialog();
  await dialog.getByLabel('路径').fill(video);
  await dialog.evaluate(`document.querySelector('.main').click()`);
  await soon(async () => expect(await view.runScript('file.files.length')).toBe(1));
  // The server counts the bytes that arrived, so a body that was cut short would show as a smaller
  // number.
  expect(await fetchText('/size', `{ method: 'POST', body: file.files[0] }`)).toBe('100000000');
  await view.loadUrl(origin);
  // Asked once more after the large upload and a new load, so that the refusal is shown to hold
  // afterwards too.
  expect(await fetchText('/private')).toBe('no entry');
});

test('a field for a folder shows the dialog for folders, and gets the files in it', async () => {
  const { page, view } = await embedView();
  await view.runScript('void (file.webkitdirectory = true)');
  running.write('photos/june/a.jpg', 'x');
  await page.mouse.click(20, 95);
  const dialog = await running.nextDialog();
  const path = dialog.getByLabel('路径');
  // The path of a file followed by ".." gives its folder, "photos".
  await path.fill(join(running.write('photos/b.jpg', 'x'), '..'));
  await path.press('Enter');
  // The subfolder appears once the dialog has read the folder. Confirming earlier could choose
  // another one.
  await dialog.getByText('june').waitFor();
  await dialog.evaluate(`document.querySelector('.main').click()`);
  // The relative paths begin with the name of the chosen folder, and the files of subfolders are
  // included.
  const chosen = `[...file.files].map(({ webkitRelativePath }) => webkitRelativePath).sort()`;
  await soon(async () => expect(await view.runScript(chosen)).toEqual(['photos/b.jpg', 'photos/june/a.jpg']));
});

test('a page that the user lets print is reported', async () => {
  const { page, view } = await embedView();
  const refused = nextEvent(view, 'print-refused');
  // `print` is called from a click of the user, and the script itself only adds the listener.
  // `void` keeps the script from giving a value back.
  await view.runScript(`void field.addEventListener('click', () => print())`);
  await page.mouse.click(20, 20);
  await refused;
});

test('what a page tells its user in a box is reported', async () => {
  const { page, view } = await embedView();
  const alerted = nextEvent(view, 'alerted');
  await view.runScript(`void field.addEventListener('click', () => alert('Order now?'))`);
  await page.mouse.click(20, 20);
  expect(await alerted).toEqual({ text: 'Order now?' });
});

test('a page that asks for a passkey or the screen still takes clicks', async () => {
  const { page, view } = await embedView();
  // Passkeys need a domain name, and a page at an IP address would be turned down before anything
  // is asked.
  await view.loadUrl(origin.replace('127.0.0.1', 'localhost'));
  // `splice` empties the list at the first click, so both wishes are made once and the later
  // clicks just count. If a prompt of the browser stayed open over the page, the count would stop.
  await view.runScript(`{
    window.clicks = 0;
    const publicKey = { challenge: new Uint8Array(16) };
    const wishes = [() => navigator.credentials.get({ publicKey }), () => navigator.mediaDevices.getDisplayMedia()];
    onclick = async () => {
      window.clicks += 1;
      for (const wish of wishes.splice(0)) await Promise.resolve().then(wish).catch(() => undefined);
    };
  }`);
  for (const count of [1, 2, 3]) {
    await page.mouse.click(300, 200);
    await soon(async () => expect(await view.runScript('clicks')).toBe(count));
    // Leaves half a second for a prompt to appear before the next click.
    await view.runScript('new Promise((done) => setTimeout(done, 500))');
  }
});

test("a program's click right after one of the user opens no dialog", async () => {
  const { page, view } = await embedView();
  // Gives the page a fresh click of the user, which the program's click below must not be able to
  // borrow.
  await page.mouse.click(20, 20);
  await view.debugger.attach('1.3');
  const pages = running.pageCount();
  await view.debugger.sendCommand('Page.enable');
  // Makes the browser report the file chooser to the debugger, so the test knows when the
  // program's click has taken effect.
  await view.debugger.sendCommand('Page.setInterceptFileChooserDialog', { enabled: true });
  const opened = new Promise((resolve) => {
    view.debugger.on('message', ({ method }) => method === 'Page.fileChooserOpened' && resolve(true));
  });
  for (const type of ['mousePressed', 'mouseReleased']) {
    await view.debugger.sendCommand('Input.dispatchMouseEvent', { type, x: 20, y: 95, button: 'left', clickCount: 1 });
  }
  await opened;
  // A dialog would have its window before this one.
  await running.open();
  // One page more is the window just opened. A dialog would have made it two.
  expect(running.pageCount()).toBe(pages + 1);
});

test("the browser's warning of a bad certificate cannot be passed", async () => {
  // Split at the spaces, so no argument may contain one. The certificate signs itself, which is
  // why no authority vouches for it.
  const words = 'req -x509 -nodes -newkey rsa:2048 -subj /CN=localhost -keyout key.pem -out certificate.pem';
  await promisify(execFile)('openssl', words.split(' '), { cwd: running.home });
  const [key, cert] = ['key.pem', 'certificate.pem'].map((name) => readFileSync(join(running.home, name)));
  const secret = createSecureServer({ key, cert }, (_, response) => response.end('secret'));
  // Runs when the test fails as well, so the server does not outlive it.
  onTestFinished(() => void secret.close());
  await once(secret.listen(0, '127.0.0.1'), 'listening');
  const address = `https://127.0.0.1:${(secret.address() as AddressInfo).port}/`;
  const view = await openView();
  await expect(view.loadUrl(address)).rejects.toThrow('ERR_CERT_AUTHORITY_INVALID');

  // The link may be absent from the page, hence the `?.`; the last check covers both cases.
  await view.runScript(`document.getElementById('proceed-link')?.click()`);
  await view.debugger.attach('1.3');
  // Chromium's warning page takes this word, typed letter by letter, as the wish to go on.
  for (const text of 'thisisunsafe') {
    await view.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'keyDown', text });
  }
  // An exception granted by the link or by the word would let this second load succeed.
  await expect(view.loadUrl(address)).rejects.toThrow('ERR_CERT_AUTHORITY_INVALID');
});

test('a zoomed view is a wide page drawn smaller, and is hit where it is seen', async () => {
  const { page, view } = await embedView();
  view.setZoomFactor(0.5);
  // The element remains 400 by 300 pixels, and at a factor of 0.5 the page has twice as many of
  // its own: 800 by 600.
  await soon(async () => expect(await view.runScript('[innerWidth, innerHeight]')).toEqual([800, 600]));
  await view.runScript('void (onclick = (event) => { window.hit = [event.clientX, event.clientY] })');
  await page.mouse.click(300, 200);
  // The click at (300, 200) in the window is (600, 400) in the page. These exact numbers also need
  // the element to begin at the window's top left corner.
  await soon(async () => expect(await view.runScript('window.hit')).toEqual([600, 400]));
});

test('an element keeps its page while hidden or moved, and ends it when it or its document goes', async () => {
  const { page, view } = await embedView();
  // Moving an element takes it out of the document and puts it back at once. That must not count
  // as removal, unlike the `remove` further down.
  await page.evaluate(`element.style.visibility = 'hidden'; document.querySelector('p').append(element)`);
  // The colour changes while the view is hidden, so seeing red later shows that it is the same
  // page and that its picture is up to date.
  await view.runScript(`document.body.style.background = 'rgb(255 0 0)'`);
  await page.evaluate(`element.style.visibility = ''`);
  await sees(page, [1, 0, 0]);
  await page.evaluate('element.remove()');
  await eventually(() => view.isDestroyed());

  const second = await embedView();
  // The reload ends the document that held the element, with no call to `remove`.
  await second.window.page.reload();
  await eventually(() => second.view.isDestroyed());
});

test('a hidden view keeps its size until it is shown again', async () => {
  const { page, view } = await embedView();
  // Waits for two frames, so that a change made before the first has been laid out and handled.
  // The same text runs in the window's page and in the view's page.
  const frames = 'new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(0))))';
  // The page hears of its first size in the next frame.
  await view.runScript(frames);
  await view.runScript('window.widths = []; onresize = () => void widths.push(innerWidth); 0');
  const resize = async (style: string) => {
    await page.evaluate(`element.style.cssText = 'height: 300px; ${style}'; ${frames}`);
    await view.runScript(frames);
  };
  // Three sizes pass while the view is hidden, and the page must hear of none of them.
  for (const width of [300, 500, 350]) await resize(`width: ${width}px; visibility: hidden`);
  await resize('width: 350px');
  // The page goes from 400 straight to 350. A 300 or 500 in the list would be a size passed on
  // while hidden.
  await soon(async () => expect(await view.runScript('widths')).toEqual([350]));
});

test('the host lays its own view over a page, where it stays through a reload until it is taken away', async () => {
  const { window, page } = await running.open();
  // This window was opened without embedded views, so the element does not exist there and the
  // host has to place the view itself.
  expect(await page.evaluate(`customElements.get('page-view')`)).toBeUndefined();
  const view = await openView();
  window.placeView(view, { x: 100, y: 50, width: 320, height: 180 });
  await soon(async () => expect(await view.runScript('[innerWidth, innerHeight]')).toEqual([320, 180]));
  // The overlay is not part of the page's own content, so it has to be back after the document has
  // been replaced.
  await window.page.reload();
  await sees(page, [0, 0, 1]);
  await view.runScript('field.focus()');
  view.focus();
  // The focus is in the view once the active element of the window is the one with the shadow
  // root. Keys pressed sooner could go to the page beneath.
  await page.waitForFunction('document.activeElement.shadowRoot');
  await page.keyboard.type('x');
  await soon(async () => expect(await view.runScript('field.value')).toBe('x'));
  view.setInteractive(false);
  await page.waitForFunction('document.activeElement === document.body');
  // This point is (20, 20) within the view, right over the text field. While the view is not
  // interactive, neither the click nor the "y" may reach it.
  await page.mouse.click(120, 70);
  await page.keyboard.type('y');
  view.setInteractive(true);
  // The change takes effect in the window's page a little later, and a click before that would
  // still be ignored.
  await page.locator('html > div:not([inert])').waitFor();
  // This is (150, 20) within the view, in the field but to the right of its "x", so the "z" goes
  // to the end of the text.
  await page.mouse.click(250, 70);
  await page.keyboard.type('z');
  await soon(async () => expect(await view.runScript('field.value')).toBe('xz'));
  window.removeView(view);
  await page.locator('canvas').waitFor({ state: 'detached' });
  // Taking the view away does not end it: its page still holds the text.
  expect(await view.runScript('field.value')).toBe('xz');
});

test('an endless loop stops no other view of its site, and its own view can reload, leave and close', async () => {
  const [stuck, other] = [await openView(), await openView()];
  // The timeout lets the script return before the loop starts. The cookie then tells the other
  // view that the loop is about to run, and since that view has to run a script to read it, this
  // also proves that it is not held up.
  const hang = async () => {
    await stuck.runScript(`setTimeout(() => { document.cookie = 'looping=1'; for (;;); })`);
    await eventually(() => other.runScript(`document.cookie.includes('looping')`));
    // Expires the cookie, so that the next call does not take the old one for a new loop.
    await other.runScript(`document.cookie = 'looping=; max-age=0'`);
  };
  await hang();
  await other.loadUrl(`${origin}/other`);
  const reloaded = nextEvent(stuck, 'did-stop-loading');
  stuck.reload();
  await reloaded;
  await hang();
  await stuck.loadUrl(`${origin}/next`);
  expect(await stuck.runScript('location.pathname')).toBe('/next');
  await hang();
  await stuck.debugger.attach('1.3');
  stuck.destroy();
  // The page cannot take part in its own end while it loops, so the end of the debugger's session
  // is awaited as the sign that it is gone.
  await nextEvent(stuck.debugger, 'detached');
});

test('a picture that cannot be decoded is skipped', async () => {
  const { page, view } = await embedView();
  await sees(page, [0, 0, 1]);
  // Replaces the decoder for a single call: the first call puts the real one back and then fails
  // on data that is no picture.
  await page.evaluate(`{
    const decode = createImageBitmap;
    window.createImageBitmap = () => {
      window.createImageBitmap = decode;
      window.spoiled = true;
      return decode(new Blob(['no picture']));
    };
  }`);
  await view.runScript(`document.body.style.background = 'rgb(0 255 0)'`);
  // Makes sure that the bad picture has been met before the next one is caused.
  await eventually(() => page.evaluate('window.spoiled'));
  await view.runScript(`document.body.style.background = 'rgb(255 0 0)'`);
  // The red arrives only if the failure has not stopped the pictures that follow.
  await sees(page, [1, 0, 0]);
});

test('a hidden view stops painting without losing its focus, and wakes for the debugger and for the user', async () => {
  const { page, view } = await embedView();
  // The id in the path keeps the request apart from those of other views.
  const slowFrames = `/slow-${view.id}`;
  // The page measures its own frames. Three gaps in a row of more than 400 milliseconds count as
  // having stopped, so one slow frame is not enough, and the page reports it with a request that
  // the server notes.
  await view.runScript(`{
    field.focus();
    field.onblur = () => (window.blurred = true);
    let last = performance.now(), slow = 0;
    const paint = (now) => {
      slow = now - last > 400 ? slow + 1 : 0;
      last = now;
      document.body.style.background = 'rgb(' + (200 + now % 50) + ' 0 0)';
      if (slow === 3) fetch('${slowFrames}');
      requestAnimationFrame(paint);
    };
    requestAnimationFrame(paint);
  }`);
  await page.evaluate(`element.style.visibility = 'hidden'`);
  await eventually(() => requested.includes(slowFrames));

  await view.debugger.attach('1.3');
  // The text goes to whatever has the focus, so it reaches the field only if the hidden page has
  // kept it there.
  await view.debugger.sendCommand('Input.insertText', { text: 'awake' });
  expect(await view.debugger.sendCommand('Page.captureScreenshot')).toHaveProperty('data');
  // The null stands for `blurred` never having been set. The page also does not regard itself as
  // hidden, although it has stopped painting.
  expect(await view.runScript('[field.value, window.blurred, document.hidden]')).toEqual(['awake', null, false]);
  // The new style replaces the old one as a whole, including `visibility: hidden`, so the view is
  // shown again and resized in one step.
  await page.evaluate(`element.style.cssText = 'width: 300px; height: 200px'`);
  await sees(page, [1, 0, 0]);
  await soon(async () => expect(await view.runScript('innerWidth')).toBe(300));
});

test('the last picture of a long animation is shown, although most of its frames are not', async () => {
  const { page, view } = await embedView();
  await view.runScript(`document.body.animate({ background: ['blue', 'black'] }, 2500).finished
    .then(() => void (document.body.style.background = 'rgb(0 255 0)'))`);
  // The green is painted once, after the animation, so no later frame would make up for it if it
  // were left out.
  await sees(page, [0, 1, 0]);
});

test('a crashed page is reported and can be reloaded, and new views work after their browser was killed', async () => {
  const view = await openView();
  await view.debugger.attach('1.3');
  // The page dies with the command, so its answer is not awaited, and a rejection is expected and
  // ignored.
  view.debugger.sendCommand('Page.crash').catch(() => undefined);
  expect((await nextEvent(view, 'render-process-gone')).reason).toBe('crashed');
  // The first crash is followed by a load and the second by a reload, as both have to bring the
  // page back.
  await view.loadUrl(`${origin}/again`);
  view.debugger.sendCommand('Page.crash').catch(() => undefined);
  await nextEvent(view, 'render-process-gone');
  view.reload();
  await nextEvent(view, 'dom-ready');

  const gone = nextEvent(running.shell, 'child-process-gone');
  // Ends the browser that all views share, not just this page. The shell reports it, the view
  // counts as destroyed, and the next view needs a new browser.
  view.debugger.sendCommand('Browser.crash').catch(() => undefined);
  expect(await gone).toMatchObject({ name: 'views' });
  await eventually(() => view.isDestroyed());
  expect(await (await openView()).runScript('document.title')).toBe('表单');
});
