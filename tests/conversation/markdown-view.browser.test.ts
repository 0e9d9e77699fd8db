/*
 * Drives the Markdown view in a browser and checks what a reader gets from it: rendered text,
 * clipboard, downloads, links, pictures, diagrams and drawings. One browser serves all tests, and
 * each test has its own page in the shared variable view, which the helpers for downloading and
 * copying use too. Typically a test shows a source, waits for an element that proves that late
 * work such as highlighting is done, and then compares markup or data. The tests give a new key
 * where a text has to start afresh, and keep the key where the existing one has to be updated.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { type MarkdownBrowser, type MarkdownPage, startMarkdownBrowser } from '../testing/markdown-page.ts';
import { DIAGRAMS, DRAWING, fence, mixedAnswer, SHELL_COMMAND } from '../testing/markdown-samples.ts';

/** A global of the page, for functions that run there. */
declare const testPage: { show(props: object): void };

let browser: MarkdownBrowser;
let view: MarkdownPage;

beforeAll(async () => {
  browser = await startMarkdownBrowser();
});
afterAll(() => browser.stop());
beforeEach(async () => {
  view = await browser.open();
  // Vitest runs the returned function after the test, so a page is closed even if its test fails.
  return () => view.page.close();
});

async function download(button: string): Promise<{ name: string; bytes: Buffer }> {
  // The wait has to start before the click, or a quick download could be missed. Asking for the
  // path waits until the file is complete.
  const [file] = await Promise.all([view.page.waitForEvent('download'), view.page.click(button)]);
  return { name: file.suggestedFilename(), bytes: readFileSync(await file.path()) };
}

test('each library is loaded only by a text that needs it', async () => {
  // Lists the matching scripts in the order in which they were loaded. Other resources yield an
  // empty array, which flatMap drops, and earlier entries stay in the list.
  const loaded = () =>
    view.page.evaluate(
      `performance.getEntriesByType('resource').flatMap(({ name }) => /(markdown-parser|math-typesetter|code-highlighter|mermaid).*js$/.exec(name)?.[1] ?? [])`,
    );
  await view.show('');
  expect(await loaded()).toEqual([]);
  await view.show(`**text**\n\n${fence('rust', 'fn a() {}')}`);
  expect(await loaded()).toEqual(['markdown-parser']);
  await view.show('$x$');
  expect(await loaded()).toEqual(['markdown-parser', 'math-typesetter']);
});

test('an answer that came letter by letter equals one render of it, and its code is copied exactly', async () => {
  // The end of the source changes what came before it: the definition of r turns earlier brackets
  // into a link, and the line of equals signs makes a heading of the line Title. A renderer that
  // freezes finished blocks too early would fail here.
  const source = `${mixedAnswer(1)}${fence('svg', DRAWING)}[late][r]\n\nTitle\n===\n\n[r]: https://example.com`;
  await view.show(source, { key: 'whole' });
  // Highlighting can come later than the text, so without this wait plain code could be stored as
  // the reference.
  await view.page.waitForSelector('.hljs');
  const whole = await view.page.innerHTML('#root');
  await view.call('streamByLetter', source);
  expect(await view.page.innerHTML('#root')).toBe(whole);

  await view.page.locator('.code-copy-btn').last().click();
  await view.page.waitForSelector('.code-copy-text:text-is("已复制")');
  expect(await view.page.evaluate('navigator.clipboard.readText()')).toBe(`${SHELL_COMMAND}\n`);
});

