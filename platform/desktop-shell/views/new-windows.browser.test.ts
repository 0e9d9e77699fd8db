/*
 * Checks what becomes of the windows that a view's page opens, with a real browser inside the
 * shell and an ordinary one beside it. A local server plays all the sites and records what its
 * "bank" hears, so that one request from the view can be compared with the same request from an
 * ordinary tab. The tests share one view, one server and the variables that the server reads and
 * writes, so they depend on running one after another. Each sets `shown` before it loads "/page",
 * because the server reads it only when the request comes.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { findChromium } from '../chromium/chromium-process.ts';
import type { PageView, PageViewEvents } from '../index.ts';
import { eventually, nextEvent, soon, TestShell } from '../testing/test-shell.ts';

const AREA = 'style="position: fixed; inset: 0"';

/**
 * The server learns from this that the mouse has reached the page. clickWhenShown() waits for it.
 */
const TELL_REACHED = `<script>onpointermove = () => { new Image().src = '/reached' }</script>`;

/** Tries to open a window again and again, and tells after each time. */
const ADVERT = `<script>setInterval(() => { open('/advert'); new Image().src = '/reached' }, 50)</script>`;

type ClickOptions = Parameters<Page['mouse']['click']>[2];

interface Visit {
  method?: string;
  cookie?: string;
  origin?: string;
  referrer?: string;
  site?: unknown;
  body: string;
}

let running: TestShell;
let ordinary: Browser;
let port: number;
let visits: Visit[] = [];
let shown = '';
/**
 * Set by any request for "/reached", whether from a pointer that moves or from the advert's timer.
 * Whoever waits for it must reset it first.
 */
let isReached = false;
/** Of a request that gets no answer. */
let held: Socket | undefined;

/** All names that end with "localhost" are this machine, and each is a site of its own. */
const at = (site: string, path = '') => `http://${site}.localhost:${port}${path}`;

const server = createServer(async (request, response) => {
  const { url, method, headers } = request;
  const { cookie, origin, referer: referrer } = headers;
  if (url === '/bank') {
    // The boundary of a multipart form is random, so two browsers would never send equal bodies. A
    // line such as "------FormBoundaryAb12" becomes "--", and what stands between the boundaries
    // remains comparable.
    const body = (await text(request)).replace(/-{4,}\w+/g, '--');
    visits.push({ method, cookie, origin, referrer, site: headers['sec-fetch-site'], body });
  }
  if (url === '/reached') isReached = true;
  if (url === '/file') response.setHeader('Content-Disposition', 'attachment');
  if (url === '/held') {
    held = request.socket;
    return;
  }
  response.setHeader('Content-Type', url === '/worker.js' ? 'text/javascript' : 'text/html');
  // The two cookies tell a request of the same site from one of another: a link from the shop
  // brings only the lax one, a link from the bank itself brings both.
  if (url === '/sign-in') response.setHeader('Set-Cookie', ['strict=1; SameSite=Strict', 'lax=1; SameSite=Lax']);
  if (url === '/link') response.end(TELL_REACHED + link('target="_blank"')());
  else if (url === '/advert') response.end(ADVERT);
  else if (url === '/worker.js') response.end('onfetch = (event) => event.respondWith(fetch(event.request))');
  else response.end(url === '/page' ? shown : url);
});

beforeAll(async () => {
  // Port 0 lets the system choose a free one. `port` is known only from here on, so at() gives no
  // usable address before.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  port = (server.address() as AddressInfo).port;
  running = await TestShell.start('headless');
  const args = (process.env.VELMOR_CHROMIUM_FLAGS ?? '').split(' ').filter(Boolean);
  ordinary = await chromium.launch({ executablePath: findChromium(), args });
});
afterAll(async () => {
  await ordinary.close();
  await running.stop();
  server.close();
});

/** A new page, or a frame in it, gets no clicks before it is painted. */
async function clickWhenShown(mouse: Page['mouse'], options?: ClickOptions): Promise<void> {
  isReached = false;
  let x = 50;
  await eventually(async () => {
    // Each try goes to another point, so that the pointer really moves: x runs from 50 to 98, then
    // starts again at 0, since 99 % 99 is 0.
    await mouse.move(x++ % 99, 50);
    return isReached;
  });
  await mouse.click(50, 50, options);
}

/** What the bank hears after a click in the page, as soon as it hears anything. */
async function visitAfterClick(mouse: Page['mouse'], options?: ClickOptions): Promise<Visit | undefined> {
  // Emptied before the click, so that the first entry belongs to this click. The callers check the
  // length afterwards to find a second request.
  visits = [];
  await clickWhenShown(mouse, options);
  await eventually(() => visits.length > 0);
  return visits[0];
}

