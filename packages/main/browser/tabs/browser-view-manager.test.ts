/*
 * Checks how the tab manager of one runtime opens, shares out, shows and closes tabs, and what it
 * reports to the window. Each case builds a fresh set of doubles, opens tabs, and gives them pages
 * through `registerSurfaceWebContents` where a page matters. The agent's life is played by
 * `markAgentTabActive`, `noteSession` and the `running` set, from which the manager reads whether
 * a run still goes on. Results are read back as the ids in creation order, the events sent to the
 * window and the calls recorded on the page doubles. Order matters throughout: a run has to leave
 * `running` before `deliverResults` or a new tab can treat its pages as finished.
 */
import type { WindowRequest } from '@velmor/desktop-shell';
import { until } from '@velmor/shared/testing/until';
import { expect, test, vi } from 'vitest';
import { preventable } from '../../core/testing/test-window.ts';
import { tabKeyOf } from '../driving/tab-key.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { testView } from '../testing/test-view.ts';
import type { BrowserViewManager } from './browser-view-manager.ts';

/**
 * Each call gives separate tabs and state, so a case can hold two managers side by side without
 * one counting towards the other's limit.
 */
function setUp() {
  const browser = testBrowser();
  const { manager } = browser;
  // A refused tab becomes an empty string instead of null, so that cases can compare ids directly.
  // The manager finds no record for that id, so marking a refused tab does nothing.
  const create = async (options: Parameters<BrowserViewManager['createTab']>[0] = {}) =>
    (await manager.createTab(options))?.tabId ?? '';
  const ids = () => manager.listTabs().map(({ id }) => id);
  return { ...browser, create, ids };
}

test('at the limit an agent tab replaces the oldest user tab, then a finished one, and then is refused', async () => {
  const { manager, create, ids } = setUp();
  const agentTab = () => create({ isAiTab: true, presentation: 'panel' });
  // The six start in the same tick. `createTab` waits for nothing before it adds a tab as long as
  // there is room, so each of them already counts for the next.
  const busy = await Promise.all(Array.from({ length: 6 }, agentTab));
  const finished = await agentTab();
  manager.markAgentTabDone(finished);
  // Six busy tabs, one finished and this one make eight, which is the limit. The next user tab is
  // refused, although a finished tab is there: it has the `panel` presentation, so it is a result
  // for the user.
  await create({ sessionId: 'other' });
  expect(await create()).toBe('');

  const first = await agentTab();
  expect(ids()).toEqual([...busy, finished, first]);
  const second = await agentTab();
  expect(ids()).toEqual([...busy, first, second]);
  expect(await agentTab()).toBe('');
});

test('at the limit a user tab replaces a page that the agent has finished with, unless it is shown or holds typed text', async () => {
  const { manager, create, ids } = setUp();
  const result = await create({ isAiTab: true, sessionId: 'a', presentation: 'panel' });
  const work = [];
  // Each work tab has a different session. The one in session `a` comes after a panel of the same
  // session, which is not work and stays.
  for (const sessionId of ['a', 'b', 'c', 'd']) work.push(await create({ isAiTab: true, sessionId }));
  for (const id of [result, ...work]) manager.markAgentTabDone(id);
  // Four work tabs split into one to show, one with typed text and two that nothing protects.
  const [shown = '', form = '', ...hidden] = work;
  manager.switchTab(shown);
  const page = testView();
  manager.registerSurfaceWebContents(form, page);
  page.isTyped.mockReturnValue(true);
  const kept = [result, shown, form];
  // Five agent tabs and three user tabs fill the eight places without closing anything.
  for (let count = 0; count < 3; count += 1) kept.push(await create({ sessionId: 'd' }));

  // Two hidden tabs mean two replacements. After them only protected pages and the user's own tabs
  // are left, so the request that follows has nothing to replace.
  for (const _ of hidden) kept.push(await create({ sessionId: 'd' }));
  expect(ids()).toEqual(kept);
  expect(await create({ sessionId: 'd' })).toBe('');
});