test('outside full access, a picture from another server is only asked for at a click', async () => {
  const address = `${browser.origin}/picture?key=secret`;
  const source = `[![图](${address})](https://a.com)`;
  const requests = () => browser.strayRequests.filter((url) => url.startsWith('/picture'));
  await view.show(source.slice(0, -3), { blockRemotePictures: true, streaming: true });
  await view.show(source, { blockRemotePictures: true });
  const button = view.page.getByRole('button', { name: `加载图片 图 ${address}` });
  await button.waitFor();
  // A request that the picture had caused earlier would stand before this one in the list. Its
  // path begins with /picture, so the filter keeps it.
  await view.page.evaluate(`fetch('/picture-control')`);
  expect(requests()).toEqual(['/picture-control']);
  await button.press('Enter');
  await expect.poll(requests).toEqual(['/picture-control', '/picture?key=secret']);
  // It stays when the text goes on.
  await view.show(`${source} 完`, { blockRemotePictures: true });
  expect(await view.page.locator('a img').getAttribute('alt')).toBe('图');
});

const SECTIONS = Array.from({ length: 40 }, (_, n) => `# Part ${n}\n\n${mixedAnswer(n)}`);
/** Shows a long text and acts on it before its first slice. The result includes how many blocks were missing. */
const actAtOnce = (props: object, action: string) =>
  view.page.evaluate<unknown[]>(`(() => {
    const missing = () => document.querySelectorAll('.markdown-missing').length;
    testPage.show(${JSON.stringify({ source: `${SECTIONS.join('')}[Back](#part-20)`, ...props })});
    const before = missing();
    ${action};
    return [before > 0, missing()];
  })()`);

test('a long text shows both ends first, and is in the end the same as its parts', async () => {
  // Loads the highlighter first. Otherwise some parts could be read before their code is coloured,
  // and would differ from the long text.
  await view.show(SECTIONS[0] ?? '');
  await view.page.waitForSelector('.hljs');
  const parts: string[] = [];
  for (const [key, source] of SECTIONS.entries()) {
    await view.show(source, { key: String(key) });
    parts.push(await view.page.innerHTML('.markdown-view'));
  }

  await view.page.evaluate((source) => {
    testPage.show({ source, key: 'long' });
  }, SECTIONS.join(''));
  const headings = await view.page.locator('h1').allTextContents();
  expect([headings[0], headings.at(-1)]).toEqual(['Part 0', 'Part 39']);
  await view.page.waitForFunction(`!document.querySelector('.markdown-missing')`);
  // A long text wraps its blocks in sections, which the single parts do not have. Each is replaced
  // by its children to make the markup comparable.
  const html = await view.page.evaluate(`(() => {
    for (const section of document.querySelectorAll('.markdown-section')) section.replaceWith(...section.childNodes);
    return document.querySelector('.markdown-view').innerHTML;
  })()`);
  expect(html).toBe(parts.join(''));
});

test('a long text that is edited keeps its blocks, and with them the place of its reader', async () => {
  await view.show(SECTIONS.join(''), { key: 'edited' });
  await view.page.waitForFunction(`document.querySelector('h1') && !document.querySelector('.markdown-missing')`);
  const source = SECTIONS.join('').replace('# Part 0', '# Edited');
  // The props override the default source. With an empty action both counts are taken right after
  // the update, so false and 0 mean that no block went missing on the way.
  expect(await actAtOnce({ source, key: 'edited' }, '')).toEqual([false, 0]);
  expect(await view.page.locator('h1').first().textContent()).toBe('Edited');
});

test('copying, searching and links to headings find the whole of a long text at once', async () => {
  await view.show(SECTIONS[0] ?? '');
  await view.page.waitForSelector('.hljs');
  // The copy command runs within the same script, so the view has to fill in the missing blocks
  // before the selection is read.
  const copied = `getSelection().selectAllChildren(document.body); document.execCommand('copy')`;
  expect(await actAtOnce({ key: 'copied' }, copied)).toEqual([true, 0]);
  expect(await view.page.evaluate('navigator.clipboard.readText()')).toContain('Part 20');

  expect(await actAtOnce({ key: 'linked' }, `[...document.querySelectorAll('a')].at(-1).click()`)).toEqual([true, 0]);

  await actAtOnce({ key: 'searched', search: { query: 'Part 2', activeOffset: -1 } }, '');
  // Part 2 itself and Part 20 to Part 29 match, so 1 + 10 = 11 marks.
  expect(await view.page.locator('mark').count()).toBe(11);
});

test('a selection, a scrolled code block and a drawn diagram survive the next tokens', async () => {
  // The list item ends in an open code block with one long line, so that the following tokens
  // extend the very block that is selected and scrolled.
  const start = `${fence('mermaid', DIAGRAMS.state)}- first words\n  \`\`\`\n  ${'wide '.repeat(99)}`;
  await view.show(start);
  // Offsets 5 to 9 cover the second word of the line. The stored diagram element later shows
  // through isConnected whether it survived, which equal markup could not tell.
  await view.page.evaluate(`
    globalThis.diagram = document.querySelector('.mermaid-svg-wrapper img');
    document.querySelector('li pre').scrollLeft = 120;
    const code = document.querySelector('li code').firstChild;
    getSelection().setBaseAndExtent(code, 5, code, 9);`);
  await view.call('streamTokens', start, ['more', '\n  line', '\n  ```', '\n- second', '\n\nThe **end**'], 20);
  await view.page.waitForSelector('strong');
  expect(
    await view.page.evaluate(
      `[diagram.isConnected, document.querySelector('li pre').scrollLeft, String(getSelection())]`,
    ),
  ).toEqual([true, 120, 'wide']);
});

