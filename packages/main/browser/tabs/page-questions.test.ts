/*
 * Drives a test browser through events that a fake page sends, and checks what reaches the event's
 * `answer` callback. `shownPage` registers the page as a tab's contents, so `page.tell` plays the
 * page while the mocks in `questions` play the user. The replies of those mocks must be set before
 * the event is told.
 */
import { expect, test, vi } from 'vitest';
import { testBrowser } from '../testing/test-browser.ts';
import { testView } from '../testing/test-view.ts';

/**
 * It is never aborted here. Sharing one signal lets the tests check that the event's own signal is
 * passed on to the question.
 */
const { signal } = new AbortController();

async function shownPage() {
  const { manager, questions, window } = testBrowser();
  const tabId = (await manager.createTab())?.tabId ?? expect.fail('No tab');
  const page = Object.assign(testView(), { url: 'https://shop.test/orders' });
  manager.registerSurfaceWebContents(tabId, page);
  // Handing the tab to the agent is left to the test, so that it can first try the page without
  // that.
  return { page, questions, window, giveToAgent: () => manager.markAgentTabActive(tabId) };
}

test.each([true, false])('a link, form or script leaves the page as the user decides: %s', async (agreed) => {
  const { page, questions, giveToAgent } = await shownPage();
  questions.mayDiscardInput.mockResolvedValue(agreed);
  const answer = vi.fn();
  page.tell('leave-asked', { answer, signal });
  // Also when the user clicks in a page that the agent still holds.
  giveToAgent();
  // The agent now holds the tab, so this marks the second request as coming from the user's own
  // action.
  page.isUserActing.mockReturnValue(true);
  page.tell('leave-asked', { answer, signal });
  // Polling is needed because the decision arrives through a promise. Two equal entries show that
  // both requests were put to the user and got the same result.
  await expect.poll(() => answer.mock.calls).toEqual([[agreed], [agreed]]);
  expect(questions.mayDiscardInput.mock.calls).toEqual([[signal], [signal]]);
});

// For a confirm, button 0 gives an empty string and button 1 gives null; a prompt gives the typed
// text, or null. The asker is the host with its port, as in `ads.test:81`, and a general word for
// `about:srcdoc`, which has no host.
test.each([
  { url: 'https://shop.test/orders', asker: 'shop.test', asked: 'confirm', button: 0, gets: '' },
  { url: 'https://ads.test:81/frame', asker: 'ads.test:81', asked: 'confirm', button: 1, gets: null },
  { url: 'https://ads.test:81/frame', asker: 'ads.test:81', asked: 'prompt', typed: 'b.txt', gets: 'b.txt' },
  { url: 'about:srcdoc', asker: '网页', asked: 'prompt', typed: null, gets: null, isHidden: true },
])('a page gets the answer of the user who has just pressed something there: %j', async (given) => {
  const { page, questions, window } = await shownPage();
  window.visible = !given.isHidden;
  questions.dialogs.showMessage.mockResolvedValue(given.button ?? 1);
  questions.dialogs.askText.mockResolvedValue(given.typed ?? null);
  const input = given.asked === 'prompt' ? 'a.txt' : null;
  const answer = vi.fn();
  page.tell('question-asked', { url: given.url, text: 'New name?', input, isAwaited: true, answer, signal });
  await expect.poll(() => answer.mock.calls).toEqual([[given.gets]]);
  const { showMessage, askText } = questions.dialogs;
  // A null `input` means a confirm, which uses `showMessage`; a prompt brings its default text and
  // uses `askText`.
  const [box] = (input === null ? showMessage : askText).mock.lastCall ?? expect.fail('Nobody was asked');
  expect(box).toMatchObject({ title: `${given.asker} 询问`, message: given.asker, detail: 'New name?', signal });
  // As its `window`, the main window would be covered, and with it the tab, which may have to be closed.
  expect(box).toMatchObject({ inFrontOf: given.isHidden ? undefined : window });
  expect(box).not.toHaveProperty('window');
});

test('a page that asks by itself gets "Cancel"', async () => {
  const { page, questions } = await shownPage();
  const answer = vi.fn();
  page.tell('question-asked', { text: 'Allow?', input: null, isAwaited: false, answer });
  // There is no polling here: the refusal must already be given when `tell` returns.
  expect(answer.mock.calls).toEqual([[null]]);
  expect(questions.dialogs.showMessage).not.toHaveBeenCalled();
});
