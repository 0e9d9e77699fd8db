/*
 * Drives SidePanelStore through its operations and through browser events, against a test host
 * that keeps its tabs in memory. `panelWithHost` sets up both and enters session A; tests then act
 * on the object it returns and compare the state. Events go straight into the store, while calls
 * go to the handlers of the host, which a test can replace by name. Toasts are read from the
 * document and artifacts from the shared store. The table for `routeOf` calls that function
 * directly.
 */
import type { BrowserEvent, BrowserEventPayloads } from '@velmor/shared/actions/browser-tab';
import { fieldsOf } from '@velmor/shared/is-record';
import { expect, test, vi } from 'vitest';
import { artifactStore } from '../../session/model/artifacts/artifact-store.ts';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import type { PanelTab } from './browser/panel-tabs.ts';
import { routeOf } from './open-target.ts';
import { SidePanelStore } from './side-panel-store.ts';

/**
 * Sessions share one folder and workspace here, so two scopes differ by their session alone.
 */
const scopeOf = (sessionId: string) => ({ workspacePath: '/work', workspaceId: 'ws', sessionId });

/** A panel in session A, before a host that keeps a list of tabs. */
async function panelWithHost(handlers: Parameters<typeof installTestHost>[0] = {}) {
  // The tabs of the host, not of the store. Creating and closing put a new array in place, so one
  // that was handed out before stays as it was.
  let tabs: Partial<PanelTab>[] = [];
  let made = 0;
  const store = new SidePanelStore();
  // Events belong to workspace "ws" and session A by default. The envelope is spread last, so it
  // can replace either, also with null.
  const emit = <Type extends keyof BrowserEventPayloads>(
    type: Type,
    tabId: string,
    payload: Partial<BrowserEventPayloads[Type]> = {},
    envelope: Partial<BrowserEvent> = {},
  ) =>
    store.applyBrowserEvent({ workspaceId: 'ws', sessionId: 'A', type, tabId, payload, ...envelope } as BrowserEvent);
  // The newest tab of a session counts as its active one. Switching is not recorded here, so a
  // test that needs another answer passes its own handler.
  const host = installTestHost({
    'browser:activateSession': (params) =>
      success({ activeTabId: tabs.findLast((tab) => tab.sessionId === fieldsOf(params).sessionId)?.id ?? null }),
    'browser:listTabs': () => success(tabs),
    'browser:createTab': (params) => {
      // Ids count up from t1, and the tests rely on it: the first link opened gets the page
      // "browser:t1".
      tabs = [...tabs, { ...(params as object), id: `t${++made}`, title: '' }];
      return success({ tabId: `t${made}` });
    },
    'browser:closeTab': (params) => {
      tabs = tabs.filter(({ id }) => id !== fieldsOf(params).tabId);
      // The event arrives before the answer to the call. It names session A even while B is on
      // screen, which suits the tests that close a tab of A from there.
      emit('tab-closed', String(fieldsOf(params).tabId));
      return success();
    },
    ...handlers,
  });
  const enter = async (sessionId: string) => {
    store.setScope(scopeOf(sessionId));
    // `setScope` is not awaited. A timer fires after the promise callbacks that are already
    // queued, so the host's immediate answers are in the state when `enter` resolves.
    await new Promise((resolve) => setTimeout(resolve));
  };
  await enter('A');
  // The function itself, not its result: each call reads the state of that moment.
  const state = store.values.getState;
  return { ...store.operations, store, host, emit, enter, state, ids: () => state().pages.map(({ id }) => id) };
}

