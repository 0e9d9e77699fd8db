/*
 * Follows a click on a link from the element to what the side panel opens, the message it shows,
 * or the canvas that gets the link instead. The host is faked, so the answers about files depend
 * only on the path asked for. The first table has plain links, the second has webpage cards that
 * still carry their own link, and the third has cards whose link differs from the record's text.
 */
import { type BoardWebpage, HTML_CARD_LINK } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { expect, onTestFinished, test } from 'vitest';
import { onWindowEvent } from '../../../shell/base/window-events.ts';
import { installTestHost, success } from '../../../shell/testing/test-host.ts';
import { handleLinkOpen } from './board-links.ts';

const LEFT_TO_CANVAS = 'left to the canvas';
const REFUSED = 'HTML 路径无效或超出当前工作区';

/** What was opened, else the shown message. */
async function outcomeOf(element: object, webpages: BoardWebpage[] = []) {
  // `infoBatch` answers for names that could also be an address or a word, `exists` for clear
  // paths. The latter finds everything but names with "gone" and the one path that still has its
  // "#part".
  installTestHost({
    'fileOps:infoBatch': () => success({ '/work/server.py': true, '/work/Makefile': true, '/work/example.org': false }),
    'fileOps:exists': (params) => success(!/gone|place.html#/.test(String(fieldsOf(params).filePath))),
  });
  const outcomes: unknown[] = [];
  onTestFinished(onWindowEvent('browser:open-url-in-tab', (target) => outcomes.push(target)));
  const event = new Event('link', { cancelable: true });
  await handleLinkOpen(element, event, { webpages, workspaceRoot: '/work', setMessage: (text) => outcomes.push(text) });
  // The first entry counts, because an opened target is followed by a null message. With no entry,
  // only a prevented default tells a click that was swallowed from one that the canvas may handle.
  return outcomes[0] ?? (event.defaultPrevented ? 'nothing' : LEFT_TO_CANVAS);
}

// "server.py" and "example.org" both give an address and a possible file, and only the first is
// found on the disk. "a #1.md" exists under its full name, so its "#" is kept, while
// "page-without-place.html#part" is found only after the part is cut off. "[::1]:80/a" loses its
// port because 80 is the default for http.
test.for<[string, unknown]>([
  [' HTTP://Example.org/a b ', { url: 'http://example.org/a%20b' }],
  ['example.org/docs', { url: 'https://example.org/docs' }],
  ['example.org', { url: 'https://example.org/' }],
  ['server.py', { path: '/work/server.py' }],
  ['server.py#L9', { path: '/work/server.py' }],
  ['Makefile', { path: '/work/Makefile' }],
  ['https://server.py', { url: 'https://server.py/' }],
  ['localhost:3000', { url: 'http://localhost:3000/' }],
  ['[::1]:80/a', { url: 'http://[::1]/a' }],
  ['10.0.0.1:8080', { url: 'http://10.0.0.1:8080/' }],
  ['index.html', { path: '/work/index.html' }],
  ['./docs/plan.txt', { path: '/work/docs/plan.txt' }],
  ['2024/plan.md', { path: '/work/2024/plan.md' }],
  ['file:///work/a%20%231.md', { path: '/work/a #1.md' }],
  ['./gone.md', '找不到 HTML 文件：gone.md'],
  ['a #1.md', { path: '/work/a #1.md' }],
  ['page-without-place.html#part', { path: '/work/page-without-place.html' }],
  ['docs/../../a.md', REFUSED],
  ['/workshop/a.md', REFUSED],
  ['file:///etc/passwd', REFUSED],
  ['http://', REFUSED],
  ['mailto:a@example.org', LEFT_TO_CANVAS],
  ['#top', LEFT_TO_CANVAS],
  ['word', LEFT_TO_CANVAS],
])('the link %j gives %j', async ([link, outcome]) => {
  expect(await outcomeOf({ link })).toEqual(outcome);
});

// A record's path must be relative: "/work/a.html" is refused although it lies in the workspace,
// which a plain link may name in full.
test.for<[object, unknown]>([
  [{ type: 'url', url: 'https://example.org' }, { url: 'https://example.org/' }],
  [{ type: 'url', url: 'javascript:alert(1)' }, '请输入有效的 http 或 https 地址'],
  [{ type: 'html', path: 'site/a.HTM' }, { path: '/work/site/a.HTM' }],
  [{ type: 'html', path: 'gone.html' }, '找不到 HTML 文件：gone.html'],
  [{ type: 'html', path: '/work/a.html' }, REFUSED],
  [{ type: 'html', path: '../a.html' }, REFUSED],
  [{ type: 'html' }, REFUSED],
  [{ id: 'another', type: 'html', path: 'a.html' }, LEFT_TO_CANVAS],
])('the card of %j gives %j', async ([record, outcome]) => {
  const link = fieldsOf(record).url ?? `${HTML_CARD_LINK}w`;
  const card = { link, customData: { velmorWebpageId: 'w' } };
  // The record's own `id` replaces "w", so the card with "another" finds no record and the canvas
  // keeps the click.
  expect(await outcomeOf(card, [{ id: 'w', ...record } as BoardWebpage])).toEqual(outcome);
});

// A link that was really changed wins over the record. In the last row both texts decode to the
// same, so the record's address is opened and "%23" stays part of the query, where a bare "#"
// would end it.
test.for<[object, string, unknown]>([
  [{ type: 'html', path: 'a.html' }, 'b.html', { path: '/work/b.html' }],
  [{ type: 'url', url: 'https://a.example' }, 'https://b.example', { url: 'https://b.example/' }],
  // The canvas has decoded this one, and the user has not changed it.
  [{ type: 'url', url: 'https://a.example/?q=C%23' }, 'https://a.example/?q=C#', { url: 'https://a.example/?q=C%23' }],
])('the card of %j with the link %j gives %j', async ([record, link, outcome]) => {
  const card = { link, customData: { velmorWebpageId: 'w' } };
  expect(await outcomeOf(card, [{ id: 'w', ...record } as BoardWebpage])).toEqual(outcome);
});
