/*
 * Tests the page tools in two ways: by running a single operation against a fake page, and by
 * sending calls through the whole service with a tab that the agent already holds. The second way
 * covers how the agent and the user share a page: when the agent is refused, what it is told, and
 * that it gets its answer even from a busy page.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { BrowserPageSession } from '../driving/page-session.ts';
import { tabKeyOf } from '../driving/tab-key.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { frameTree, testView } from '../testing/test-view.ts';
import { BrowserAutomationService } from './browser-tool-service.ts';
import { PAGE_TOOLS } from './page-tools.ts';

/**
 * What the service normally passes to an operation along with the page. Here each check lets
 * everything through, so a refusal in these tests comes from the tool itself.
 */
const ALLOWED = { decision: { site: null }, noteAddress: () => {}, assertAllowed() {}, async assertReplaceable() {} };
const NODES = [{ nodeId: '1', role: { value: 'heading' }, name: { value: 'Paid' } }];

test.each(['Runtime.enable', 'DOMSnapshot.captureSnapshot', 'Accessibility.getFullAXTree'])(
  'a wait for a text keeps its whole time while a slow server holds %s back',
  async (held) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const page = testView();
    page.debugger.sendCommand.mockImplementation(async (method) => {
      // Only the command under test hangs, for 20 of the 30 seconds that the wait may take. The
      // others answer at once.
      if (method === held) await new Promise((resolve) => setTimeout(resolve, 20_000));
      return { nodes: NODES, documents: [], strings: [], ...frameTree() };
    });
    const wait = await PAGE_TOOLS.get('browser_wait_for')?.({ text: 'Paid', timeoutMs: 30_000 }, () => '/site');
    const { signal } = new AbortController();
    const waiting = wait?.run({ page, session: new BrowserPageSession(page), signal, ...ALLOWED });
    // Both have to run together: the wait ends only if the fake clock moves while it is pending.
    // The text must be found once the 20 seconds are over, though the held command has used up
    // most of the limit.
    const [result] = await Promise.all([waiting, vi.advanceTimersByTimeAsync(20_000)]);
    expect(result).toMatchObject({ matched: true });
  },
);

test('a reload that would send a form again is refused, and the page stays', async () => {
  const reload = vi.fn();
  // Marks the page as the answer to a form, which is what makes the reload a repeated submission.
  const page = Object.assign(testView(), { reload, isFormAnswer: () => true });
  const { signal } = new AbortController();
  const operation = await PAGE_TOOLS.get('browser_reload')?.({}, () => '/site');
  const reloading = operation?.run({ page, session: new BrowserPageSession(page), signal, ...ALLOWED });
  await expect(reloading).rejects.toThrow('would send the form again');
  expect(reload).not.toHaveBeenCalled();
});

/** An agent that holds an empty page and has seen it, and what it can call there. */
async function agentInPage() {
  const { registry, coordinator, runtimeId, manager, questions } = testBrowser(import.meta.dirname);
  const service = new BrowserAutomationService(registry, coordinator);
  const tabId = (await manager.createTab({ isAiTab: true }))?.tabId ?? expect.fail('No tab');
  const page = Object.assign(testView(), { stop() {} });
  manager.registerSurfaceWebContents(tabId, page);
  // Claims the tab directly through the coordinator and skips browser_open, so that the test can
  // supply its own page. The client id has to match the one in the context below, or the handle
  // would be refused.
  const { pageHandle } = coordinator.claim(runtimeId, tabId, 'client', page);
  manager.markAgentTabActive(tabId);
  coordinator.sessions.get(tabKeyOf(runtimeId, tabId), page).knownSites.noteLook({}, 'about:');
  const context = { runtimeId, clientId: 'client', mcpClient: true };
  const call = (name: string, values: object = {}) =>
    service.callTool(context, { name, arguments: { pageHandle, ...values } });
  return { call, page, tab: manager.recordOf(tabId) ?? expect.fail('No record'), questions };
}