/** The server hears only what stands before the "#". */
const PLACE = '/bank#/order/5';

/**
 * This and the next three helpers return functions instead of text. CASES is built while the
 * module loads, when `port` has no value yet, and the address may be put together only once a test
 * calls html().
 */
const link = (attributes: string) => () => `<a href="${at('bank', PLACE)}" ${attributes} ${AREA}>link</a>`;
/**
 * A text field drops the line break in its value, so the default field arrives as
 * "tea=%E8%8C%B62": the three bytes of the character, then the 2.
 */
const form =
  (attributes: string, fields = '<input name="tea" value="茶&#10;2">') =>
  () =>
    `<form method="post" action="${at('bank', PLACE)}" ${attributes}>${fields}<button ${AREA}></button></form>`;
const script = (source: (url: string) => string) => () =>
  `<body ${AREA}><script>onclick = () => { ${source(`'${at('bank', PLACE)}'`)} }</script>`;
/**
 * The page around a frame gets no pointer events from inside it, so the frame carries TELL_REACHED
 * itself. Double quotes are escaped because the whole document stands in an attribute.
 */
const frame = (attributes: string, html: () => string) => () =>
  `<iframe ${attributes} ${AREA} srcdoc="${(TELL_REACHED + html()).replaceAll('"', '&quot;')}"></iframe>`;

interface Case {
  html(): string;
  from?: string;
  click?: ClickOptions;
}
/**
 * Each case asks for the same place at the bank in another way. None states which cookies, origin
 * or body it expects, because the ordinary browser supplies them during the test. A case without
 * `from` is asked by the shop, which is another site than the bank.
 */
const CASES: Record<string, Case> = {
  'a link': { html: link('target="_blank"') },
  'a link of the same site': { html: link('target="_blank"'), from: 'bank' },
  'a link without a referrer': { html: link('target="_blank" rel="noreferrer"') },
  'a named window': { html: link('target="preview"') },
  'a middle click': { html: link(''), click: { button: 'middle' } },
  'a form': { html: form('target="_blank"') },
  'a form of the same site': { html: form('target="_blank"'), from: 'bank' },
  'a form without a referrer': { html: form('target="_blank" rel="noreferrer"') },
  'a form in another encoding': {
    html: form(
      'target="_blank" accept-charset="gbk"',
      '<input type="hidden" name="_charset_"><input name="tea" value="茶">',
    ),
  },
  'a form with files': {
    html: form(
      'target="_blank" enctype="multipart/form-data"',
      '<input name="tea" value="茶"><input type="file" name="file">',
    ),
  },
  'a form in a component': {
    // `document.forms` does not list a form inside a shadow tree, so this one cannot be found from
    // the document alone.
    html: () =>
      `<div></div><script>document.querySelector('div').attachShadow({ mode: 'open' }).innerHTML = \`${form('target="_blank"')()}\`</script>`,
  },
  'a form that a script sends to a window it has opened': {
    // preventDefault() keeps the button from sending the form a second time. The form data made at
    // the end belong to another, empty form, and must not take the place of what was sent just
    // before.
    html: () =>
      `${form('target="own"')()}<script>onclick = (event) => { event.preventDefault(); open('', 'own'); document.forms[0].submit(); new FormData(document.createElement('form')) }</script>`,
  },
  'a script': { html: script((url) => `open(${url})`) },
  'a late address': {
    html: script((url) => `const opened = open(''); setTimeout(() => { opened.location = ${url} }, 300)`),
  },
  'a form that a script writes into a window it has opened': {
    // Before it opens the window, the page sends a form of its own into a hidden frame. The bank
    // must still get the fields of the form written into the window, not those of the basket.
    html: () =>
      `<form method="post" action="/basket" target="basket"><input name="own"></form><iframe name="basket" hidden></iframe>
      <body ${AREA}><script>onclick = () => {
        document.forms[0].submit();
        const opened = open('');
        opened.document.write(${JSON.stringify(form('')())});
        opened.document.forms[0].submit();
      }</script>`,
  },
  'a frame': { html: () => `<iframe src="${at('third', '/link')}" ${AREA}></iframe>` },
  'a form in a sandboxed frame': {
    html: frame('sandbox="allow-popups allow-scripts allow-forms"', form('target="_blank"')),
  },
  'a sandboxed frame': { html: frame('sandbox="allow-popups allow-scripts"', link('target="_blank"')) },
};