test('local files open by code, link and key, pictures are read once, and a deleted file is no link any more', async () => {
  const workingDir = mkdtempSync(join(tmpdir(), 'velmor-links-'));
  onTestFinished(() => rmSync(workingDir, { recursive: true }));
  // The signs #, space and % have a meaning in addresses, so the name fails if it is decoded or
  // encoded once too often.
  const path = join(workingDir, 'a#1 100%.md');
  writeFileSync(path, '');
  const draw = (size: number) =>
    writeFileSync(
      join(workingDir, '图 #1.svg'),
      `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}"/>`,
    );
  draw(7);
  const source =
    '`a#1 100%.md` `gone.md` [file](<a#1 100%.md>) [web](https://example.com) ![a](<图 #1.svg>) ![b](<./图 #1.svg>)';
  await view.show(source, { workingDir, enableLocalFileLinks: true });

  const link = view.page.locator('.markdown-local-file');
  // A locator accepts a single match for a click. It would throw if gone.md, which does not exist,
  // had become such a link too.
  await link.click();
  await link.press('Enter');
  await view.page.click('text=file');
  await expect.poll(() => view.opened).toEqual([{ path }, { path }, { path }]);
  await view.page.click('text=web');
  await expect.poll(() => view.opened[3]).toEqual({ url: 'https://example.com/' });

  const widths = () => view.page.evaluate('[...document.images].map((image) => image.naturalWidth)');
  await expect.poll(widths).toEqual([7, 7]);
  // Both spellings, with and without ./, name one file, so one read has to serve both pictures.
  expect(view.hostRequests.filter(({ action }) => action === 'filePreview:readLocal')).toHaveLength(1);

  // The click has to notice that the file is gone: the link disappears, and the count stays at
  // three files and one web page.
  rmSync(path);
  await link.click();
  await link.waitFor({ state: 'detached' });
  expect(view.opened).toHaveLength(4);

  // The same name now holds a picture of another size. A width of 10 proves that the new answer
  // does not reuse the earlier one.
  draw(10);
  await view.show('New: ![a](<图 #1.svg>)', { workingDir, key: 'next answer' });
  await expect.poll(widths).toEqual([10]);
});

/** The plain text and the HTML that a selection gives to the clipboard. */
async function copied(select: string): Promise<string[]> {
  // An empty string keeps the selection that is there. The copy is made by a key press, so it goes
  // through the page's own copy handling.
  await view.page.evaluate(select);
  await view.page.keyboard.press('Control+C');
  return view.page.evaluate(`navigator.clipboard.read().then(([item]) =>
    Promise.all(['text/plain', 'text/html'].map((type) => item.getType(type).then((blob) => blob.text()))))`);
}