test.each([
  { asksToStay: true, isTyped: true, isRefused: true },
  { asksToStay: true, isEdited: true, isRefused: true },
  // Only the agent has written, or the user has only clicked.
  { asksToStay: true, isRefused: false },
  { asksToStay: false, isTyped: true, isRefused: false },
])('the agent replaces or closes a page, or is refused: %j', async (given) => {
  const { asksToStay, isRefused, isTyped = false, isEdited = false } = given;
  const { call, page, tab } = await agentInPage();
  tab.isEdited = isEdited;
  page.isTyped.mockReturnValue(isTyped);
  page.asksToStay.mockResolvedValue(asksToStay);
  Object.assign(page, { reload: () => page.tell('did-stop-loading') });
  // The order matters: closing comes last, as the tab is gone after it. When refused, each tool
  // must leave the page in place for the next one.
  for (const tool of ['browser_navigate', 'browser_reload', 'browser_close']) {
    const calling = call(tool, { url: 'https://example.com/' });
    const refusal = { code: 'USER_ACTIVE', suggestedAction: 'open_new_tab' };
    if (isRefused) await expect(calling).rejects.toMatchObject(refusal);
    else await calling;
  }
  // Of the three tools only the navigation loads an address, so one call is expected, and none at
  // all after a refusal.
  expect(page.loadUrl).toHaveBeenCalledTimes(isRefused ? 0 : 1);
  if (!isRefused) return;
  // The user has saved the text.
  page.asksToStay.mockResolvedValue(false);
  expect(await call('browser_close')).toEqual({ closed: true });
});

test('while a page waits for the answer of its user, the agent can neither use nor lead nor close it', async () => {
  const { call, page, questions } = await agentInPage();
  // A promise that never settles stands for a user who has not answered yet.
  questions.dialogs.showMessage.mockReturnValue(new Promise(() => {}));
  const asking = new AbortController();
  page.tell('question-asked', { text: 'Delete?', input: null, isAwaited: true, answer() {}, signal: asking.signal });
  for (const tool of ['browser_navigate', 'browser_reload', 'browser_click', 'browser_close']) {
    const calling = call(tool, { url: 'https://example.com/', ref: 'e1' });
    await expect(calling).rejects.toMatchObject({ code: 'USER_ACTIVE', message: expect.stringContaining('"Delete?"') });
  }
  // Aborting the signal withdraws the question. The tab must be free again at once, without an
  // answer from the user.
  asking.abort();
  expect(await call('browser_close')).toEqual({ closed: true });
});

test('the agent uses a page into which the user has typed, and is told what the page has asked meanwhile', async () => {
  const { call, page, questions } = await agentInPage();
  page.isTyped.mockReturnValue(true);
  page.asksToStay.mockResolvedValue(true);
  const answer = vi.fn();
  page.debugger.sendCommand.mockImplementation(async (_, params) => {
    // Only the key press sets off the two events. They arrive while the command is still running,
    // so their notices have to be part of the answer to that call.
    if (Object(params).type !== 'keyDown') return frameTree();
    page.tell('leave-asked', { answer });
    page.tell('question-asked', { text: 'Delete?', input: null, isAwaited: false, answer });
    return {};
  });
  const notices = [expect.stringContaining('has not been left'), expect.stringContaining('"Delete?"')];
  expect(await call('browser_press_key', { key: 'Enter' })).toEqual({ pressed: 'Enter', notices });
  // The request to leave is answered with false, so the page stays, and the question with null.
  // Checked before the second key press, which adds two more answers.
  expect(answer.mock.calls).toEqual([[false], [null]]);
  expect(questions.mayDiscardInput).not.toHaveBeenCalled();
  expect(await call('browser_press_key', { key: 'Escape' })).toMatchObject({ notices });

  // Where only the agent has written, its form is sent.
  page.isTyped.mockReturnValue(false);
  // The page still asks its user to stay, but nothing in it was typed by the user, so leaving is
  // now allowed.
  page.tell('leave-asked', { answer });
  expect(answer).toHaveBeenLastCalledWith(true);
});

test('an agent that presses a key in a page with text of its user gets its answer also when the page is busy', async () => {
  const { call, page } = await agentInPage();
  page.isTyped.mockReturnValue(true);
  // Evaluating script never returns, as in a page whose script is stuck, while other commands
  // work. The answer can then come only through the time limit in nextTurnOf.
  page.debugger.sendCommand.mockImplementation((method) =>
    method === 'Runtime.evaluate' ? new Promise(() => {}) : Promise.resolve(frameTree()),
  );
  expect(await call('browser_press_key', { key: 'Enter' })).toEqual({ pressed: 'Enter' });
  // Giving up on the busy page must not detach the debugger, which later calls on this tab need.
  expect(page.debugger.isAttached()).toBe(true);
});