test('the agent closes its own finished work before a page of the user, and never one with typed text', async () => {
  const { manager, create, ids, running } = setUp();
  /** Each in a session of its own, which no page follows. */
  const agentTab = async (session: string, presentation: 'automation' | 'panel' = 'automation') => {
    const tabId = await create({ isAiTab: true, sessionId: null, activate: false, presentation });
    manager.markAgentTabActive(tabId);
    // With `sessionId: null` the tab has no session at first. Noting the session records who
    // opened it, and binds it at once only for a panel.
    manager.noteSession(tabId, { sessionId: session });
    running.add(session);
    return tabId;
  };
  const [typed, shown, read] = [await create(), await create(), await create()];
  const form = testView();
  manager.registerSurfaceWebContents(typed, form);
  form.isTyped.mockReturnValue(true);
  manager.switchTab(shown);
  const [result, waiting] = [await agentTab('result', 'panel'), await agentTab('waiting')];
  // Resting ends the agent's control, but the session still runs, so the tab does not count as
  // finished and has to survive.
  manager.markAgentTabResting(waiting);
  const [done, alsoDone, working] = [await agentTab('done'), await agentTab('also done'), await agentTab('working')];
  // Nobody marks these tabs as done. They become finished because the session that opened them is
  // no longer running.
  for (const session of ['result', 'done', 'also done']) running.delete(session);

  const closed: string[] = [];
  // Eight tabs are open, so each new one costs an old one. Five can go. The sixth attempt finds
  // the typed page, two unfinished tabs and five new busy ones, and closes nothing.
  for (let count = 0; count < 6; count += 1) {
    const before = ids();
    await agentTab(`new ${count}`);
    // The ids are compared with those from before the attempt, so the new tab itself does not
    // appear and the order of closing is kept.
    closed.push(...before.filter((id) => !ids().includes(id)));
  }
  expect(closed).toEqual([done, alsoDone, read, result, shown]);
  expect(ids()).toEqual(expect.arrayContaining([typed, waiting, working]));

  const other = setUp();
  const forms = await Promise.all(Array.from({ length: 8 }, () => other.create()));
  for (const id of forms) {
    const view = testView();
    other.manager.registerSurfaceWebContents(id, view);
    // A drawing, of which only its page knows that it is not saved.
    if (id === forms[0]) view.asksToStay.mockResolvedValue(true);
    else view.isTyped.mockReturnValue(true);
  }
  // Seven pages hold typed text. The first does not, so it can be picked, but it asks to stay. The
  // manager then sets it aside for this attempt; otherwise the loop would pick it again without
  // end.
  expect(await other.create({ isAiTab: true })).toBe('');
  expect(other.ids()).toEqual(forms);
});

test('at the limit the agent closes the pages that it has left in an earlier run, except those that it goes on with', async () => {
  const { manager, create, ids, running } = setUp();
  const agentTab = async (sessionId: string) => {
    const tabId = await create({ isAiTab: true, sessionId: null, activate: false });
    if (!tabId) return tabId;
    manager.markAgentTabActive(tabId);
    manager.noteSession(tabId, { sessionId });
    return tabId;
  };
  // Both sessions have to run while their tabs open. Otherwise `noteSession` would see earlier
  // tabs of the same session as finished and could close them.
  for (const sessionId of ['a', 'b']) running.add(sessionId);
  const read = await create({ activate: false });
  const [form = '', ...left] = [await agentTab('a'), await agentTab('a'), await agentTab('a'), await agentTab('a')];
  const done = await agentTab('b');
  running.clear();
  // With no session running, this marks each agent tab as left. The mark outlives the end of the
  // run, and it is what tells these tabs from new ones later.
  manager.deliverResults();
  running.add('a');
  // Session `a` runs again, so its four tabs no longer count as finished, yet this second call
  // does not take the mark of being left from them.
  manager.deliverResults();
  // The user has answered a question of the agent about it.
  manager.markAgentTabActive(form);

  // Six tabs were open, so these two reach the limit of eight and nothing has to close yet.
  const added = [await agentTab('a'), await agentTab('a')];
  expect(ids()).toEqual([read, form, ...left, done, ...added]);
  const closed: string[] = [];
  // Runs until a tab is refused. Five old tabs give way: the finished one of `b`, three left ones,
  // then the user's page. The tab taken up again and seven new ones remain.
  for (let before = ids(); ; before = ids()) {
    const tabId = await agentTab('a');
    if (!tabId) break;
    added.push(tabId);
    closed.push(...before.filter((id) => !ids().includes(id)));
  }
  expect(closed).toEqual([done, ...left, read]);
  expect(ids()).toEqual([form, ...added]);
});