test('"[1]" is a badge only in a text with cited pages, and is copied as it was written', async () => {
  const source = 'See m[1][2]\n\nb\n\nc\n\nd';
  // Just page 1 is listed, yet [2] is expected to be a badge as well: the list decides for the
  // whole text.
  const refererList = [{ id: 1, url: 'https://a.com', name: 'A', snippet: '', siteName: '' }];
  const line = () => view.page.textContent('#root p');
  await view.show(source, { streaming: true });
  expect(await line()).toBe('See m[1][2]');
  await view.show(source, { streaming: true, refererList });
  await expect.poll(line).toBe('See m12');

  await view.show(source, { refererList });
  // The selection ends inside the last badge, after its only digit, so the brackets must come from
  // the view and not from the selected characters.
  const lastNumber = `document.querySelector('.referer-badge:last-child').firstChild`;
  const select = `getSelection().setBaseAndExtent(document.querySelector('p').firstChild, 0, ${lastNumber}, 1)`;
  expect((await copied(select))[0]).toBe('See m[1][2]');
  // Whatever copying changed in the page for the moment has to be undone by the next frame.
  await view.page.evaluate('new Promise(requestAnimationFrame)');
  expect(await line()).toBe('See m12');
});

test('a selection with a formula copies its source once, and a table stays a table', async () => {
  await view.show(
    '其中 $x_1^2$ 为\n\n[表](a.html)和[网页](https://a.com)\n\n| 量 | 值 |\n|---|---|\n| 质量 | $m_0$ |\n\n\\[\n\\frac{a}{b}\n\\]',
    { workingDir: '/w' },
  );
  const typeset = await view.page.innerHTML('#root');
  const [text, html] = await copied(`getSelection().selectAllChildren(document.querySelector('#root'))`);
  // Blank lines between blocks are ignored. Table cells are parted by tabs, and the display
  // formula comes back in dollar signs although it was written with brackets.
  expect(text?.split(/\n+/)).toEqual(['其中 $x_1^2$ 为', '表和网页', '量\t值', '质量\t$m_0$', '$$\\frac{a}{b}$$']);
  expect(html).toMatch(/<td[^>]*>.*\$m_0\$.*<\/td>/s);
  expect(html).toContain('href="https://a.com');
  expect(html).not.toContain('a.html');
  // Word processors draw such a line.
  expect(html).not.toMatch(/\b0px solid/);

  // This selection stops after the first symbol of the typeset formula, and still the whole source
  // must be copied.
  const inside = `document.querySelector('.katex-html .mord').firstChild`;
  expect(
    (await copied(`getSelection().setBaseAndExtent(document.querySelector('p').firstChild, 0, ${inside}, 1)`))[0],
  ).toBe('其中 $x_1^2$');
  await view.page.evaluate('new Promise(requestAnimationFrame)');
  expect(await view.page.innerHTML('#root')).toBe(typeset);
});

test('a copied table keeps its columns when rows begin with an empty cell, and the page is not laid out for each', async () => {
  await view.show(`| | Q1 | Q2 |\n|-|-|-|\n| a | $x$ | |\n${'| | | 4 |\n'.repeat(50)}`);
  const shown = await view.page.innerHTML('#root');
  const session = await view.page.context().newCDPSession(view.page);
  await session.send('Performance.enable');
  const layouts = async () =>
    (await session.send('Performance.getMetrics')).metrics.find(({ name }) => name === 'LayoutCount')?.value ??
    Number.NaN;
  const before = await layouts();
  const [text = '', html = ''] = await copied(
    `getSelection().setBaseAndExtent(document.querySelector('th'), 0, document.querySelector('tr:last-child > :last-child'), 1)`,
  );
  // The table has over 50 rows, so one layout for each would push the difference far beyond 20.
  expect((await layouts()) - before).toBeLessThan(20);
  // An empty first cell is copied as a space, so that a row does not start with a bare tab. Empty
  // cells further right stay empty, as the one after $x$ does.
  expect(text.split('\n').slice(0, 3)).toEqual([' \tQ1\tQ2', 'a\t$x$\t', ' \t\t4']);
  const cells = html.replace(/ style="[^"]*"/g, '').match(/<th>.*?<\/tr>/)?.[0];
  expect(cells).toBe('<th>&nbsp;</th><th>Q1</th><th>Q2</th></tr>');
  await view.page.evaluate('new Promise(requestAnimationFrame)');
  expect(await view.page.innerHTML('#root')).toBe(shown);
});

