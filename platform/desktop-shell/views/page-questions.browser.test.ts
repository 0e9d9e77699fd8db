/*
 * Checks how a view's page may ask its user something, either by a box or before it is left, and
 * who counts as its user. A local site serves pages whose script comes from their address, and
 * openTab() shows them in a view and types into the first. Real keys and clicks go through the
 * host's page, while input of a program goes through the view's debugger. The tests then watch the
 * 'leave-asked' and 'question-asked' events and what the page still holds after each answer.
 */
import { execFile } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { PageView } from '../index.ts';
import { eventually, nextEvent, soon, TestShell } from '../testing/test-shell.ts';

const PREVENTS = 'onbeforeunload = (event) => event.preventDefault()';
/**
 * The handler never returns, so whoever waits for its result waits forever.
 */
const ENDLESS = 'onbeforeunload = () => { for (;;); }';

let running: TestShell;
let port: number;
/**
 * The bodies of the forms that have reached the site. An empty list shows that a refused step has
 * sent nothing.
 */
let orders: string[] = [];

/** Sends a page with the script of the address. */
const site = createServer(async (request, response) => {
  const { searchParams, pathname } = new URL(request.url ?? '', 'http://site');
  if (pathname === '/order') orders.push(await text(request));
  // Never loads.
  if (pathname === '/picture') return;
  response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<!doctype html><meta charset="utf-8">
    <body style="margin: 0"><a id="link" href="/next"></a>
    <form id="form" method="post" action="/order"><input name="tea" id="field" style="width: 200px; height: 40px"></form>
    <script>${searchParams.get('script') ?? ''}</script>`);
});

beforeAll(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  port = (site.address() as AddressInfo).port;
  running = await TestShell.start('headless');
});
afterEach(async () => {
  orders = [];
  await running.closeWindows();
});
afterAll(async () => {
  await running.stop();
  // Requests for "/picture" are never answered, and their connections would keep the site from
  // closing.
  site.closeAllConnections();
  site.close();
});

const addressOf = (path: string, script = '', host = '127.0.0.1') =>
  `http://${host}:${port}/${path}?${new URLSearchParams({ script })}`;

/** Shows pages to a user who has typed into the first of them. */
async function openTab() {
  const { page } = await running.open({ embeddedViews: true });
  await page.evaluate(`
    document.body.innerHTML = '<page-view partition="tabs" src="${addressOf('first')}" style="width: 400px; height: 300px"></page-view>';
    window.element = document.body.firstChild;
    new Promise((resolve) => element.addEventListener('dom-ready', resolve));
  `);
  const view = running.shell.views.find(await page.evaluate<number>('element.getViewId()'));
  if (!view) throw new Error('The element has no view.');
  // The field is 200 by 40 pixels in the corner of the page, so (100, 20) hits it. Expects an
  // empty field, since it waits for exactly "tea".
  const type = async () => {
    await page.mouse.click(100, 20);
    await page.keyboard.type('tea');
    await soon(async () => expect(await view.runScript('field.value')).toBe('tea'));
  };
  await type();
  return { page, view, type, show: (script: string) => view.loadUrl(addressOf('page', script)) };
}

/** Runs apart from the host's script, which waits for its answer. */
const later = (step: string) => `void setTimeout(() => { ${step} })`;
const byPage = (step: string) => (view: PageView) => view.runScript(later(step));

// The second value says who takes the step. The host's own loads ask nothing, while the page's
// steps and those through the history ask a used page twice here, because the first answer is a
// refusal.
test.each<[string, 'host' | 'history' | 'page', (view: PageView) => unknown]>([
  ['the host loads an address', 'host', (view) => view.loadUrl(addressOf('next'))],
  ['the host reloads it', 'host', (view) => view.reload()],
  ['the host goes back', 'history', (view) => view.goBack()],
  ['its script goes back', 'history', byPage('history.back()')],
  ['its script reloads it', 'page', byPage('location.reload()')],
  ['its script loads an address', 'page', byPage(`location.href = '/next'`)],
  ['a link is clicked', 'page', byPage('link.click()')],
  ['a form is sent', 'page', byPage('form.submit()')],
])('when %s, a page is left at once, unless it asks its user about a step of its own', async (_, by, leave) => {
  const { view, type, show } = await openTab();
  let asked = 0;
  view.on('leave-asked', ({ answer }) => {
    asked += 1;
    // Refuses the first time and agrees the second: with `asked` at 1 the answer is false and the
    // page stays, with 2 it is true and the page goes.
    answer(asked > 1);
  });
  // In order: a used page that wants to stay, the same page untouched, a used page without a
  // handler, and a used page whose handler never ends. Only the first may ask, and the last must
  // not hold up a step of the host or the history.
  for (const [script, isUsed, questions] of [
    [PREVENTS, true, by === 'host' ? 0 : 2],
    [PREVENTS, false, 0],
    ['', true, 0],
    [ENDLESS, true, 0],
  ] as const) {
    // As in every browser, such a page hangs in a step that its own process begins.
    if (script === ENDLESS && by === 'page') continue;
    await show(script);
    if (isUsed) await type();
    asked = 0;
    // Listens before the step is taken, because the navigation may come before leave() has
    // returned.
    const left = nextEvent(view, 'did-navigate');
    await leave(view);
    if (questions > 0) {
      // After the refusal, the text must still be in the field and no form may have been sent.
      // Then the same step is taken again.
      await soon(async () => expect([asked, await view.runScript('field.value')]).toEqual([1, 'tea']));
      expect(orders).toEqual([]);
      await leave(view);
    }
    await left;
    expect(asked).toBe(questions);
    if (questions > 0 && orders.length > 0) expect(orders).toEqual(['tea=tea']);
    await eventually(() => !view.isLoading());
  }
});

test('a page counts as typed into until the next document comes that does not answer its form', async () => {
  const { view, type, show } = await openTab();
  await show('');
  expect(view.isTyped()).toBe(false);
  await type();
  // The steps build on one another without new typing. The document that answers the form still
  // counts as typed into, although it is a new one, and only the link to the next page ends that.
  for (const [step, isTyped] of [
    [`history.pushState(null, '', '#step')`, true],
    ['form.submit()', true],
    ['link.click()', false],
  ] as const) {
    // pushState() changes the address without a new document and has an event of its own, so
    // either event counts as the arrival.
    const arrived = Promise.race([nextEvent(view, 'did-navigate'), nextEvent(view, 'did-navigate-in-page')]);
    await view.runScript(later(step));
    await arrived;
    expect(view.isTyped()).toBe(isTyped);
  }
});

test('a step back is the user’s, also in a page that a program has used since', async () => {
  const { view, type, show } = await openTab();
  await show(PREVENTS);
  await type();
  await view.debugger.attach('1.3');
  // Input through the debugger ends the user's act, which goBack() below must begin again.
  await view.debugger.sendCommand('Input.insertText', { text: 'by a program' });
  expect(view.isUserActing()).toBe(false);
  const asked = nextEvent(view, 'leave-asked');
  view.goBack();
  (await asked).answer(false);
  expect(view.isUserActing()).toBe(true);
});

test('a page that only a program has used asks its user once it is given to them, until its next document', async () => {
  const { view, show } = await openTab();
  // insertText writes to the focused field, so the script has to focus it: no user clicks here.
  await show(`${PREVENTS}; field.focus()`);
  await view.debugger.attach('1.3');
  await view.debugger.sendCommand('Input.insertText', { text: 'by a program' });
  expect(await view.asksToStay()).toBe(false);
  // Makes the page ask as if its user had touched it, but does not count as typing. It holds for
  // the present document, and the reload below takes it back.
  view.giveToUser();
  expect([await view.asksToStay(), view.isTyped()]).toEqual([true, false]);
  const asked = nextEvent(view, 'leave-asked');
  await view.runScript(later('link.click()'));
  (await asked).answer(false);
  expect(await view.runScript('field.value')).toBe('by a program');
  const loaded = nextEvent(view, 'dom-ready');
  view.reload();
  await loaded;
  expect(await view.asksToStay()).toBe(false);
});

test('a page that the host has reloaded asks its user also while its pictures still load', async () => {
  const { view, type, show } = await openTab();
  let loaded = nextEvent(view, 'dom-ready');
  // The load cannot finish while the picture is missing, so show() is not awaited and its failure
  // at the reload is ignored. The test goes by 'dom-ready' instead.
  void show(`new Image().src = '/picture'; ${PREVENTS}`).catch(() => undefined);
  await loaded;
  loaded = nextEvent(view, 'dom-ready');
  view.reload();
  await loaded;
  await type();
  const asked = nextEvent(view, 'leave-asked');
  await view.runScript(later('link.click()'));
  (await asked).answer(false);
  expect(await view.runScript('field.value')).toBe('tea');
});

/** Without a host, the frame has no address of a site. */
const inFrame = (host: string, script: string) => {
  const document = `data:text/html,${encodeURIComponent(`<script>${script}</script>`)}`;
  // encodeURIComponent() leaves apostrophes as they are, and one of them would end the string in
  // which the address stands.
  const address = (host ? addressOf('frame', script, host) : document).replaceAll("'", '%27');
  return `document.body.innerHTML = '<iframe src="${address}" style="border: 0; width: 380px">'`;
};

// The last value is what asksToStay() must say after the user has pressed something. A handler
// that only saves, opens a box of its own or never ends does not count as asking.
test.each<[string, string, boolean]>([
  ['prevents the event', PREVENTS, true],
  ['sets the return value', `addEventListener('beforeunload', (event) => { event.returnValue = 'unsaved' })`, true],
  ['returns a text', `onbeforeunload = () => 'unsaved'`, true],
  ['has an attribute for it', `document.body.setAttribute('onbeforeunload', 'return "unsaved"')`, true],
  ['only saves', `onbeforeunload = () => { localStorage.text = 'saved' }`, false],
  ['asks by another box', `onbeforeunload = (event) => { if (confirm('Leave?')) event.preventDefault() }`, false],
  ['never ends', ENDLESS, false],
])('a page that %s tells whether it asks to stay, once its user has pressed something', async (_, script, isAsking) => {
  const { page, view, type, show } = await openTab();
  const heard: string[] = [];
  view.on('question-asked', ({ text }) => heard.push(text));
  await show(script);
  // The browser already takes the page for a used one, because the host's scripts count as clicks.
  // The view must still say no until a real key or click has come.
  expect([await view.asksToStay(), await view.runScript('navigator.userActivation.hasBeenActive')]).toEqual([
    false,
    true,
  ]);
  await type();
  expect(await view.asksToStay()).toBe(isAsking);
  // Finding out must leave no trace for the user: no box is shown, and the text stays in the
  // field.
  expect([heard, await view.runScript('field.value')]).toEqual([[], 'tea']);
  // The same holds for a frame of the page's own site and for one of another site.
  for (const host of ['127.0.0.1', 'localhost']) {
    await show(inFrame(host, script));
    expect(await view.asksToStay()).toBe(false);
    await expect
      .poll(async () => {
        await page.mouse.click(100, 60);
        return view.asksToStay();
      })
      .toBe(isAsking);
  }
});

test.each(['127.0.0.1', 'localhost', ''])('a frame from "%s" asks in the same way, in its own name', async (host) => {
  const { page, view, show } = await openTab();
  const asked: string[] = [];
  view.on('question-asked', ({ url, text, answer }) => {
    // A "data:" address has an empty host name, so the question of that frame is noted as ":
    // Save?", which fits the empty `host` of the third case.
    asked.push(`${URL.parse(url)?.hostname}: ${text}`);
    answer('');
  });
  view.on('leave-asked', ({ answer }) => {
    asked.push('leave');
    // Counts only the entries for leaving, as the list also holds the frame's box. The first
    // question is refused and the second agreed to.
    answer(asked.filter((each) => each === 'leave').length > 1);
  });
  await show(inFrame(host, `onclick = () => { onclick = null; confirm('Save?') }; ${PREVENTS}`));
  // The browser drops a click on a frame that is not painted yet.
  await expect
    .poll(async () => {
      if (asked.length === 0) await page.mouse.click(300, 100);
      return asked;
    })
    .toEqual([`${host}: Save?`]);
  const left = nextEvent(view, 'did-navigate');
  await view.runScript(later(`location.href = '/next'`));
  await soon(() => expect(asked).toEqual([`${host}: Save?`, 'leave']));
  // The frame is still there, so the refusal has kept the page that holds it.
  expect(await view.runScript('frames.length')).toBe(1);
  await view.runScript(later(`location.href = '/next'`));
  await left;
});

test('the answers to the boxes of a page arrive, and tell whether they are for its user', async () => {
  const { page, view, show } = await openTab();
  const asked: unknown[] = [];
  // For a confirm box, a text means yes, even an empty one, and null means no. A prompt gives the
  // text itself, so '' and null arrive as different answers.
  const answers = ['', null, 'Li', '', null];
  const { now } = Date;
  const clock = vi.spyOn(Date, 'now');
  onTestFinished(() => clock.mockRestore());
  view.on('question-asked', ({ text, input, isAwaited, answer }) => {
    // The real clock is kept in `now`, and each question moves the time on by a minute: at the
    // third it is three minutes ahead. The time a user takes to answer must not make the next box
    // count as unasked for.
    asked.push({ text, input, isAwaited });
    // The user takes a minute for each answer.
    clock.mockImplementation(() => now() + asked.length * 60_000);
    // The boxes come one at a time, so the length of the list finds the answer that belongs to
    // each. From the sixth question on there is none left, and null refuses it.
    setTimeout(() => answer(answers[asked.length - 1] ?? null), 100);
  });
  const boxes = `[confirm('Delete?'), confirm('All?'), prompt('Name?', 'Ann'), prompt('Note?'), prompt('More?')]`;
  await show(`onclick = () => { window.given = ${boxes} }`);
  await page.mouse.click(300, 200);
  await soon(async () => expect(await view.runScript('window.given')).toEqual([true, false, 'Li', '', null]));
  const isAwaited = true;
  expect(asked).toEqual([
    { text: 'Delete?', input: null, isAwaited },
    { text: 'All?', input: null, isAwaited },
    { text: 'Name?', input: 'Ann', isAwaited },
    { text: 'Note?', input: '', isAwaited },
    { text: 'More?', input: '', isAwaited },
  ]);
  await view.debugger.attach('1.3');
  // The mouse of a program passes over the page, which is still busy with what its user has asked for.
  await view.debugger.sendCommand('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 300, y: 200 });
  expect(await view.runScript(`confirm('Still?')`)).toBe(false);
  expect(asked.at(-1)).toEqual({ text: 'Still?', input: null, isAwaited });
  await view.debugger.sendCommand('Input.insertText', { text: 'by a program' });
  expect(await view.runScript(`confirm('Sure?')`)).toBe(false);
  expect(asked.at(-1)).toEqual({ text: 'Sure?', input: null, isAwaited: false });

  // Also runs the five boxes of `onclick` again, all refused now, so only the last three questions
  // are compared below.
  await page.mouse.click(300, 200);
  expect(await view.runScript(`confirm('Now?')`)).toBe(false);
  // The user goes on in a field of the window, which then hides the page's caret.
  await page.evaluate(`document.body.appendChild(document.createElement('input')).focus()`);
  const caret = () => view.runScript('getComputedStyle(field).caretColor');
  await soon(async () => expect(await caret()).toBe('rgba(0, 0, 0, 0)'));
  // The first refusal makes the script ask again, so that both questions are heard after the user
  // has left the page.
  expect(await view.runScript(`confirm('Later?') || confirm('Please?')`)).toBe(false);
  expect(asked.slice(-3)).toEqual([
    { text: 'Now?', input: null, isAwaited },
    { text: 'Later?', input: null, isAwaited: false },
    { text: 'Please?', input: null, isAwaited: false },
  ]);
});

test.each([
  ['whether to leave it', PREVENTS, 'link.click()'],
  ['by a box', '', 'confirm()'],
  ['by a box, and which warns of lost text', PREVENTS, 'confirm()'],
  ['by one box after another', '', 'while (!confirm());'],
])('a page that waits for its user, whom it has asked %s, can be led elsewhere and closed', async (_, script, step) => {
  const { view, type, show } = await openTab();
  let asked: AbortSignal | undefined;
  // The signal of the latest question is aborted once that question is over, whether it was
  // answered or its page went away. isWaiting() relies on that.
  for (const name of ['leave-asked', 'question-asked'] as const) view.on(name, ({ signal }) => (asked = signal));
  const isWaiting = () => asked?.aborted === false;
  const ask = async () => {
    await show(script);
    await type();
    await view.runScript(later(step));
    await eventually(isWaiting);
  };
  await ask();
  expect(await view.asksToStay()).toBe(script === PREVENTS);
  // A script that asks again after each answer holds its process. Only closing the page ends it.
  if (!step.startsWith('while')) {
    await ask();
    await view.loadUrl(addressOf('next'));
    expect([await view.runScript('location.pathname'), isWaiting()]).toEqual(['/next', false]);
    await ask();
    const gone = nextEvent(view, 'render-process-gone');
    // The pattern matches only page processes of this shell's own home and of the views' profile.
    // Killing them stands for a crash, which must end the waiting question, too.
    const { stdout } = await promisify(execFile)('pgrep', ['-f', `type=renderer.*${running.home}.*view-profile`]);
    for (const id of stdout.trim().split('\n')) process.kill(Number(id), 'SIGKILL');
    await gone;
    expect(isWaiting()).toBe(false);
    const loaded = nextEvent(view, 'dom-ready');
    view.reload();
    await loaded;
    // Shows that the view can ask again in its new process, and leaves a question open for the
    // closing below.
    await ask();
  }
  await view.debugger.attach('1.3');
  // destroy() does not wait for the page to go. The debugger is attached only so that its
  // 'detached' event can tell when that has happened.
  const detached = nextEvent(view.debugger, 'detached');
  view.destroy();
  await detached;
  expect([await view.asksToStay(), isWaiting()]).toEqual([false, false]);
});