test.each([
  [{ url: ' HTTPS://a.test/x.vboard ' }, { in: 'web-tab', url: 'HTTPS://a.test/x.vboard' }],
  [{ url: 'file:///w/a%20b.HTML' }, { in: 'file-tab', filePath: '/w/a b.HTML', title: 'a b.HTML' }],
  [
    { url: 'appfile:///w/x', filename: 'p.vboard' },
    { in: 'board', path: '/w/x' },
  ],
  [{ url: 'file:///w/a%20b.pdf' }, { in: 'preview', preview: { url: 'file:///w/a%20b.pdf', filename: 'a b.pdf' } }],
  [{ url: 'data:text/html,a.html' }, { in: 'preview', preview: { url: 'data:text/html,a.html' } }],
  [
    { path: 'site/i', kind: 'website', workspaceRoot: '/w/' },
    { in: 'file-tab', filePath: '/w/site/i', title: 'i' },
  ],
  [{ path: 'a.html.txt' }, { in: 'artifact', path: 'a.html.txt' }],
  [{ path: '/', kind: 'website' }, null],
  [{ url: ' ', path: ' ' }, null],
])('%j opens as %j', (target, route) => {
  // `toEqual` passes over undefined fields, so the table leaves out a missing `title` or `mime`.
  expect(routeOf(target)).toEqual(route);
});

test('a board has one page; only on Windows are names that differ in case the same board', async () => {
  const panel = await panelWithHost();
  // The first two paths get the same id, because a drive letter makes the key lower-case and
  // backslashes become "/". The third has no drive and keeps its capital.
  for (const path of ['C:\\Work\\Plan.vboard', 'c:/work/plan.vboard', 'Plan.vboard']) panel.openBoardPage(path);
  panel.setSelectedPath('plan.vboard');
  // The absolute path of a board that is already open must lead to its page and not add a fourth.
  await panel.openFile({ path: `${panel.state().scope.workspacePath}/plan.vboard` });
  expect(panel.ids()).toEqual(['board:c:/work/plan.vboard', 'board:Plan.vboard', 'board:plan.vboard']);
  // The id comes from the path, so the active id has to change together with the page.
  panel.renameBoardPage('board:plan.vboard', 'next.vboard');
  expect(panel.state()).toMatchObject({ activePageId: 'board:next.vboard', selectedPath: null });
});

test('a local file that a page links to for download opens beside it, and the user is told about other downloads', async () => {
  const panel = await panelWithHost();
  panel.emit('tab-created', 'tab', { url: 'file:///work/report.html' });
  // Two clicks on one link must leave a single page. The created tab adds none here, so the
  // artifact is alone in the list.
  for (let clicks = 0; clicks < 2; clicks++) {
    panel.emit('download-refused', 'tab', { url: 'file:///work/My%20table.csv' });
  }
  expect(panel.state()).toMatchObject({ open: true, pages: [{ artifactPath: '/work/My table.csv' }] });
  // A refusal in a session that is not shown must not raise a toast.
  panel.emit('download-refused', 'tab', { url: 'https://a.test/x.zip' }, { sessionId: 'B' });
  expect(document.querySelector('.hud-toast')).toBeNull();
  panel.emit('download-refused', 'tab', { url: 'https://a.test/x.zip' });
  expect(document.querySelector('.hud-toast')?.textContent).toContain('不能下载文件');
  panel.emit('print-refused', 'tab', {});
  // The query returns the first toast in the document, so this also needs the earlier one to have
  // been replaced.
  expect(document.querySelector('.hud-toast')?.textContent).toContain('不能打印');
  panel.emit('page-alerted', 'tab', { text: '证件号码应为 18 位' });
  expect(document.querySelector('.hud-toast')?.textContent).toBe('网页提示：证件号码应为 18 位');
  panel.emit('file-saved', 'tab', { path: '/home/user/Downloads/a.csv' });
  expect(document.querySelector('.hud-toast')?.textContent).toContain('/home/user/Downloads/a.csv');
});