test('a local picture and a diagram are copied with their data, and a paragraph before them without', async () => {
  const workingDir = mkdtempSync(join(tmpdir(), 'velmor-pictures-'));
  onTestFinished(() => rmSync(workingDir, { recursive: true }));
  writeFileSync(join(workingDir, 'a.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="9"/>');
  await view.show(`Before\n\n${fence('mermaid', DIAGRAMS.state)}After\n\n![a](a.svg)`, { workingDir });
  await view.page.waitForFunction(`[...document.images].every((image) => image.naturalWidth && image.src[0] !== 'f')`);
  const shown = await view.page.innerHTML('#root');

  const [text, html = ''] = await copied(`getSelection().selectAllChildren(document.querySelector('#root'))`);
  expect(text).toContain(DIAGRAMS.state);
  expect(html).not.toContain('<details');
  const pictures = await view.page.evaluate(`(async () => {
    const { images } = new DOMParser().parseFromString(${JSON.stringify(html)}, 'text/html');
    return Promise.all([...images].map(async ({ src }) => {
      const image = Object.assign(new Image(), { src });
      await image.decode();
      return [src.slice(0, 15), image.naturalWidth];
    }));
  })()`);
  expect(pictures).toEqual([
    ['data:image/png;', expect.any(Number)],
    ['data:image/png;', 7],
  ]);
  await view.page.evaluate('new Promise(requestAnimationFrame)');
  expect(await view.page.innerHTML('#root')).toBe(shown);

  // A triple click selects the paragraph, and browsers may put the end of that selection at the
  // start of the next block, here the diagram. Its data must not be copied along.
  await view.page.getByText('Before').click({ clickCount: 3 });
  const [, paragraph] = await copied('');
  expect(paragraph).toContain('Before');
  expect(paragraph).not.toContain('mermaid');
});

test('text that is copied from a dark page has the colours of the light theme, and the page stays dark', async () => {
  const refererList = [{ id: 1, url: 'https://a.com', name: 'A', snippet: '', siteName: '' }];
  // The first diagram is broken, so its card holds its source in closed details.
  const source = `${fence('mermaid', 'flowchart TD\n  A -->')}> See [a](https://a.com) \`b\` $c$ [1]\n\n|d|\n|-|\n|e|\n\n${fence('js', 'const f = 1')}`;
  await view.show(source, { refererList });
  await view.page.waitForSelector('.hljs-keyword');
  const copyAll = () => copied(`getSelection().selectAllChildren(document.querySelector('#root'))`);
  const ink = () => view.page.evaluate(`getComputedStyle(document.querySelector('blockquote')).color`);
  const light = await copyAll();
  // Guards against two equal but empty results in the comparison below.
  expect(light[1]).toContain('const');

  await view.setDark(true);
  const darkInk = await ink();
  expect(await copyAll()).toEqual(light);
  await view.page.evaluate('new Promise(requestAnimationFrame)');
  expect(await ink()).toBe(darkInk);
});

test('equations are numbered through the whole text, in a short answer, a growing one and a long one', async () => {
  // As in the message list, where the browser skips the blocks of a long text that are out of view
  await view.page.evaluate(`document.getElementById('root').setAttribute('data-message-list', '')`);
  await view.page.addStyleTag({ content: '#root { container-type: inline-size }' });
  const session = await view.page.context().newCDPSession(view.page);
  const numbers = async () => {
    // Equation numbers are read from the laid out text, since numbers that style sheets generate
    // are absent from the DOM text. A box without text has the index -1, which finds no string and
    // becomes empty.
    const { documents, strings } = await session.send('DOMSnapshot.captureSnapshot', { computedStyles: [] });
    const texts = documents[0]?.layout.text.map((index) => strings[index] ?? '') ?? [];
    return texts.join('').match(/\(\d+\)/g);
  };
  const equations = String.raw`\[\begin{align}a&=b\\c&=d\end{align}\]`;
  const source = `${equations}\n\n- ${equations}\n\n`;
  // Each number stands in the page twice, once for screen readers.
  const shown = ['(1)', '(2)', '(1)', '(2)', '(3)', '(4)', '(3)', '(4)'];

  await view.show(source);
  expect(await numbers()).toEqual(shown);
  await view.show(`${source}And`, { streaming: true });
  expect(await numbers()).toEqual(shown);
  // Adds 2000 times 13 characters, which makes the text a long one whose blocks may be skipped.
  await view.show(source + 'A long text. '.repeat(2000));
  expect(await numbers()).toEqual(shown);
});

test('skills become chips, and search marks follow the query and the active hit', async () => {
  const source = '# Aaa\n\n`/weekly` `/other` **bold** `aa` and aa';
  const props = { skills: [{ name: 'weekly', displayName: '周报' }], messageId: 'm', partId: 'p' };
  await view.show(source, props);
  expect(await view.page.textContent('[title="/weekly"]')).toBe('周报');
  const unmarked = await view.page.innerHTML('#root');

  const marks = async (activePartId: string) => {
    // The offset counts in the source, so source.length - 2 is the start of the last aa. The part
    // has to match as well: for another part the same offset makes no hit active.
    const search = { query: 'aa', activeOffset: source.length - 2, activeMessageId: 'm', activePartId };
    await view.show(source, { ...props, search });
    return view.page.evaluate(`[...document.querySelectorAll('mark')].map((mark) => mark.outerHTML)`);
  };
  // Case is ignored, and hits do not overlap: Aaa gives one mark, not two.
  expect(await marks('p')).toEqual(['<mark>Aa</mark>', '<mark>aa</mark>', '<mark data-search-active="">aa</mark>']);
  expect(await marks('other')).toEqual(['<mark>Aa</mark>', '<mark>aa</mark>', '<mark>aa</mark>']);
  await view.show(source, props);
  expect(await view.page.innerHTML('#root')).toBe(unmarked);
});

test('every kind of diagram is drawn in both themes, and a broken one says so', async () => {
  const sources = ['flowchart TD\n  A -->', ...Object.values(DIAGRAMS)];
  await view.show(sources.map((source) => fence('mermaid', source)).join(''));
  expect(await view.page.locator('.mermaid-error-container').allTextContents()).toEqual([
    expect.stringMatching(/^图表渲染失败复制源码Parse error/),
  ]);
  const images = () =>
    view.page.evaluate<string[]>(
      'Promise.all([...document.images].map((image) => image.decode().then(() => image.src)))',
    );
  const light = await images();
  expect(light).toHaveLength(sources.length - 1);

  await view.setDark(true);
  // The locator looks again at each poll, so this waits until no diagram is marked as light.
  await view.page.locator('[data-dark="false"]').first().waitFor({ state: 'detached' });
  // The address of a picture holds its SVG, so the line colour is read from the decoded address.
  const edgeColor = (address = '') => /\.flowchart-link\{stroke:([^;]+)/.exec(decodeURIComponent(address))?.[1];
  const dark = await images();
  expect([edgeColor(light[0]), edgeColor(dark[0])]).toEqual(['#333333', 'lightgrey']);
  // The library draws the lines of a C4 diagram in dark grey, so its ground stays light.
  const texts = dark.map(decodeURIComponent);
  expect(texts.filter((text) => text.includes('background: rgb(255, 255, 255)'))).toEqual([
    expect.stringContaining('用户'),
  ]);
});

test('a list that is drawn as a diagram is shown and copied as it was written, in both themes', async () => {
  const list = '- 护照\n- 机票\n';
  await view.show(fence('', list.trimEnd()));
  const texts = async () => {
    await view.page.click('.mermaid-copy-btn');
    return [await view.page.textContent('.card-source'), await view.page.evaluate('navigator.clipboard.readText()')];
  };
  expect(await texts()).toEqual([list, list]);
  await view.setDark(true);
  await view.page.waitForSelector('[data-dark="true"]');
  expect(await texts()).toEqual([list, list]);
  expect(decodeURIComponent((await view.page.getAttribute('.mermaid-svg-wrapper img', 'src')) ?? '')).toContain('护照');
});

test('a diagram can be dragged and zoomed, and a wide one is saved whole', async () => {
  const chain = Array.from({ length: 30 }, (_, index) => `Step${index}`).join(' --> ');
  await view.show(fence('mermaid', `flowchart LR\n  ${chain}`));
  const { name, bytes } = await download('.mermaid-download-btn');
  await view.page.getByRole('alert').getByText('正在保存到“下载”文件夹').waitFor();
  const [width = 0, height = 0] = await view.page.evaluate<number[]>(
    '[document.images[0].naturalWidth, document.images[0].naturalHeight]',
  );
  expect(width).toBeGreaterThan(4096);
  // A PNG stores width and height as big-endian numbers at bytes 16 and 20. The width is capped at
  // 4096 and the height follows in proportion: 8192 by 100 would be saved as 4096 by 50.
  expect([name, bytes.readUInt32BE(16), bytes.readUInt32BE(20)]).toEqual([
    'mermaid-diagram.png',
    4096,
    Math.round((height * 4096) / width),
  ]);

  const { mouse, keyboard } = view.page;
  await mouse.move(100, 95);
  await mouse.down();
  await mouse.move(110, 100);
  await mouse.up();
  // In a window that is drawn larger than 150%, the content is zoomed.
  await view.page.evaluate('document.body.style.zoom = 2');
  // At zoom 2, a drag by 20 and 10 pixels moves the content by 10 and 5 of its own units. With the
  // first drag of 10 and 5 that makes the expected 20 and 10.
  await mouse.move(200, 190);
  await mouse.down();
  await mouse.move(220, 200);
  await mouse.up();
  await view.page.evaluate('document.body.style.zoom = 1');
  await mouse.move(100, 95);
  await keyboard.down('Control');
  await mouse.wheel(0, -2000);
  await expect
    .poll(() => view.page.getAttribute('.mermaid-svg-wrapper', 'style'))
    .toContain('scale(4) translate(20px, 10px)');
});

test('a diagram is saved in the colours of the light theme and on white, also from a dark page', async () => {
  await view.show(fence('mermaid', DIAGRAMS.state));
  const light = await download('.mermaid-download-btn');
  await view.setDark(true);
  await view.page.waitForSelector('[data-dark="true"]');
  const dark = await download('.mermaid-download-btn');
  expect(dark.bytes.equals(light.bytes)).toBe(true);

  // The canvas has a single pixel, so drawing the image at its origin keeps the top left corner.
  // Four times 255 is opaque white; a transparent ground would give an alpha of 0.
  const corner = await view.page.evaluate(`(async () => {
    const image = new Image();
    image.src = 'data:image/png;base64,${dark.bytes.toString('base64')}';
    await image.decode();
    const context = new OffscreenCanvas(1, 1).getContext('2d');
    context.drawImage(image, 0, 0);
    return [...context.getImageData(0, 0, 1, 1).data];
  })()`);
  expect(corner).toEqual([255, 255, 255, 255]);
});

test('a drawing keeps its own styles beside another, in the zoom panel and in its file', async () => {
  // Both drawings are alike except for one colour, so a style that reached beyond its own drawing
  // could give both the same fill.
  await view.show(fence('svg', DRAWING.replace('#dbeafe', 'red')) + fence('widget', DRAWING));
  const paints = () =>
    view.page.evaluate(
      `[...document.querySelectorAll('rect[x="40"]')].map(getComputedStyle).map((style) => style.fill + style.stroke)`,
    );
  const [red, blue] = ['rgb(255, 0, 0)rgb(37, 99, 235)', 'rgb(219, 234, 254)rgb(37, 99, 235)'];
  await view.page.click('.visual-widget-zoom-btn');
  // The zoomed widget adds the third rectangle, a blue one; #dbeafe is rgb(219, 234, 254).
  expect(await paints()).toEqual([red, blue, blue]);

  // The listener is on the window, so it hears Escape unless the panel stops the event.
  await view.page.evaluate(`addEventListener('keydown', () => (globalThis.pageSawKey = true))`);
  await view.page.keyboard.press('Escape');
  await view.page.waitForSelector('.velmor-svg-preview', { state: 'detached' });
  expect(await view.page.evaluate('globalThis.pageSawKey')).toBeUndefined();

  await view.page.click('.visual-widget-source-toggle');
  expect(await view.page.innerText('.visual-widget-source pre')).toBe(`${DRAWING}\n`);

  const { name, bytes } = await download('.velmor-svg-download-btn');
  expect(name).toBe('velmor-diagram.svg');
  // Opened as a document of its own, the file has no page styles to lean on. This leaves the test
  // page, so it has to come last.
  await view.page.goto(`data:image/svg+xml;base64,${bytes.toString('base64')}`);
  expect(await paints()).toEqual([red]);
});

test('a drawing looks like its source: the lines of a text, gradients, markers and clipped shapes', async () => {
  const source = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 200" width="100%">
    <defs>
      <linearGradient id="g" gradientUnits="userSpaceOnUse" x1="0" x2="300"><stop stop-color="red"/><stop offset="1"/></linearGradient>
      <clipPath id="c" clipPathUnits="objectBoundingBox"><path clip-rule="evenodd" d="M0 0h1v1h-1zM.3 .3h.4v.4h-.4z"/></clipPath>
      <marker id="m" markerUnits="userSpaceOnUse" markerWidth="9" markerHeight="9"><path d="M0 0h9v9z"/></marker>
    </defs>
    <text x="80" y="20" text-anchor="middle"><tspan x="80">one</tspan><tspan x="80" dy="1.2em">two</tspan></text>
    <text x="20" y="70" textLength="110" lengthAdjust="spacingAndGlyphs" text-decoration="underline">three</text>
    <text x="20" y="95" xml:space="preserve">a    b</text>
    <rect x="160" width="90" height="60" fill="url(#g)"/>
    <rect x="160" y="70" width="60" height="60" clip-path="url(#c)"/>
    <path d="M20 120h90" stroke="blue" stroke-width="4" marker-end="url(#m)"/>
    <circle cx="60" cy="165" r="20" pathLength="100" stroke-dasharray="25 75" stroke="green" stroke-width="8" fill="none"/>
    <text x="160" y="170" display="none">hidden</text>
  </svg>`;
  await view.show(fence('svg', source));
  const picture = () => view.page.locator('.velmor-svg-wrapper svg').screenshot();
  const drawn = await picture();
  // Puts the untouched source in the place of the rendered drawing. The locator then finds the new
  // element, and both screenshots must match byte for byte.
  await view.page.evaluate(`document.querySelector('.velmor-svg-wrapper svg').outerHTML = ${JSON.stringify(source)}`);
  expect(drawn.equals(await picture())).toBe(true);
});

test('a notice can be read until the time that it was given ends', async () => {
  await view.call('showHudToast', 'The form has an error', 8000);
  // Moves the animations to a moment instead of waiting for it. At 7500 of 8000 ms the notice
  // still has to be fully visible.
  const opacityAt = (time: number) =>
    view.page.evaluate(`(() => {
      const toast = document.querySelector('[role=alert]');
      for (const animation of toast.getAnimations()) animation.currentTime = ${time};
      return getComputedStyle(toast).opacity;
    })()`);
  expect([await opacityAt(1000), await opacityAt(7500)]).toEqual(['1', '1']);
});