/**
 * The view belongs to an element in `page`, the host's own page. Clicks and keys go through that
 * page's mouse and keyboard, as a user's would, while `view` loads addresses and runs scripts.
 */
let view: PageView;
let page: Page;

// Runs after the hook above, whose `running` and `port` it needs. The first address is "/sign-in",
// so that the partition holds the same two cookies that the ordinary tab fetches in each case.
beforeAll(async () => {
  ({ page } = await running.open({ embeddedViews: true }));
  await page.evaluate(`new Promise((resolve) => {
    document.body.innerHTML = '<page-view partition="tabs" src="${at('bank', '/sign-in')}" style="width: 400px; height: 300px">';
    window.element = document.body.firstChild;
    element.addEventListener('dom-ready', resolve);
  })`);
  const found = running.shell.views.find(await page.evaluate<number>('element.getViewId()'));
  if (!found) throw new Error('The element has no view.');
  view = found;
});

// Goes through each case three times: in an ordinary tab, in a view whose host does not listen,
// which is then led to the bank itself, and in a view whose host takes the request and loads it in
// another view. The bank must hear the same each time.
test.each(Object.entries(CASES))(
  '%s: the bank hears the same as from an ordinary tab',
  async (_, { html, from = 'shop', click }) => {
    const content = html();
    // A frame tells it itself.
    shown = `<!doctype html><meta charset="utf-8">${content.startsWith('<iframe') ? '' : TELL_REACHED}${content}`;
    // A new context starts without cookies, so nothing from an earlier case can change what the
    // ordinary tab sends.
    const context = await ordinary.newContext();
    const tab = await context.newPage();
    await tab.goto(at('bank', '/sign-in'));
    await tab.goto(at(from, '/page'));
    const expected = await visitAfterClick(tab.mouse, click);
    await context.close();

    await view.loadUrl(at(from, '/page'));
    expect(await visitAfterClick(page.mouse, click)).toEqual(expected);
    await eventually(() => view.url === at('bank', PLACE));
    // The unseen window that the browser opened has its first request stopped. A second entry here
    // would mean that an order had been sent twice.
    expect(visits).toHaveLength(1);

    // Needs the same partition, because the request is expected to bring the cookies of the
    // signed-in view.
    const other = running.shell.views.create({ partition: 'tabs' });
    onTestFinished(() => other.destroy());
    const stop = view.on('new-window', (request) => {
      request.preventDefault();
      void other.loadUrl(request.url, request.opener);
    });
    onTestFinished(stop);
    await view.loadUrl(at(from, '/page'));
    expect(await visitAfterClick(page.mouse, click)).toEqual(expected);
    // load() passes through the opener's address before it leads on to the bank. That step must
    // not remain in the history, or the user could go back to an empty page.
    await eventually(() => other.url === at('bank', PLACE) && !other.canGoBack());
    expect([view.url, visits.length]).toEqual([at(from, '/page'), 1]);
  },
);

test('a site with a service worker gets an order for a new window once', async () => {
  // Only addresses of this name without a site may have one without HTTPS.
  const here = `http://localhost:${port}`;
  // The worker controls only pages loaded after it is ready, hence the second load below. The
  // form's address is moved to the same host, as a worker answers for its own origin alone.
  await view.loadUrl(`${here}/page`);
  await view.runScript(
    `navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready).then(() => 1)`,
  );
  shown = TELL_REACHED + form('target="_blank"')().replace(at('bank'), here);
  await view.loadUrl(`${here}/page`);
  expect(await visitAfterClick(page.mouse)).toMatchObject({ method: 'POST', body: 'tea=%E8%8C%B62' });
  await eventually(() => view.url === here + PLACE);
  expect(visits).toHaveLength(1);
});

test('an own tab loads a page that differs from the asking one only after the "#"', async () => {
  const other = running.shell.views.create({ partition: 'tabs' });
  onTestFinished(() => other.destroy());
  const open = (request: PageViewEvents['new-window']) => {
    request.preventDefault();
    void other.loadUrl(request.url, request.opener);
  };
  onTestFinished(view.on('new-window', open));
  // load() first puts an empty document at the opener's address. From there, a step that differs
  // only after the "#" would normally fetch nothing, so the title proves that the real page has
  // been loaded.
  shown = `<title>Orders</title>${TELL_REACHED}<a href="#/order/5" target="_blank" ${AREA}>order</a>`;
  await view.loadUrl(at('shop', '/page'));
  await clickWhenShown(page.mouse);
  await soon(async () => expect(await other.runScript('document.title + location.hash')).toBe('Orders#/order/5'));
});