test('a tab for a new window of a page comes to the front or opens behind, in its own session only', async () => {
  const panel = await panelWithHost();
  await panel.openFile({ url: 'https://a.test/form' });
  // A new window comes as two events: the tab is created first, then its opener reports it. A null
  // id stands for a window that got no tab.
  const open = (newTabId: string | null, inFront: boolean, sessionId = 'A') => {
    if (newTabId) panel.emit('tab-created', newTabId, { url: 'https://a.test/terms' }, { sessionId });
    panel.emit('new-window', 't1', { newTabId, inFront }, { sessionId });
  };
  open('other', true, 'B');
  // Opened behind, the tab gets a page but the active page stays.
  open('late', false);
  expect(panel.state().activePageId).toBe('browser:t1');
  open('terms', true);
  // "other" is absent, as it belongs to session B.
  expect(panel.ids()).toEqual(['browser:t1', 'browser:late', 'browser:terms']);
  expect(panel.state()).toMatchObject({ activePageId: 'browser:terms', activeBrowserTabId: 'terms' });
  open(null, true);
  expect(document.querySelector('.hud-toast')?.textContent).toContain('最多');
});

test('a files page goes back through what it has shown, and shows the same after a visit to another page', async () => {
  const panel = await panelWithHost();
  const shown = () => {
    const { pages, selectedPath, externalPreview } = panel.state();
    return [pages[0]?.title, selectedPath, externalPreview?.url];
  };
  await panel.openFile({ url: 'appfile:///a.pdf', filename: 'a.pdf' });
  // Leaving the files page and coming back must restore the external preview, which is kept in the
  // page itself.
  panel.openArtifactListPage();
  panel.closePage('artifacts');
  expect(shown()).toEqual(['a.pdf', null, 'appfile:///a.pdf']);

  // The second "c.md" is already on top and is not added again. The stack is now the external
  // preview, "d/b.md" and "c.md", so three steps back empty it.
  for (const path of ['d/b.md', 'c.md', 'c.md']) panel.setSelectedPath(path);
  panel.popPreview();
  expect(shown()).toEqual(['b.md', 'd/b.md', undefined]);
  panel.popPreview();
  expect(shown()).toEqual(['a.pdf', null, 'appfile:///a.pdf']);
  panel.popPreview();
  expect(shown()).toEqual(['halden.filesPanel.allFiles', null, undefined]);

  panel.setFullscreen(true);
  // Without a last page the panel closes and leaves fullscreen as well.
  panel.closePage(panel.ids()[0] ?? '');
  expect(panel.state()).toMatchObject({ open: false, fullscreen: false, activePageId: null });
});

test('a ninth link leaves no tab behind, and the shown page is always that of the active tab', async () => {
  const panel = await panelWithHost();
  const opened = [];
  // Eight browser pages are the limit. The ninth call resolves to false, and the count of tabs
  // below shows that no tab was left without a page.
  for (let link = 0; link < 9; link += 1) opened.push(await panel.openFile({ url: 'https://a.test' }));
  expect(opened).toEqual([...Array(8).fill(true), false]);
  expect(panel.state().surfaceTabs).toHaveLength(8);

  panel.activatePage('browser:t2');
  await panel.switchBrowserTab('t2');
  // With the active page gone, the last one in the list takes over, here t8 and not the neighbour
  // t3.
  await panel.closeBrowserTab('t2');
  expect(panel.state()).toMatchObject({ activePageId: 'browser:t8', activeBrowserTabId: 't8' });

  // Seven pages are left by now, so the agent's tab has room, and it comes to the front.
  panel.emit('tab-created', 'agent', { isAiTab: true });
  expect(panel.state()).toMatchObject({ activePageId: 'browser:agent', activeBrowserTabId: 'agent' });
});

test('only browser pages follow a session, and a late list never reaches another one', async () => {
  const panel = await panelWithHost();
  await panel.openFile({ url: 'https://a.test' });
  // This page is there to be lost: after the visit to B only the browser page returns.
  panel.openFilesPage();
  await panel.enter('B');
  expect(panel.state()).toMatchObject({ open: false, pages: [], browserTabs: [], activeBrowserTabId: null });
  await panel.enter('A');
  expect(panel.state()).toMatchObject({ open: true, activePageId: 'browser:t1', activeBrowserTabId: 't1' });
  expect(panel.ids()).toEqual(['browser:t1']);

  // The host closes a tab of a session that is not on screen, as it does at its limit.
  await panel.enter('B');
  await panel.closeBrowserTab('t1');
  await panel.enter('A');
  expect(panel.state()).toMatchObject({ open: false, pages: [] });

  const list = lateAnswer();
  installTestHost({ 'browser:listTabs': list.handler });
  const refreshing = panel.refreshBrowserTabs();
  // The session changes while the list is still on its way. Its tab even belongs to B, yet the
  // answer must be dropped, since it was requested for A.
  panel.store.setScope(scopeOf('B'));
  list.give(success([{ id: 'late', sessionId: 'B' }]));
  expect([await refreshing, panel.state().browserTabs]).toEqual([[], []]);
});