test('at the end of its run the agent hands over its pages for the user, also one that it has not used for a while', async () => {
  const { manager, create, running } = setUp();
  running.add('a');
  const open = async (presentation: 'automation' | 'panel') => {
    const tabId = await create({ isAiTab: true, sessionId: null, activate: false, presentation });
    const page = testView();
    manager.registerSurfaceWebContents(tabId, page);
    // This confines the page to the agent. `deliverResults` hands over confined panels only, and
    // the handover lifts the confinement, so a second call would not give the same page twice.
    manager.markAgentTabActive(tabId);
    manager.noteSession(tabId, { sessionId: 'a' });
    return { tabId, page };
  };
  const [result, early, work] = [await open('panel'), await open('panel'), await open('automation')];
  const given = () => [result, early, work].map(({ page }) => page.giveToUser.mock.calls.length);
  // The tab loses the agent's control but stays confined, since its run goes on. That is how it
  // can still be handed over at the end.
  manager.markAgentTabResting(early.tabId);
  manager.deliverResults();
  expect(given()).toEqual([0, 0, 0]);
  running.delete('a');
  manager.deliverResults();
  // Ending the work in an `automation` tab does not call `giveToUser`, so its count stays at zero
  // even when it is marked directly.
  manager.markAgentTabDone(work.tabId);
  expect(given()).toEqual([1, 1, 0]);
});

test('the pages of one tab, of one session or of all tabs are asked whether their user should stay', async () => {
  const { manager, create } = setUp();
  const [quiet, warning] = [await create({ sessionId: 'a' }), await create({ sessionId: 'b' })];
  manager.registerSurfaceWebContents(quiet, testView());
  const page = testView();
  page.asksToStay.mockResolvedValue(true);
  manager.registerSurfaceWebContents(warning, page);
  // The two filters are independent, and an empty object sets neither, so the last question covers
  // both tabs. One page that asks to stay is enough for a yes.
  const places = [{ tabId: quiet }, { tabId: warning }, { sessionId: 'a' }, { sessionId: 'b' }, {}];
  const answers = await Promise.all(places.map((where) => manager.asksToStay(where)));
  expect(answers).toEqual([false, true, false, true, true]);
});

test("a sub-agent's result belongs to the session above it, and to the user when both have ended", async () => {
  const { manager, create, running, events } = setUp();
  const tabId = await create({ isAiTab: true, sessionId: null, activate: false, presentation: 'panel' });
  manager.markAgentTabActive(tabId);
  for (const session of ['root', 'sub']) running.add(session);
  // No session is shown, so nobody watches `sub` and the panel is bound to `root`. If `sub` were
  // the shown session, the tab would go there instead.
  manager.noteSession(tabId, { sessionId: 'sub', rootSessionId: 'root' });
  expect(manager.getTabSummary(tabId)).toMatchObject({ sessionId: 'root', agentControlled: true });

  // The tab is finished now, as its opener `sub` has stopped, but it belongs to `root`, which may
  // still use the page. Control therefore ends only after the second removal.
  running.delete('sub');
  manager.deliverResults();
  expect(manager.getTabSummary(tabId)).toMatchObject({ agentControlled: true });
  running.delete('root');
  manager.deliverResults();
  expect(events().at(-1)).toMatchObject({ type: 'agent-control-ended', sessionId: 'root', tabId });
});

