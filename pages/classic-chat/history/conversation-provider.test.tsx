/*
 * Runs the real provider against a stubbed host and reads it through its hook, to check which rows
 * it keeps when answers overlap. The races are set up with an answer held back until the test
 * gives it. Further tests follow the rows through a deletion and the retries through a failure.
 * State is read from `result.current` after each `act`, as older results are not updated.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { MemoryRouter } from 'react-router';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { UserProvider } from '../../shell/state/user-provider.tsx';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { ConversationProvider, useConversation } from './conversation-provider.tsx';

afterEach(cleanup);

/**
 * The only conversation on a page has the number of the page as its id, so a list of ids shows
 * which pages it holds and in what order.
 */
const pageWith = (conversationId: number) =>
  success({ items: [{ conversationId, question: '', createTime: 0 }], total: 3, hasMore: true });

const Providers = ({ children }: { children: ReactNode }) => (
  <MemoryRouter>
    <UserProvider>
      <ConversationProvider>{children}</ConversationProvider>
    </UserProvider>
  </MemoryRouter>
);

/** A list whose first page is loaded, and whose third one arrives late. */
async function listWithLateThirdPage() {
  const third = lateAnswer();
  installTestHost({
    getUserInfo: () => success({ userInfo: { phone: '13800138000' }, isVisitor: false }),
    getConversationList: (params) => {
      // The host receives the arguments of a request wrapped in `data`.
      const { page } = (params as { data: { page: number } }).data;
      return page === 3 ? third.handler() : pageWith(page);
    },
  });
  const { result } = renderHook(useConversation, { wrapper: Providers });
  const ids = () => result.current.conversationList.map(({ conversationId }) => conversationId);
  // The provider asks for page 1 by itself, so the tests begin only when it is there.
  await waitFor(() => expect(ids()).toEqual([1]));
  return { third, result, ids };
}

test('a page that arrives after the list was loaded anew is not appended, as those before it are gone', async () => {
  const { third, result, ids } = await listWithLateThirdPage();
  await act(() => result.current.loadMoreConversation({ page: 2 }));
  expect(ids()).toEqual([1, 2]);

  // Page 3 is asked for while the list holds 1 and 2, and would fit behind them. The reload then
  // cuts the list back to page 1 before page 3 arrives.
  const loading = result.current.loadMoreConversation({ page: 3 });
  await act(() => result.current.updateConversation({}));
  await act(async () => {
    third.give(pageWith(3));
    await loading;
  });
  // The page number has to go back as well, or the next scroll would skip page 2.
  expect([ids(), result.current.pagination.page]).toEqual([[1], 1]);
});

test('a page is appended only to the one before it, so that no conversation is shown twice or left out', async () => {
  const { third, result, ids } = await listWithLateThirdPage();
  const loadMore = (page: number) => result.current.loadMoreConversation({ page });
  // Both requests go out before either is answered, as when the user scrolls twice quickly, and
  // page 2 may appear only once.
  await act(() => Promise.all([loadMore(2), loadMore(2)]));
  expect(ids()).toEqual([1, 2]);

  // The user scrolls on while the list is loaded anew.
  const reloading = result.current.updateConversation({});
  // Sent after the reload has begun but before its answer, while the list still ends with page 2.
  const loading = loadMore(3);
  await act(() => reloading);
  await act(async () => {
    third.give(pageWith(3));
    await loading;
  });
  expect([ids(), result.current.pagination.page]).toEqual([[1], 1]);
});

test('a deletion takes out one row at once, and leaves the others and the place of the next page', async () => {
  // The ids run from 75 down to 1. With 30 on a page, that makes pages of 30, 30 and 15.
  let stored = Array.from({ length: 75 }, (_, index) => 75 - index);
  installTestHost({
    getUserInfo: () => success({ userInfo: { phone: '13800138000' }, isVisitor: false }),
    getConversationList: (params) => {
      const { page, pageSize } = (params as { data: { page: number; pageSize: number } }).data;
      // For page 2, `end` is 60 and the slice covers the positions 30 to 59.
      const end = page * pageSize;
      const items = stored.slice(end - pageSize, end).map((conversationId) => ({ conversationId }));
      return success({ items, total: stored.length, hasMore: end < stored.length });
    },
  });
  const { result } = renderHook(useConversation, { wrapper: Providers });
  const ids = () => result.current.conversationList.map(({ conversationId }) => conversationId);
  await waitFor(() => expect(ids()).toHaveLength(30));
  await act(() => result.current.loadMoreConversation({ page: 2 }));

  // The row goes from the host first, since `removeConversation` is called only after the cloud
  // has deleted it.
  stored = stored.filter((id) => id !== 20);
  let reloaded: Promise<unknown> | undefined;
  // This `act` is synchronous, so the check after it sees the list before the reload has been
  // answered.
  act(() => {
    reloaded = result.current.removeConversation(20);
  });
  expect(ids()).toEqual(stored.slice(0, 59));
  await act(async () => reloaded);
  // Id 15 has moved from the start of page 3 to the end of page 2. Without the reload, the list
  // would stay at 59 rows and page 3 would begin with 14, so 15 would be missing.
  expect(ids()).toEqual(stored.slice(0, 60));
  await act(() => result.current.loadMoreConversation({ page: result.current.pagination.page + 1 }));
  expect(ids()).toEqual(stored);
});

test('a failed list is asked for again, ever more rarely and without further toasts, until it arrives', async () => {
  // Only these two are replaced; promises and the clock stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  let away = true;
  const host = installTestHost({
    getUserInfo: () => success({ userInfo: { phone: '13800138000' }, isVisitor: false }),
    getConversationList: () => (away ? failure('Offline') : pageWith(1)),
  });
  const { result } = renderHook(useConversation, { wrapper: Providers });
  const asked = () => host.got('getConversationList').length;
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await pass(0);
  expect([asked(), result.current.loadFailed, toasts()]).toEqual([1, true, ['Offline']]);
  await pass(2000);
  expect([asked(), toasts()]).toEqual([1, []]);
  // Completes the first wait of 3000 ms and so triggers the second request. The next wait is twice
  // as long: after 5999 ms there is still no third request, and one more millisecond brings it.
  await pass(1000);
  await pass(5999);
  expect(asked()).toBe(2);
  away = false;
  await pass(1);
  expect([asked(), result.current.loadFailed, result.current.conversationList.length]).toEqual([3, false, 1]);
  // A long time without a further request shows that success has ended the retries.
  await pass(100_000);
  expect([asked(), toasts()]).toEqual([3, []]);
});