test("a reload keeps the pages of the user's tabs, and another tab is shown when the last one was closed", async () => {
  // Stands for the tab that the host remembers as active. The handler reads it at each call, so
  // the test can change it between two visits.
  let shownLast: string | null = null;
  const panel = await panelWithHost({ 'browser:activateSession': () => success({ activeTabId: shownLast }) });
  for (const path of ['one', 'two']) await panel.openFile({ url: `https://a.test/${path}` });
  shownLast = 't2';
  // A second store before the same host acts as the reloaded page: it knows nothing but what the
  // host lists.
  const reloaded = new SidePanelStore();
  reloaded.setScope(scopeOf('A'));
  await vi.waitFor(() => expect(reloaded.values.getState().activePageId).toBe('browser:t2'));
  const { open, pages, activeBrowserTabId } = reloaded.values.getState();
  // The pages are back with t2 in front, but the panel itself stays closed.
  expect([open, pages.map(({ id }) => id), activeBrowserTabId]).toEqual([false, ['browser:t1', 'browser:t2'], 't2']);

  await panel.enter('B');
  await panel.closeBrowserTab('t2');
  // The host now names no active tab, so the store has to choose the remaining t1 by itself.
  shownLast = null;
  await panel.enter('A');
  expect(panel.state()).toMatchObject({ open: true, activePageId: 'browser:t1', activeBrowserTabId: 't1' });
});

test('events change the tabs of this workspace, and a load error outlasts a new list', async () => {
  const panel = await panelWithHost();
  panel.setOpen(true);
  // An event of another workspace leaves no trace, while a tab of session B is kept in
  // `surfaceTabs` but not in `browserTabs`.
  panel.emit('tab-created', 'foreign', {}, { workspaceId: 'other' });
  panel.emit('tab-created', 'of-b', {}, { sessionId: 'B' });
  expect([panel.state().surfaceTabs.map(({ id }) => id), panel.state().browserTabs]).toEqual([['of-b'], []]);
  panel.emit('tab-closed', 'of-b');
  // The panel was opened without a page, so the closing of a foreign tab must not close it.
  expect(panel.state().open).toBe(true);

  await panel.openFile({ url: 'https://a.test' });
  panel.emit('page-title-set', 't1', { title: 'Home' });
  panel.emit('did-fail-load', 't1', { url: 'https://b.test' });
  // The host still lists t1 with an empty title and no error. Neither may overwrite what the
  // events have reported.
  await panel.refreshBrowserTabs();
  expect(panel.state().pages[0]?.title).toBe('Home');
  expect(panel.state().browserTabs[0]).toMatchObject({ error: 'Load failed (unknown)', url: 'https://b.test' });
  // Only a new load clears the error.
  panel.emit('did-start-loading', 't1');
  expect(panel.state().browserTabs[0]).toMatchObject({ error: undefined, isLoading: true });

  panel.closePage('browser:t1');
  // Work presented as "automation" ends unseen; with "panel" the page that was closed comes back.
  panel.emit('agent-control-ended', 't1', { presentation: 'automation' });
  expect(panel.state().open).toBe(false);
  panel.emit('agent-control-ended', 't1', { presentation: 'panel' });
  expect(panel.state()).toMatchObject({ open: true, activePageId: 'browser:t1' });
});

