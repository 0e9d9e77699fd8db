/*
 * Drives the rendered history by touch, scrolling, menu and keys, and checks what reaches its
 * source, the host and the router. Most tests use `showHistory`, whose source is made of mocks and
 * never changes its rows, so their calls are what counts. One test uses the real provider instead,
 * to see that a new name outlives the list. The last one calls the grouping by date directly.
 */
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { createMemoryRouter, MemoryRouter, RouterProvider } from 'react-router';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { UserProvider } from '../../shell/state/user-provider.tsx';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { groupChatHistory } from '../model/history-groups.ts';
import { ConversationHistory } from './conversation-history.tsx';
import { ConversationProvider, useConversation } from './conversation-provider.tsx';

afterEach(cleanup);

/**
 * The source claims to have loaded page 2 with more to come, so the next page asked for has to be
 * 3. The router starts at the conversation's own path, which makes row 7 the open one.
 */
function showHistory(stubObserver = stubResizeObserver, question = 'Trip') {
  stubObserver();
  const source = {
    conversationList: [{ conversationId: 7, question, createTime: Date.now() }],
    pagination: { page: 2, pageSize: 20, hasMore: true },
    loadFailed: false,
    updateConversation: vi.fn(async (): Promise<unknown> => null),
    loadMoreConversation: vi.fn(async (): Promise<unknown> => null),
    retitleConversation: vi.fn(),
    removeConversation: vi.fn(async (): Promise<unknown> => null),
  };
  const element = <ConversationHistory source={source} />;
  const router = createMemoryRouter([{ path: '*', element }], { initialEntries: ['/chat/7'] });
  render(
    <KitProvider>
      <RouterProvider router={router} />
    </KitProvider>,
  );
  // The scrolling element has no role or text of its own, so it is found as the parent of the
  // section around the title. The pattern matches the start alone, because a long title is cut.
  const list = screen.getByText(/^Trip/).closest('section')?.parentElement as HTMLElement;
  const pull = (pixels: number) => {
    fireEvent.touchStart(list, { touches: [{ clientY: 0 }] });
    fireEvent.touchMove(list, { touches: [{ clientY: pixels }] });
    fireEvent.touchEnd(list);
  };
  return { source, router, list, pull };
}

/** As in the sidebar, which shows the history in chat mode alone. */
function HistoryOfProvider({ chatMode }: { chatMode: boolean }) {
  const source = useConversation();
  return chatMode && <ConversationHistory source={source} />;
}

/**
 * Works only while a single row is shown, and not while its name is being edited, as the menu
 * button is absent then.
 */
async function choose(item: string) {
  await userEvent.click(screen.getByTitle('更多操作'));
  fireEvent.click(await screen.findByText(item));
}

test('a long pull refreshes the list, its end loads the next page, and only one of them runs at a time', async () => {
  const { source, list, pull } = showHistory();
  // Holds the refresh open until `give` is called, so that the scroll below falls into the middle
  // of it.
  const refreshed = lateAnswer();
  source.updateConversation.mockImplementation(refreshed.handler);
  // 60 pixels are too short a pull to refresh, and 130 are enough.
  pull(60);
  expect(source.updateConversation).not.toHaveBeenCalled();
  pull(130);
  screen.getByText('刷新中...');
  // The end of the list counts as near here, so only the running refresh keeps the next page from
  // being loaded.
  fireEvent.scroll(list);
  expect(source.loadMoreConversation).not.toHaveBeenCalled();

  await act(async () => refreshed.give(null));
  fireEvent.scroll(list);
  // The next page is still loading during this pull, which therefore must not add a second refresh
  // to the calls checked below.
  pull(400);
  expect(source.loadMoreConversation.mock.calls).toEqual([[{ page: 3 }]]);
  expect(source.updateConversation.mock.calls).toEqual([[{ page: 1, pageSize: 20 }]]);
});

test('a list whose end is near loads the next page by itself, and a failure is not repeated', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  // With 900 visible and nothing scrolled, 1001 leaves 101 pixels below the view, one more than
  // the limit of 100. The 1000 set later leaves exactly 100, which counts as near.
  const scrollHeight = vi.spyOn(Element.prototype, 'scrollHeight', 'get').mockReturnValue(1001);
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(900);
  // Reports as soon as an element is observed, so that the list measures itself without a real
  // layout.
  const reportAtOnce = () =>
    vi.stubGlobal(
      'ResizeObserver',
      class {
        constructor(private readonly report: (entries: unknown[]) => void) {}
        observe() {
          this.report([]);
        }
        unobserve() {}
        disconnect() {}
      },
    );
  expect(showHistory(reportAtOnce).source.loadMoreConversation).not.toHaveBeenCalled();
  cleanup();

  scrollHeight.mockReturnValue(1000);
  const { source } = showHistory(reportAtOnce);
  // Lets the request settle. It brings no rows, so the end is as near as before, and a list that
  // simply asked again would show a second call.
  await act(async () => {});
  expect(source.loadMoreConversation.mock.calls).toEqual([[{ page: 3 }]]);
});

