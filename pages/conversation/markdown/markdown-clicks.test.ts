/*
 * Clicks on detached or rendered links go through the real click handler, and the tests check what
 * comes out at the far end: an opened tab, a call to the host, a toast or a scroll. The host's
 * answers are replaced for each test that asks about files, so the path logic in between runs
 * unchanged. Results that depend on such an answer arrive later and are polled for, while web
 * addresses, "file:" addresses and places in the text are checked right after the click.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { handleMarkdownClick } from './markdown-clicks.ts';

test.each<[string, string | undefined]>([
  ['src/a.ts', '/w/src/a.ts'],
  ['src/a.ts#L10-L20', '/w/src/a.ts'],
  ['src/a.ts:10:5', '/w/src/a.ts'],
  ['b.ts:10-20', '/w/b.ts'],
  ['./src/../../w/./b.ts', '/w/b.ts'],
  ['notes%20%231.md', '/w/notes #1.md'],
  ['notes%20%231.md#top', '/w/notes #1.md'],
  ['gone.md#L1', undefined],
  ['gone.md:1', undefined],
])('a click on the link %s opens %s', async (address, path) => {
  // The whole path is tried before a place is cut off its end. "/w/notes #1.md#top" is not in the
  // list, so only "#top" goes and "/w/notes #1.md" opens. "/w/notes " is there to catch a cut at
  // the first "#".
  const files = ['/w/src/a.ts', '/w/b.ts', '/w/notes #1.md', '/w/notes '];
  installTestHost({
    'fileOps:infoBatch': (params) => {
      const { filePaths } = params as { filePaths: string[] };
      return success(Object.fromEntries(filePaths.map((each) => [each, files.includes(each)])));
    },
  });
  const opened = vi.fn();
  const stop = onWindowEvent('browser:open-url-in-tab', opened);
  const link = document.createElement('a');
  link.setAttribute('href', address);
  link.addEventListener('click', (event) =>
    handleMarkdownClick(event, { appMode: 'work', workingDir: '/w', refererList: [] }),
  );
  link.click();
  // The second click of a double click
  link.dispatchEvent(new MouseEvent('click', { detail: 2, cancelable: true }));
  if (path) await expect.poll(() => opened.mock.calls).toEqual([[{ path }]]);
  else await expect.poll(() => document.querySelector('.hud-toast')?.textContent).toBe('找不到文件：gone.md');
  // The second click has a detail of 2 and must not open the file again.
  expect(opened).toHaveBeenCalledTimes(path ? 1 : 0);
  stop();
});

// A "#" with a "/" somewhere after it belongs to a folder and becomes "%23", unless it follows
// ".html". The last "#top" has no "/" after it and stays a fragment.
test.each([
  ['file:///w/C#/Teil #2/plan.html#top', 'file:///w/C%23/Teil%20%232/plan.html#top'],
  ['file:///w/app.html#/about', 'file:///w/app.html#/about'],
  ['https://a.com/#/about', 'https://a.com/#/about'],
])('a click on the link %s opens the page %s', (address, url) => {
  const opened = vi.fn();
  onTestFinished(onWindowEvent('browser:open-url-in-tab', opened));
  const link = document.createElement('a');
  link.setAttribute('href', address);
  link.addEventListener('click', (event) =>
    handleMarkdownClick(event, { appMode: 'work', workingDir: '/w', refererList: [] }),
  );
  link.click();
  expect(opened.mock.calls).toEqual([[{ url }]]);
});

test('a click on the link to a folder shows it in the file manager', async () => {
  const host = installTestHost({
    'fileOps:infoBatch': () => success({}),
    'fileOps:info': () => success({ isDirectory: true }),
    revealInFinder: () => success(null),
  });
  const link = document.createElement('a');
  link.setAttribute('href', 'docs/');
  link.addEventListener('click', (event) =>
    handleMarkdownClick(event, { appMode: 'work', workingDir: '/w', refererList: [] }),
  );
  link.click();
  await expect.poll(() => host.got('revealInFinder')).toEqual([{ path: '/w/docs/' }]);
});

// "usage-1" matches no heading as a whole, so it is split into "usage" and 1, the index of the
// second heading with these letters.
test.each([
  ['#%E5%AE%89%E8%A3%85', '安装'],
  ['#1-getting-started', '1. Getting started!'],
  ['#usage', 'Usage'],
  ['#usage-1', '`usage`'],
  ['#options', '<a id=options></a>'],
  ['#opt-level', '<a name="opt-level"></a>'],
  ['#levels', '<a id="other"></a>Levels'],
  ['#gone', undefined],
])('a click on the link %s shows the place %s of the same text', (address, heading) => {
  const text = `<div class="markdown-view"><h2>安装</h2><h3>1. Getting started!</h3><h2>Usage</h2><h2>\`usage\`</h2>
    <p>&lt;a id=options&gt;&lt;/a&gt;</p><ul><li>Level<p>&lt;a name="opt-level"&gt;&lt;/a&gt;</p></li></ul>
    <h2>&lt;a id="other"&gt;&lt;/a&gt;Levels</h2></div>`;
  // The same text stands twice and the link is in the second copy, so a search of the whole page
  // would find the wrong heading.
  document.body.innerHTML = `${text}${text.replace('</div>', '<a>Link</a></div>')}`;
  const shown = vi.fn();
  Element.prototype.scrollIntoView = function scrollIntoView() {
    shown(this.textContent, this.closest('.markdown-view') === document.querySelectorAll('.markdown-view')[1]);
  };
  const link = document.querySelector('a');
  link?.setAttribute('href', address);
  link?.addEventListener('click', (event) =>
    handleMarkdownClick(event, { appMode: 'work', workingDir: '/w', refererList: [] }),
  );
  link?.click();
  expect(shown.mock.calls).toEqual(heading ? [[heading, true]] : []);
});
