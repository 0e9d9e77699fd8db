/*
 * Runs the data dialog against a test host with a given inventory and cleanup reply. The tests
 * press the visible buttons, then compare the requests the host received and the toasts shown.
 * They cover disabled buttons, a failed clearing and both ways back from the final question.
 */
import { cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it } from 'vitest';
import { failure, installTestHost, success, toasts } from '../../shell/testing/test-host.ts';
import { DataManagementModal } from './data-management.tsx';

const entry = (name: string, category: string) => ({ name, category, description: name, sizeBytes: 1024 });
const LOGIN = entry('userInfo.json', 'needs-confirm');
/**
 * Its full size is 81 MB, of which 1024 bytes are cache. The two differ widely so that a mix-up
 * would show in the totals.
 */
const AGENT_DATA = { ...entry('zarn', 'auto-safe'), sizeBytes: 81 * 1024 * 1024, cacheBytes: 1024 };
const INVENTORY = [AGENT_DATA, entry('workspaces', 'auto-safe'), LOGIN];

afterEach(cleanup);

/**
 * Without `reply` the cleanup request answers undefined, which is enough for tests that never
 * delete.
 */
function open(inventory: unknown[], reply?: unknown) {
  const host = installTestHost({
    'app:get-cleanup-inventory': () => success(inventory),
    'app:cleanup-data': () => reply,
  });
  render(<DataManagementModal open onClose={() => {}} />);
  return host;
}

/**
 * Waits for the inventory to load. The selector skips other elements with the same text, such as a
 * title.
 */
const button = async (text: string) => (await screen.findByText(text, { selector: 'button' })) as HTMLButtonElement;
const press = async (text: string) => userEvent.click(await button(text));

it.each([
  [[], [true, true]],
  [[LOGIN], [true, false]],
])('disables the buttons that have nothing to delete of %j', async (inventory, disabled) => {
  // The login entry alone is no cache, so clearing stays disabled while the full reset is
  // possible.
  open(inventory);
  expect([(await button('清除缓存')).disabled, (await button('完全重置并退出')).disabled]).toEqual(disabled);
  screen.getByText('暂无缓存数据');
});

it.each([
  [success(['zarn', 'workspaces'].map((name) => ({ name, success: false }))), '部分清理失败：zarn, workspaces'],
  [failure('down'), '清理失败'],
])('says that clearing has failed after %j, and loads the list again', async (reply, message) => {
  const host = open(INVENTORY, reply);
  await press('清除缓存');
  // 1024 bytes of cache from `zarn` and 1024 from `workspaces` make 2 KB. The login entry is not
  // counted.
  screen.getByText('将清除以下数据（共 2 KB）：');
  await press('清除');
  // The first request comes from opening the dialog, the second from the reload after clearing.
  await waitFor(() => expect(host.got('app:get-cleanup-inventory')).toHaveLength(2));
  expect(host.got('app:cleanup-data')).toEqual([{ targets: ['zarn', 'workspaces'], quitAfter: false }]);
  expect(toasts()).toEqual([message]);
});

it('returns to the first question when the final one is cancelled or the reset fails', async () => {
  const host = open(INVENTORY, failure('down'));
  await press('完全重置并退出');
  await press('确认重置');
  // Both open questions have a cancel button, so the search is limited to the row of the final
  // one.
  await userEvent.click(within((await button('删除并退出')).parentElement as HTMLElement).getByText('取消'));
  expect(host.got('app:cleanup-data')).toEqual([]);

  await press('确认重置');
  await press('删除并退出');
  await waitFor(() => expect(screen.queryByText('最后确认')).toBeNull());
  expect(host.got('app:cleanup-data')).toEqual([{ targets: INVENTORY.map(({ name }) => name), quitAfter: true }]);
  expect(toasts()).toEqual(['重置失败']);
  // The first question must still be there for another try.
  await button('确认重置');
});