test('a page shows in its place what it has made for a new window', async () => {
  // Nothing is requested for a "blob:", so no gate stops it. NewWindows learns the address from
  // the change of the target's info, and the view must go there itself.
  const source = `open(URL.createObjectURL(new Blob(['<title>Invoice</title>'], { type: 'text/html' })))`;
  shown = `${TELL_REACHED}<body ${AREA}><script>onclick = () => ${source}</script>`;
  await view.loadUrl(at('shop', '/page'));
  await clickWhenShown(page.mouse);
  await soon(async () => expect(await view.runScript('document.title')).toBe('Invoice'));
});

test('after a link without a referrer to a download, the forms of the page are sent as before', async () => {
  // Under a policy without referrers, a form sent to another site has "null" as its origin. The
  // download leaves the page where it is, so a policy that stayed behind from the link would show
  // in the next form.
  shown = `${TELL_REACHED}${form('')()}<a href="/file" target="_blank" rel="noreferrer" ${AREA}>file</a>`;
  await view.loadUrl(at('shop', '/page'));
  const refused = nextEvent(view, 'download-refused');
  await clickWhenShown(page.mouse);
  await refused;
  visits = [];
  await view.runScript('document.forms[0].submit()');
  await eventually(() => visits.length > 0);
  expect(visits[0]?.origin).toBe(at('shop'));
});

test('a closed page closes the empty window that it has opened', async () => {
  const other = running.shell.views.create({ partition: 'tabs' });
  shown = '';
  await other.loadUrl(at('shop', '/page'));
  await other.debugger.attach('1.3');
  // NewWindows closes a new window at once when nobody uses the page that opens it, so a key is
  // pressed first.
  await other.debugger.sendCommand('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a' });
  // The request is made by the opened window, and the server never answers it. Its connection
  // therefore lasts as long as that window, and the destroyed socket tells that the window is
  // gone.
  await other.runScript(`void open('').fetch('/held')`);
  await eventually(() => held);
  other.destroy();
  await eventually(() => held?.destroyed);
});

test('a page that nobody touches takes no new tab for its own window', async () => {
  // The page of a new view starts at "about:blank", too, and a window without an opener is matched
  // by its address. If such a click were kept as `wanted`, this page would take the other view's
  // target for its own window and close it.
  shown = `<a href="about:blank"></a><script>
    setInterval(() => document.links[0].dispatchEvent(new MouseEvent('click', { ctrlKey: true })))
  </script>`;
  await view.loadUrl(at('shop', '/page'));
  const other = running.shell.views.create({ partition: 'tabs' });
  onTestFinished(() => other.destroy());
  await other.loadUrl(at('bank', '/bank'));
  expect(other.url).toBe(at('bank', '/bank'));
});

test('a click that the browser has refused takes no window of another page', async () => {
  const other = running.shell.views.create({ partition: 'tabs' });
  onTestFinished(() => other.destroy());
  // The script clicks without a user, so the browser opens nothing. The same address is then
  // opened from the other view by a middle click, and the first page's claim to it must have ended
  // by then.
  const click = `document.links[0].dispatchEvent(new MouseEvent('click', { ctrlKey: true }))`;
  shown = `${link('')()}<script>${click}</script>`;
  await other.loadUrl(at('shop', '/page'));
  shown = TELL_REACHED + link('')();
  await view.loadUrl(at('shop', '/page'));
  await clickWhenShown(page.mouse, { button: 'middle' });
  await eventually(() => view.url === at('bank', PLACE));
});

test('a page gets one window for a click', async () => {
  const asked = vi.fn((request: PageViewEvents['new-window']) => request.preventDefault());
  shown = TELL_REACHED + link('target="_blank"')();
  await view.loadUrl(at('shop', '/page'));
  onTestFinished(view.on('new-window', asked));
  await view.debugger.attach('1.3');
  onTestFinished(() => view.debugger.detach());
  await clickWhenShown(page.mouse);
  await eventually(() => asked.mock.lastCall);
  // Sent through the debugger because scripts run by the host count as clicks, which would allow
  // another window. The one click has been used up by the first window, so open() must give null.
  const next = await view.debugger.sendCommand('Runtime.evaluate', { expression: `open('/advert') === null` });
  expect(next).toMatchObject({ result: { value: true } });
});

test('a page that asks its user to stay is not replaced, although nobody has typed into it', async () => {
  const asked = vi.fn((request: PageViewEvents['new-window']) => request.preventDefault());
  shown = `${TELL_REACHED}<script>onbeforeunload = (event) => event.preventDefault()</script>${link('target="_blank"')()}`;
  await view.loadUrl(at('shop', '/page'));
  onTestFinished(view.on('new-window', asked));
  await clickWhenShown(page.mouse);
  await eventually(() => asked.mock.lastCall);
  // The user has only clicked, so the answer can come from nothing but the page's own
  // "beforeunload" handler.
  expect(asked.mock.lastCall?.[0]).toMatchObject({ keepsPage: true, inFront: true });
});

