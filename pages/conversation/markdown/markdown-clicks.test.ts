import { expect, test, vi } from 'vitest';
import { onWindowEvent } from '../../shell/base/window-events.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { handleMarkdownClick } from './markdown-clicks.ts';

test.each([
  ['src/a.ts', '/w/src/a.ts'],
  ['src/a.ts#L10-L20', '/w/src/a.ts'],
  ['notes%20%231.md', '/w/notes #1.md'],
  ['notes%20%231.md#top', '/w/notes #1.md'],
])('a click on the link %s opens %s', async (address, path) => {
  const files = ['/w/src/a.ts', '/w/notes #1.md', '/w/notes '];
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
  await expect.poll(() => opened.mock.calls).toEqual([[{ path }]]);
  stop();
});