test('the work tabs of a run that has ended do not cover its result when the user comes back', async () => {
  const { manager, create, running, events } = setUp();
  running.add('a');
  const agentTab = async (presentation: 'automation' | 'panel') => {
    const tabId = await create({ isAiTab: true, sessionId: null, activate: false, presentation });
    manager.markAgentTabActive(tabId);
    manager.noteSession(tabId, { sessionId: 'a' });
    return tabId;
  };
  const [result, early, late] = [await agentTab('panel'), await agentTab('automation'), await agentTab('automation')];
  // During the run a work tab that gets bound does become the session's shown tab. The same call
  // after the run, for `late`, must not do that.
  manager.bindTabToSession(early, 'a');
  expect(manager.getActiveTabId('a')).toBe(early);
  // The user goes back to the result, which makes it the tab that the session remembers.
  manager.switchTab(result, 'a');

  running.delete('a');
  manager.deliverResults();
  manager.activateSession('a');
  // The tab is finished, is no panel, and the session already remembers a tab. With all three true
  // it is bound without being shown, and the event says so to the window.
  manager.bindTabToSession(late, 'a');
  expect(manager.getActiveTabId('a')).toBe(result);
  expect(events().at(-1)).toMatchObject({ type: 'tab-session-bound', tabId: late, payload: { isActive: false } });
});

test('the window gets no more than the beginning of a very long address, which a reload loads whole', async () => {
  const { manager, create, events } = setUp();
  const tabId = await create();
  const view = testView();
  manager.registerSurfaceWebContents(tabId, view);
  // The address has 1,900,015 characters. The window gets the first 32,000: the 15 of the origin
  // with its slash, and 31,985 of the filling.
  const url = `https://a.test/${'x'.repeat(1_900_000)}`;
  view.tell('did-navigate-in-page', { url });
  const shown = { url: url.slice(0, 32_000) };
  expect([events().at(-1)?.payload, manager.getTabSummary(tabId)]).toMatchObject([shown, shown]);
  // The record keeps the full address while events and summaries carry the cut one. A new page for
  // the same tab shows this, because it is filled from the record.
  view.destroy();
  const next = testView();
  manager.registerSurfaceWebContents(tabId, next);
  expect(next.loadUrl.mock.lastCall?.[0]).toBe(url);
});

test("the end of a task also ends the work in the session's earlier tabs, except those that the agent still holds", async () => {
  const { manager, create, ids } = setUp();
  const work: string[] = [];
  for (let turn = 0; turn < 8; turn += 1) {
    const tabId = await create({ isAiTab: true, sessionId: null, activate: false });
    manager.markAgentTabActive(tabId);
    // The new tab is not bound yet, so this still reaches the tab of the turn before and marks it
    // as in use again. The end of the task has to undo that.
    manager.aiTaskStart('a');
    manager.bindTabToSession(tabId, 'a');
    manager.aiTaskEnd('a');
    work.push(tabId);
  }
  // The gap skips the second tab, the one expected to close: the first is held again, which makes
  // the second the oldest finished one.
  const [first = '', , ...others] = work;
  manager.markAgentTabActive(first);
  // Ends the newest tab and goes through the session's other agent tabs, but passes over the first
  // because the agent controls it. Without that pass only the eighth turn's tab would count as
  // finished.
  manager.aiTaskEnd('a');
  const added = await create({ isAiTab: true, sessionId: null, activate: false });
  expect(ids()).toEqual([first, ...others, added]);
});

test("a new agent tab closes its session's finished work tabs, except the newest", async () => {
  const { manager, create, ids } = setUp();
  // Agent tabs created without naming a session inherit the shown one, so the two that follow
  // belong to `a`.
  manager.activateSession('a');
  const [older, newer] = [await create({ isAiTab: true }), await create({ isAiTab: true })];
  const kept = [
    await create({ isAiTab: true, presentation: 'panel' }),
    await create({ isAiTab: true, sessionId: 'b' }),
  ];
  for (const id of [older, newer, ...kept]) manager.markAgentTabDone(id);
  // Only five tabs are open, so this is no eviction at the limit: the creation itself clears the
  // finished work of session `a`. The panel and the tab of `b` are outside that.
  const added = await create({ isAiTab: true });
  expect(ids()).toEqual([newer, ...kept, added]);
});