test('an empty name changes nothing, a refused one keeps its field open, and deleting the open conversation leads home', async () => {
  // The first request is refused and the later ones succeed: Enter meets the refusal, and leaving
  // the field then saves the name.
  const renameConversation = vi.fn().mockReturnValueOnce(failure('Offline')).mockReturnValue(success());
  installTestHost({ renameConversation, deleteConversation: () => success() });
  const { source, router } = showHistory();
  await choose('重命名');
  const emptied = await screen.findByDisplayValue('Trip');
  // A lone space is trimmed to nothing, which closes the field without a request.
  fireEvent.change(emptied, { target: { value: ' ' } });
  await act(async () => fireEvent.keyDown(emptied, { key: 'Enter' }));
  screen.getByText('Trip');
  expect(renameConversation).not.toHaveBeenCalled();

  await choose('重命名');
  const field = await screen.findByDisplayValue('Trip');
  fireEvent.change(field, { target: { value: '旅行' } });
  // This Enter only confirms a word in an input method, as when typing Chinese, and must not save
  // the name.
  fireEvent.keyDown(field, { key: 'Enter', isComposing: true });
  expect(renameConversation).not.toHaveBeenCalled();
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }));
  // After the refusal the field is still there with the typed name, so nothing has to be entered
  // again.
  screen.getByDisplayValue('旅行');
  await act(async () => fireEvent.blur(field));
  expect(renameConversation).toHaveBeenLastCalledWith({ conversationId: 7, question: '旅行' });
  expect(source.retitleConversation.mock.calls).toEqual([[7, '旅行']]);

  await choose('删除');
  within(await screen.findByRole('dialog')).getByText('Trip');
  fireEvent.click(screen.getByText('确认'));
  await waitFor(() => expect(router.state.location.pathname).toBe('/'));
  expect(source.removeConversation.mock.calls).toEqual([[7]]);
});

test('a whole document as the first question is cut to a title, which a rename without a change keeps', async () => {
  const renameConversation = vi.fn(() => success());
  installTestHost({ renameConversation });
  // Each emoji takes two code units. 'Trip ' fills 5 of the 200, so the cut falls after 97 whole
  // emoji and one half; the half is dropped, which leaves 199.
  const { list } = showHistory(undefined, `Trip ${'😀'.repeat(500_000)}`);
  expect(list.innerHTML.length).toBeLessThan(5000);
  // With the `u` flag, this matches only halves that stand alone, not those of a whole emoji.
  expect(list.textContent).not.toMatch(/\p{Surrogate}/u);
  await choose('重命名');
  const field = screen.getByRole<HTMLInputElement>('textbox');
  expect(field.value.length).toBeLessThan(300);
  // The field holds the cut title. Saving it unchanged would replace the whole question with its
  // beginning.
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }));
  expect(renameConversation).not.toHaveBeenCalled();
});

test('a renamed conversation still has its new name when the user returns from work mode', async () => {
  stubResizeObserver();
  const items = [{ conversationId: 7, question: 'Trip', createTime: Date.now() }];
  // The host goes on answering with the old name 'Trip', so the new one can come only from what
  // the provider has kept.
  installTestHost({
    getUserInfo: () => success({ userInfo: { phone: '13800138000' }, isVisitor: false }),
    getConversationList: () => success({ items, total: 1, hasMore: false }),
    renameConversation: () => success(),
  });
  const sidebar = (chatMode: boolean) => (
    <KitProvider>
      <MemoryRouter>
        <UserProvider>
          <ConversationProvider>
            <HistoryOfProvider chatMode={chatMode} />
          </ConversationProvider>
        </UserProvider>
      </MemoryRouter>
    </KitProvider>
  );
  const { rerender } = render(sidebar(true));
  await screen.findByText('Trip');
  await choose('重命名');
  const field = await screen.findByDisplayValue('Trip');
  fireEvent.change(field, { target: { value: '旅行' } });
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }));
  screen.getByText('旅行');
  // Takes the list away while the provider around it stays mounted, as on a switch to work mode.
  rerender(sidebar(false));
  rerender(sidebar(true));
  screen.getByText('旅行');
});

test('a lost connection is reported, and a conversation keeps its place', async () => {
  installTestHost({ renameConversation: () => failure(''), deleteConversation: () => failure('') });
  const { source } = showHistory();
  await choose('重命名');
  const field = await screen.findByDisplayValue('Trip');
  fireEvent.change(field, { target: { value: '旅行' } });
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }));
  expect(toasts()).toEqual(['请求失败']);
  // Removes the first toast by hand, so that the check further down sees only the one of the
  // deletion.
  document.querySelector('.hud-toast')?.remove();
  // Closes the field, because the row has no menu while it is renamed.
  fireEvent.keyDown(field, { key: 'Escape' });

  await choose('删除');
  fireEvent.click(await screen.findByText('确认'));
  await waitFor(() => expect(toasts()).toEqual(['请求失败']));
  // The dialog shows the title as well, so the search is limited to the row's link.
  screen.getByText('Trip', { selector: 'a *' });
  expect(source.removeConversation).not.toHaveBeenCalled();
});

// The pairs sit at the edges of the groups: 27 days are still three weeks and 28 are four. A time
// that is not a number belongs to no group, so the row is left out.
test.each([
  [0, 'today'],
  [1, 'yesterday'],
  [6, 'daysAgo6'],
  [13, 'lastWeek'],
  [27, 'weeksAgo3'],
  [28, 'weeksAgo4'],
  [30, 'lastMonth'],
  [Number.NaN, undefined],
])('a conversation of %s calendar days ago is listed under %s', (days, key) => {
  // The item is from 23:00 and the present is 1:00, so one day ago means just two hours earlier,
  // yet it counts as yesterday. Days below 1 roll back into March.
  const item = { conversationId: 1, question: '', createTime: new Date(2025, 3, 10 - days, 23).getTime() };
  const groups = groupChatHistory([item], new Date(2025, 3, 10, 1).getTime());
  expect(groups.find(({ items }) => items.length > 0)?.key).toBe(key);
});