test('a page that the agent hands over becomes the active tab of the host too, on which the buttons work', async () => {
  const switchTab = vi.fn(() => success());
  const panel = await panelWithHost({ 'browser:switchTab': switchTab });
  await panel.openFile({ url: 'https://a.test' });
  panel.emit('tab-created', 'result', { isAiTab: true, presentation: 'panel' });
  // Forgets the calls made so far, so the last expectation can be met only by a switch that the
  // end of the agent's control causes.
  switchTab.mockClear();
  panel.emit('agent-control-ended', 'result', { presentation: 'panel' });
  expect(panel.state().activePageId).toBe('browser:result');
  expect(switchTab).toHaveBeenCalledWith(expect.objectContaining({ tabId: 'result' }));
});

test("the view for a new session stays as it is when another session's agent ends its work on a page", async () => {
  const panel = await panelWithHost();
  // Scope and events both have a null session. Two nulls must not count as the same session, or
  // the page would appear in this view.
  panel.store.setScope({ ...scopeOf(''), sessionId: null });
  panel.emit('tab-created', 'agent', { isAiTab: true, presentation: 'panel' }, { sessionId: null });
  panel.emit('agent-control-ended', 'agent', { presentation: 'panel' }, { sessionId: null });
  expect(panel.state()).toMatchObject({ open: false, pages: [], activeBrowserTabId: null });
});

test('the panel opens once for each result of the agent, also for one that is released before it has a session', async () => {
  const panel = await panelWithHost();
  // No event announces this tab. The store finds it in the list on entering B, already released by
  // the agent.
  const result = { id: 'result', sessionId: 'B', title: '', isAiTab: true, presentation: 'panel' as const };
  installTestHost({
    'browser:activateSession': (params) =>
      success({ activeTabId: fieldsOf(params).sessionId === 'B' ? 'result' : null }),
    'browser:listTabs': () => success([{ ...result, agentControlled: false }]),
  });
  await panel.enter('B');
  expect(panel.state()).toMatchObject({ open: true, activePageId: 'browser:result' });
  // Once the user has closed the panel, a return to B must not open it again for the same result.
  panel.setOpen(false);
  await panel.enter('A');
  await panel.enter('B');
  expect(panel.state().open).toBe(false);

  // Released while it has no session, this tab opens nothing yet. The event that binds it to B
  // does so later.
  panel.emit('tab-created', 'next', { isAiTab: true, presentation: 'panel' }, { sessionId: null });
  panel.emit('agent-control-started', 'next', {}, { sessionId: null });
  panel.emit('agent-control-ended', 'next', { presentation: 'panel' }, { sessionId: null });
  expect(panel.state().open).toBe(false);
  panel.emit('tab-session-bound', 'next', { presentation: 'panel', isActive: true }, { sessionId: 'B' });
  expect(panel.state()).toMatchObject({ open: true, activePageId: 'browser:next' });
  // A tab bound for automation must not take the front from the result.
  panel.emit('tab-session-bound', 'work', { presentation: 'automation', isActive: false }, { sessionId: 'B' });
  expect(panel.state()).toMatchObject({ activePageId: 'browser:next', activeBrowserTabId: 'next' });
});

test.each([
  [2, success(), ['新画板 3.vboard']],
  [100, success(), []],
  [0, failure('disk full', 409), []],
])('a new board with %d names taken and the answer %j', async (taken, answer, made) => {
  // The mock counts a call before it runs the function, so with 2 taken the calls 1 and 2 say
  // "exists" and the third is free, hence the 3 in the name. With 100 taken the search runs out of
  // names.
  const exists = vi.fn(() => success(exists.mock.calls.length <= taken));
  const panel = await panelWithHost({ 'fileOps:exists': exists, 'board:create': () => answer });
  // The artifact store outlives a test, so each case has a session of its own.
  await panel.enter(`with ${taken}`);
  await panel.createBoardPage();
  expect(panel.state().pages.map(({ boardPath }) => boardPath)).toEqual(made);
  expect(artifactStore.getBySession(`with ${taken}`).map(({ path }) => path)).toEqual(made);
});
