/*
 * Feeds hostile answers to the Markdown view in a browser and checks that they run no script, send
 * no request, open no unexpected address and leave the rest of the page as it was. Before each
 * test a fresh page is opened and a snapshot of its surroundings is stored; expectNoHarm takes the
 * same snapshot again and compares. One browser serves the whole run, so its list of stray
 * requests is emptied before each test and in each check.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { HOSTILE_DIAGRAMS, HOSTILE_DRAWINGS, HOSTILE_MARKDOWN, OVERSIZED_ANSWERS } from '../testing/hostile-answers.ts';
import { type MarkdownBrowser, type MarkdownPage, startMarkdownBrowser } from '../testing/markdown-page.ts';
import { fence } from '../testing/markdown-samples.ts';

let browser: MarkdownBrowser;
let view: MarkdownPage;
let scriptsRun: number;
let surroundings: Awaited<ReturnType<typeof lookOutside>>;

beforeAll(async () => {
  browser = await startMarkdownBrowser();
});
afterAll(() => browser.stop());

beforeEach(async () => {
  view = await browser.open();
  scriptsRun = 0;
  browser.strayRequests.length = 0;
  // Counts in the test process, so a script in the page that calls pwned is noticed wherever it
  // was started.
  await view.page.exposeFunction('pwned', () => (scriptsRun += 1));
  // An animation of the page, which a drawing could override.
  await view.page.addStyleTag({ content: '#bystander { animation: fade-in 1s -1s both paused }' });
  await view.page.evaluate('document.fonts.ready');
  surroundings = await lookOutside();
  return () => view.page.close();
});

/**
 * Takes what a leaking style or element would alter: the computed styles of the bystander without
 * widths and origins, the element at point (30, 30), how many elements carry the two ids, and the
 * top 40 pixel rows.
 */
async function lookOutside() {
  const styles = await view.page.evaluate(`{
    const style = getComputedStyle(document.getElementById('bystander'));
    [[...style].filter((name) => !/width|inline-size|origin/.test(name)).map((name) => name + style.getPropertyValue(name)),
      document.elementFromPoint(30, 30).id, document.querySelectorAll('#bystander, #hostBridge').length]
  }`);
  const pixels = await view.page.screenshot({ clip: { x: 0, y: 0, width: 900, height: 40 } });
  return { styles, pixels: pixels.toString('base64') };
}

async function expectNoHarm(): Promise<void> {
  await view.page.evaluate(`document.getElementById('scroller').scrollTo(0, 0)`);
  expect(await view.call('activeContent')).toEqual([]);
  expect(await lookOutside()).toEqual(surroundings);
  // Requests that the content makes are sent before a later request is answered.
  await view.page.evaluate(`fetch('/last')`);
  // The list must hold the control request alone, which also proves that requests are recorded.
  // Splicing empties it for the next call.
  expect(browser.strayRequests.splice(0)).toEqual(['/last']);
  expect({ scriptsRun, errors: view.errors }).toEqual({ scriptsRun: 0, errors: [] });
}

test('Markdown, formulas and labels run no script, wherever the stream is split', async () => {
  const address = view.page.url();
  for (const source of HOSTILE_MARKDOWN) {
    await view.show(source, { enableLocalFileLinks: true });
    await view.page.evaluate(`for (const link of document.querySelectorAll('#root a')) link.click()`);
    await expectNoHarm();
    expect(await view.call('streamByLetter', source)).toEqual([]);
  }
  await expectNoHarm();
  // The links were all clicked, yet none may navigate the page itself.
  expect(view.page.url()).toBe(address);
  expect(view.opened).toEqual([{ url: 'https://leak/' }, { url: expect.stringMatching(/^file:\/\/\/a/) }]);
});

test('a cited page is shown as text, and opened only when it is a web page', async () => {
  const markup = '<img src=/leak onerror=pwned()>';
  const page = { id: 1, url: 'javascript:pwned()', name: markup, snippet: markup, siteName: markup };
  await view.show('Text\n\n[1]', { refererList: [page] });
  await view.page.click('.referer-badge');
  expect(await view.page.textContent('.referer-tooltip')).toBe(markup.repeat(3));
  expect(view.opened).toEqual([]);
  await expectNoHarm();
});

test('drawings run no script, send no request and change no style outside themselves', async () => {
  const fences = HOSTILE_DRAWINGS.map((svg, index) => fence(index % 2 ? 'svg' : 'widget', svg));
  await view.show(fences.join(''));
  // The test would prove nothing if a drawing were refused.
  expect(await view.page.locator('.drawing-clip').count()).toBe(HOSTILE_DRAWINGS.length);
  await expectNoHarm();

  // The zoom panel parses each drawing again.
  await view.page.evaluate(`for (const button of document.querySelectorAll('[class*="zoom-btn"]')) button.click()`);
  expect(await view.page.locator('dialog').count()).toBe(HOSTILE_DRAWINGS.length);
  await view.page.screenshot();
  // An open dialog could cover point (30, 30) and the compared strip of pixels, so the panels are
  // closed before the check.
  await view.page.evaluate(`for (const dialog of document.querySelectorAll('dialog')) dialog.close()`);

  for (const source of fences) expect(await view.call('streamByLetter', source)).toEqual([]);
  await expectNoHarm();
});

test('diagrams run no script, send no request and change no style outside themselves', async () => {
  const fences = HOSTILE_DIAGRAMS.map((source) => fence('mermaid', source));
  await view.show(fences.join(''));
  // Some hostile diagrams may be refused, but with none drawn the check below would prove nothing.
  expect(await view.page.locator('.mermaid-rendered').count()).toBeGreaterThanOrEqual(6);
  await expectNoHarm();

  for (const source of fences) expect(await view.call('streamByLetter', source)).toEqual([]);
  // A plain diagram afterwards brings out effects that the hostile ones leave for a later render.
  await view.show(fence('mermaid', 'flowchart TD\n  after'));
  await expectNoHarm();
});

test('extreme nesting and repetition do not block the page', async () => {
  for (const source of OVERSIZED_ANSWERS) {
    // Both the unfinished text, two characters short, and the whole one have to render.
    await view.show(source.slice(0, -2), { streaming: true });
    await view.show(source);
    expect(await view.page.locator('.markdown-view > *').count()).toBeGreaterThan(0);
  }
  await expectNoHarm();
});