test("the agent's work tabs do not pile up over the runs of a session, which it does not name when it opens them", async () => {
  const { manager, create, ids, running } = setUp();
  manager.activateSession('a');
  /** The agent opens tabs without a session, and the pages bind them to theirs. */
  const browse = async (sessionId: string, presentation: 'automation' | 'panel' = 'automation') => {
    running.add(sessionId);
    manager.aiTaskStart(sessionId);
    // An explicit null prevents inheriting the shown session. The clean-up at creation then cannot
    // find earlier tabs of this session, which leaves the work to `noteSession`.
    const tabId = await create({ isAiTab: true, sessionId: null, activate: false, presentation });
    manager.markAgentTabActive(tabId);
    manager.noteSession(tabId, { sessionId });
    manager.bindTabToSession(tabId, sessionId);
    return tabId;
  };
  // The session has to leave `running` too. A task end alone would not mark a tab that the agent
  // still controls and that is not the session's current one.
  const endRun = (sessionId: string) => {
    running.delete(sessionId);
    manager.aiTaskEnd(sessionId);
  };
  const kept: string[] = [];
  for (const [sessionId, presentation] of [['b'], ['a', 'panel'], ['a']] as const) {
    kept.push(await browse(sessionId, presentation));
    endRun(sessionId);
  }
  const form = testView();
  manager.registerSurfaceWebContents(String(kept.at(-1)), form);
  form.isTyped.mockReturnValue(true);
  // The agent still holds the first of two tabs when its run ends.
  kept.push(await browse('a'));
  await browse('a');
  endRun('a');

  const work: string[] = [];
  // Eight runs leave three work tabs beside the four kept ones, seven in all and one below the
  // limit.
  for (let run = 0; run < 8; run += 1) {
    work.push(await browse('a'));
    endRun('a');
  }
  // The last run's tab was taken up again, and the one before was the newest finished one.
  expect(ids()).toEqual([...kept, ...work.slice(-3)]);

  // This is the oldest of the three remaining tabs, so the next run would close it. Showing it
  // makes it the active tab, which `noteSession` passes over.
  const read = String(work.at(-3));
  manager.switchTab(read);
  await browse('a');
  expect(ids()).toContain(read);
});

test('each session gets its own last tab back, and cannot touch those of another', async () => {
  const { manager, create, events } = setUp();
  // Session names are trimmed, so both tabs belong to `a`. The first one is shown because no other
  // tab was, and so `a` remembers it.
  const [a1, a2] = [await create({ sessionId: ' a ' }), await create({ sessionId: 'a' })];
  const b = await create({ sessionId: 'b', activate: true });
  // Token 3 is older than the accepted 5, so the request for `b` gives null and `a1` stays shown.
  expect([manager.activateSession('a', 5), manager.activateSession('b', 3), manager.getActiveTabId()]).toEqual([
    a1,
    null,
    a1,
  ]);
  expect([manager.switchTab(b, 'a'), manager.closeTab(b, { sessionId: 'a' })]).toEqual([false, false]);
  // Closing the shown tab activates the newest remaining one of the same session, here `a2`, and
  // not the tab of `b`.
  manager.closeTab(a1, { sessionId: 'a' });
  expect(events().at(-1)).toMatchObject({
    workspaceId: 'ws_1',
    sessionId: 'a',
    type: 'tab-closed',
    payload: { wasActive: true },
  });
  expect(manager.getActiveTabId()).toBe(a2);

  const unbound = await create({ isAiTab: true, sessionId: null, activate: false });
  const bind = (sessionId: string | null) => manager.bindTabToSession(unbound, sessionId);
  // Binding null to a tab without a session agrees with its state and gives true. Once it belongs
  // to `a`, repeating `a` is still true, while another session or null is refused and changes
  // nothing.
  expect([bind(null), bind('a'), bind('a'), bind('b'), bind(null)]).toEqual([true, true, true, false, false]);
  expect([manager.getActiveTabId(), await manager.ensureAiTab('a')]).toEqual([unbound, { tabId: unbound }]);
  // An equal token is accepted; only a smaller one is dropped. Session `c` has no tab, so the view
  // is hidden and no tab is active.
  expect([manager.activateSession('c', 5), manager.getActiveTabId()]).toEqual([null, null]);

  // This tab has no session, only a record of who opened it. `closeTabsOf` looks at that too, and
  // otherwise the page would outlive its deleted session.
  manager.noteSession(await create({ isAiTab: true, sessionId: null, activate: false }), { sessionId: 'a' });
  manager.closeTabsOf('a');
  expect(manager.listTabs().map(({ id }) => id)).toEqual([b]);
  manager.destroyAllTabs();
  const fresh = await create({ sessionId: 'a' });
  // Token 1 would be too old after 5, but destroying all tabs resets the last token to -1.
  expect(manager.activateSession('a', 1)).toBe(fresh);
});