test('a page into which its user has typed is not replaced, and not told that it is left', async () => {
  const asked = vi.fn((request: PageViewEvents['new-window']) => request.preventDefault());
  shown = `${TELL_REACHED}<script>onbeforeunload = () => { document.title = 'Loading' }</script><title>Order</title>
    <input autofocus>${link('target="_blank"')()}`;
  await view.loadUrl(at('shop', '/page'));
  onTestFinished(view.on('new-window', asked));
  await page.evaluate('element.focus()');
  await page.keyboard.type('tea');
  await clickWhenShown(page.mouse);
  await eventually(() => asked.mock.lastCall);
  // Typed text settles the matter before asksToStay() is called. Had the handler run, the title
  // would be "Loading".
  expect([asked.mock.lastCall?.[0].keepsPage, await view.runScript('document.title')]).toEqual([true, 'Order']);
});

test('a page that opens a window and then waits for its user is not replaced either, and gets their answer', async () => {
  const asked = vi.fn((request: PageViewEvents['new-window']) => request.preventDefault());
  shown = `${TELL_REACHED}<body ${AREA}><script>
    onbeforeunload = (event) => event.preventDefault();
    onclick = () => { open('${at('bank', '/receipt')}'); window.given = confirm('Pay?') }
  </script>`;
  await view.loadUrl(at('shop', '/page'));
  onTestFinished(view.on('new-window', asked));
  // The confirm box holds the page for these 300 ms. Asking whether the page wants to stay during
  // that time would end the box, and `given` would not be true.
  onTestFinished(view.on('question-asked', ({ answer }) => setTimeout(() => answer(''), 300)));
  await clickWhenShown(page.mouse);
  await eventually(() => asked.mock.lastCall);
  expect([await view.runScript('window.given'), asked.mock.lastCall?.[0].keepsPage]).toEqual([true, true]);
});

test('only a page that somebody uses gets a window, and no frame beside the place of a click', async () => {
  const asked: string[] = [];
  onTestFinished(view.on('new-window', ({ url }) => asked.push(url)));
  shown = `${TELL_REACHED}<body ${AREA}><iframe src="${at('third', '/advert')}" hidden></iframe>`;
  await view.loadUrl(at('shop', '/page'));
  // Nobody has touched the page yet, so this window must be dropped without an event, although the
  // browser itself allows it to the host's script.
  await view.runScript(`void open('${at('bank', '/unasked')}')`);
  await clickWhenShown(page.mouse);
  // The frame reports after each try to open a window. A report after this reset proves that it
  // has tried again since the click, and its address must still be missing from `asked`.
  isReached = false;
  await eventually(() => isReached);
  await view.runScript(`void open('${at('bank', '/asked')}')`);
  await eventually(() => view.url === at('bank', '/asked'));
  expect(asked).toEqual([at('bank', '/asked')]);
});

test('a page beside an empty window follows its size, and stays when the address comes after the user has gone on', async () => {
  const asked = vi.fn((request: PageViewEvents['new-window']) => request.preventDefault());
  shown = `${TELL_REACHED}<body ${AREA}><script>
    onclick = () => { onclick = null; window.opened = open(''); onkeydown = () => { opened.location = '${at('bank', '/late')}' } }
  </script>`;
  await view.loadUrl(at('shop', '/page'));
  onTestFinished(view.on('new-window', asked));
  await clickWhenShown(page.mouse);
  await eventually(() => view.runScript('window.opened !== undefined'));
  // A tab behind another one keeps its old size, so the view's page must have been brought to the
  // front again after the empty window came. Each width has to arrive, the repeated 300 included.
  for (const width of [300, 350, 300, 400]) {
    await page.evaluate(`element.style.width = '${width}px'`);
    await soon(async () => expect(await view.runScript('innerWidth')).toBe(width));
  }
  // One key does both things: it counts as a press since the window was opened, and its handler
  // gives the window its address. The address is therefore late, which keeps the page and puts the
  // new one behind.
  await page.keyboard.press('a');
  await eventually(() => asked.mock.lastCall);
  expect(asked.mock.lastCall?.[0]).toMatchObject({ url: at('bank', '/late'), keepsPage: true, inFront: false });
  expect(view.url).toBe(at('shop', '/page'));
});
