/*
 * Pins down three behaviours: spellings of one folder share a runtime id, an activation hides and
 * prunes other runtimes, and a local address that can't be shown gets a reason. The registry test
 * runs on a fake clock, so each step's age is exact.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { checkFileUrl } from './local-file-check.ts';
import { browserRuntimeId } from './runtime-id.ts';

// The ids are written out, so a change to the normalizing or the hash fails here. The second row
// trims and resolves to /home/user/project, the first row's folder.
test.each([
  ['/home/user/project', 'linux', 'rt_9dad1e4e08b0b11cbcd86025'],
  [' /home/user/./x/..//project/ ', 'darwin', 'rt_9dad1e4e08b0b11cbcd86025'],
  ['/', 'linux', 'rt_8a5edab282632443219e051e'],
  ['C:\\Work\\Site\\', 'win32', 'rt_eae0b657ca8cd5e07e4e00ce'],
  ['c:/work/site', 'win32', 'rt_eae0b657ca8cd5e07e4e00ce'],
] as const)('the runtime of %s on %s is %s', (folder, platform, id) => {
  expect(browserRuntimeId(folder, platform)).toBe(id);
});

test('an activation hides the previous runtime and removes those that have been empty for 30 minutes', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { registry, manager } = testBrowser('/with-tab');
  await manager.createTab();
  registry.ensure('/old');
  const setVisible = vi.spyOn(registry.activate('/active', 'ws_2').viewManager, 'setVisible');
  expect([registry.activate('/active/').workspaceId, setVisible.mock.calls]).toEqual(['ws_2', []]);
  // At the last activation /old is exactly 1,800,000 ms old and goes, while /younger is one
  // millisecond short and stays.
  vi.advanceTimersByTime(1);
  registry.ensure('/younger');
  vi.advanceTimersByTime(1_799_999);

  registry.activate('/new');
  expect(registry.list().map(({ directory }) => directory)).toEqual(['/with-tab', '/active', '/younger', '/new']);
  expect(setVisible.mock.calls).toEqual([[false]]);
  expect(() => registry.ensure(' ')).toThrow('Browser runtime directory is required');
  expect(registry.getByDirectory(' ')).toBeNull();
});

test('says why a local address cannot be shown', () => {
  const folder = testFolder(['a#b.html']);
  // The empty name joins to the folder itself.
  const urls = ['a#b.html', 'none', ''].map((name) => pathToFileURL(join(folder, name)).href);
  expect([...urls, 'FILE:///a%2Fb', 'https://example.test/'].map(checkFileUrl)).toEqual([
    null,
    `本地文件不存在: ${join(folder, 'none')}`,
    `本地路径不是文件: ${folder}`,
    '本地文件 URL 无效: FILE:///a%2Fb',
    null,
  ]);
});