test('the first live page gets a tab and loads its address, and another one may replace it after its end', async () => {
  const { manager, create, events } = setUp();
  const tabId = await create({ url: 'https://example.test/', isAiTab: true });
  const [first, second] = [testView(), testView()];
  const register = (page: typeof first) => manager.registerSurfaceWebContents(tabId, page);
  // Registering the same page again succeeds without a second load. Another page is refused as
  // long as the first one lives.
  expect([register(first), register(first), register(second)]).toEqual([true, true, false]);
  expect(first.loadUrl.mock.calls.map(([url]) => url)).toEqual(['https://example.test/']);
  // An aborted load is no failure to report, so no event for it appears in the list below.
  first.tell('did-fail-load', { code: -3, description: 'ERR_ABORTED', url: '' });
  manager.markAgentTabActive(tabId);
  // Losing the page ends the agent's control of the tab, while the tab itself stays and can take
  // the second page.
  first.destroy();
  expect(events().map(({ type }) => type)).toEqual(['tab-created', 'agent-control-started', 'agent-control-ended']);
  expect([register(second), await manager.waitForTabWebContents(tabId)]).toEqual([true, second]);
});

test('the log has the addresses of pages without names, passwords, queries and fragments', async () => {
  const { manager, create, log } = setUp();
  // The password contains an at sign and the query a space. Cutting at the first of either would
  // leave part of a secret in the log.
  const address = 'http://ada:p@ss@example.test/signed-in?code=secret words#token=secret';
  const page = testView();
  // The error repeats the address in its message, so cleaning the address that the manager logs
  // itself would not be enough.
  page.loadUrl.mockImplementation(async (url) => Promise.reject(new Error(`ERR_FAILED (-2) loading '${url}'`)));
  manager.registerSurfaceWebContents(await create({ url: address }), page);
  await manager.loadURL(address);
  expect(page.loadUrl.mock.calls.map(([url]) => url)).toEqual([address, address]);
  // The pattern stops at a space, quote or closing bracket and drops a final colon, so it collects
  // bare addresses. Two loads, both failing, give four of them.
  expect(log.text.match(/http:[^ ')]*[^ ':)]/g)).toEqual(Array(4).fill('http://example.test/signed-in'));
  expect(log.text).not.toContain('secret');
});

test('a command of the user acts on the tab that it names, and otherwise on the shown one', async () => {
  const { manager, create } = setUp();
  const pages = await Promise.all(
    ['first', 'shown'].map(async (name) => {
      const page = Object.assign(testView(), { goBack: vi.fn(), goForward: vi.fn(), reload: vi.fn() });
      const tabId = await create({ activate: name === 'shown' });
      manager.registerSurfaceWebContents(tabId, page);
      return { page, tabId };
    }),
  );
  for (const [index, { page, tabId }] of pages.entries()) {
    // The hidden tab is named, and the shown one is reached without an id. Had a named command
    // gone to the shown page as well, the count of one would fail in the second round.
    const named = index === 0 ? tabId : undefined;
    manager.goBack(named);
    manager.goForward(named);
    manager.reload(named);
    await manager.loadURL('https://a.test/', named);
    for (const command of [page.goBack, page.goForward, page.reload]) expect(command).toHaveBeenCalledOnce();
    expect(page.loadUrl.mock.lastCall?.[0]).toBe('https://a.test/');
  }
});

test('the time for a page runs out when no view comes, but not while the shell opens one', async () => {
  const { manager, create, views } = setUp();
  const tabId = await create();
  expect(await manager.waitForTabWebContents(tabId, 0)).toBeNull();

  // The calls of the first wait are cleared, so more than two calls prove that the second wait
  // went on polling although its limit is zero.
  views.isOpening.mockClear().mockReturnValue(true);
  const waiting = manager.waitForTabWebContents(tabId, 0);
  await until('some looks past the limit', () => views.isOpening.mock.calls.length > 2);
  const page = testView();
  manager.registerSurfaceWebContents(tabId, page);
  expect(await waiting).toBe(page);
});

test('what a page wants in a new window gets its own tab when the page has to stay', async () => {
  const { manager, create, events, ids } = setUp();
  const tabId = await create({ isAiTab: true, sessionId: 'a' });
  const page = testView();
  manager.registerSurfaceWebContents(tabId, page);
  const opener = { address: 'https://a.test/', hasReferrer: true };
  const ask = (details: Partial<WindowRequest> = {}) => {
    const request = { url: 'https://a.test/terms', name: '', keepsPage: false, inFront: true, opener, ...details };
    const asked = Object.assign(preventable(), request);
    page.tell('new-window', asked);
    // A prevented request means that the manager opens a tab of its own. Otherwise the request is
    // left to the page.
    return asked.defaultPrevented;
  };
  const answers = () => events().flatMap(({ type, payload }) => (type === 'new-window' ? [payload] : []));

  expect(ask()).toBe(false);
  expect(ask({ keepsPage: true, inFront: false })).toBe(true);
  await until('the late tab', () => ids().length === 2);
  // The agent expects the new page where it has clicked, unless the user clicks in the page that it still holds.
  manager.markAgentTabActive(tabId);
  expect(ask({ keepsPage: true })).toBe(false);
  page.isUserActing.mockReturnValue(true);
  expect(ask({ name: 'preview', keepsPage: true })).toBe(true);
  // The manager opens the tab without holding up the page's request and sends the event after
  // that, so the answer has to be awaited.
  await until('the tab in front', () => answers().length === 2);
  const [, late, preview = ''] = ids();
  expect(answers()).toEqual([
    { newTabId: late, inFront: false },
    { newTabId: preview, inFront: true },
  ]);
  expect(manager.getActiveTabId()).toBe(preview);
  const shown = testView();
  manager.registerSurfaceWebContents(preview, shown);
  // The opener goes along with the first load, so the new page is requested with the frame that it
  // came from.
  expect(shown.loadUrl.mock.calls).toEqual([['https://a.test/terms', opener]]);

  // The page uses the window again by its name. The tab opens behind, as the user looks at another one.
  expect(ask({ name: 'preview', keepsPage: true })).toBe(true);
  await until('the next preview', () => answers().length === 3);
  // The former preview is closed and its place taken by a tab with a new id. The name is stored
  // together with the opening tab's id, so equal names from different tabs do not meet.
  expect(ids()).toEqual([tabId, late, expect.not.stringContaining(preview)]);
});

test.each([
  [640, 360, 0.5],
  [200, 100, 0.25],
  [1920, 1080, 1],
])(
  'a preview of %i by %i is read-only at the zoom %f, and only its own session ends that',
  async (width, height, zoom) => {
    const { manager, create } = setUp();
    const page = testView();
    manager.registerSurfaceWebContents(await create({ sessionId: 'a' }), page);
    manager.activateSession('a');
    const mode = () => [page.setZoomFactor.mock.lastCall?.[0], page.setInteractive.mock.lastCall?.[0]];
    // The view has to be visible first, as a hidden page keeps its zoom and the size would have no
    // effect on it.
    manager.setVisible(true, 'a');
    manager.setBounds({ x: 0, y: 0, width, height }, 'a');
    // A rectangle without width is ignored, so the zoom still follows the size before it.
    manager.setBounds({ x: 0, y: 0, width: 0, height }, 'a');
    manager.setInteractive(false, 'a');
    // Session `b` is not the shown one, so its request is dropped and the preview stays read-only.
    manager.setInteractive(true, 'b');
    expect(mode()).toEqual([zoom, false]);
    manager.setInteractive(true, 'a');
    expect(mode()).toEqual([1, true]);
  },
);

test("in the agent's tab only the user leads outside the workspace, and only that page reads files there", async () => {
  const { manager, create, coordinator, runtimeId } = setUp();
  // The second folder begins with the name of the first. Comparing the bare beginning of the path
  // would take it for part of the workspace.
  const [inside, outside] = ['file:///home/user/project/a.html', 'file:///home/user/project2/b.html'];
  const tabId = await create({ isAiTab: true });
  const page = Object.assign(testView(), { url: inside });
  manager.registerSurfaceWebContents(tabId, page);
  const mayLoad = (event: 'will-navigate' | 'will-load-file', url: string) => {
    const request = Object.assign(preventable(), { url });
    page.tell(event, request);
    return !request.defaultPrevented;
  };
  expect(mayLoad('will-navigate', outside)).toBe(false);
  // Records input of the user in this tab, after which the same navigation is allowed. Reading
  // files from the workspace page stays refused.
  coordinator.userActivity.record(tabKeyOf(runtimeId, tabId));
  expect([mayLoad('will-navigate', outside), mayLoad('will-load-file', outside)]).toEqual([true, false]);
  page.url = outside;
  expect(mayLoad('will-load-file', outside)).toBe(true);
  // The agent leads back; the new document asks for its frames before the view knows its address.
  expect([mayLoad('will-navigate', inside), mayLoad('will-load-file', outside)]).toEqual([true, false]);
  // The end of the agent's work lifts the confinement, so the file that was refused a moment ago
  // may load.
  manager.markAgentTabDone(tabId);
  expect(mayLoad('will-load-file', outside)).toBe(true);
});

test.each([
  ['file:///home/user/project/tool.html', true],
  ['http://localhost:5173/', true],
  ['http://localhost.example.com/', false],
  ['https://example.com/', false],
])('a page may save a file that it has made, without a click of the user: %s %s', async (url, allowed) => {
  const { manager, create, events } = setUp();
  const tabId = await create();
  const page = Object.assign(testView(), { url });
  manager.registerSurfaceWebContents(tabId, page);
  const maySave = (byUser = false) => {
    const request = Object.assign(preventable(), { url: 'blob:null/1', byUser });
    page.tell('will-save-file', request);
    return !request.defaultPrevented;
  };
  // Without a click, pages from the workspace or from `localhost` may save. A host that merely
  // begins with that word may not, but a save by the user passes in each case.
  expect([maySave(), maySave(true)]).toEqual([allowed, true]);
  const refuse = () => page.tell('download-refused', { url: 'https://a.test/x.zip' });
  const notices = () => events().filter(({ type }) => type === 'download-refused' || type === 'page-alerted').length;
  manager.markAgentTabActive(tabId);
  refuse();
  // While the agent holds the tab, even a page that may otherwise save is refused, and the window
  // hears nothing of the refused download.
  expect([maySave(), notices()]).toEqual([false, 0]);
  // The user clicks in a page that the agent still holds.
  page.isUserActing.mockReturnValue(true);
  refuse();
  page.tell('alerted', { text: 'Exported' });
  // With the user acting in the held page, the refusal and the alert both reach the window, which
  // makes two notices.
  expect([maySave(true), notices()]).toEqual([true, 2]);
});
