/*
 * Runs the state hooks under their real providers, with a test host whose handlers are keyed by
 * action name. Pushes from the host are played through untypedHub, and what a view would get is
 * then read from the hook's result. Several tests hold a host answer back with lateAnswer, so that
 * something else can happen first; the providers must then judge whether the answer still counts.
 * The document, i18n and localStorage are shared between the tests, so a change to them has to be
 * undone by the test or group that makes it.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { i18n } from '../base/translation.ts';
import { untypedHub } from '../host/event-hub.ts';
import { readUnsentText, writeUnsentText } from '../host/unsent-texts.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../testing/test-host.ts';
import { FileOpsProvider, useFileOps } from './file-ops-provider.tsx';
import { LanguageProvider, useLanguage } from './language-provider.tsx';
import { LoginOpenProvider, SIDEBAR_MIN_WIDTH, useLayout } from './layout-state.tsx';
import { UserProvider, useLoginOpen } from './user-provider.tsx';
import { HaldenAppProvider, useHaldenApp } from './work-page-state.tsx';

/**
 * Emitting inside act, and awaiting it, lets the resulting state changes render before the next
 * expectation reads the hook.
 */
const hostSends = (action: string, params = {}) => act(() => untypedHub.emit(action, params));

afterEach(cleanup);

test.each<[string, () => unknown]>([
  ['useLoginOpen must be used within a UserProvider', useLoginOpen],
  ['useLanguage must be used within a LanguageProvider', useLanguage],
  ['useLayout must be used within a LoginOpenProvider', useLayout],
  ['useHaldenApp must be used within HaldenAppProvider', useHaldenApp],
  ['useFileOps must be used within a FileOpsProvider', useFileOps],
])('%s', (complaint, hook) => {
  // No wrapper is passed, so the hook finds no provider and must throw the exact message of its
  // row.
  expect(() => renderHook(hook)).toThrow(new Error(complaint));
});

test('a file operation gives the answer of the host, and shows that it runs or has failed', async () => {
  const late = lateAnswer();
  installTestHost({
    'fileOps:setWorkingDir': () => success({ workingDirectory: '/work' }),
    'fileOps:read': late.handler,
    'fileOps:list': () => failure('No such folder'),
  });
  const { result } = renderHook(useFileOps, { wrapper: FileOpsProvider });
  await act(() => result.current.setWorkingDir('/work/'));
  expect(result.current).toMatchObject({ workingDirectory: '/work', isLoading: false, error: null });
  // Kept as a promise instead of awaited: the handler answers only at late.give, so awaiting here
  // would never finish, and the running state could not be seen.
  const reading = result.current.read('/work/a');
  await waitFor(() => expect(result.current.isLoading).toBe(true));
  await act(async () => late.give(failure('')));
  // The caller gets the host's answer as it came; the text meant for the user is found only in the
  // provider's error.
  expect(await reading).toEqual(failure(''));
  expect(result.current).toMatchObject({ isLoading: false, error: '读取文件失败' });
  await act(() => result.current.list('/none'));
  expect(result.current.error).toBe('No such folder');
});

describe('the user', () => {
  const signedIn = success({ userInfo: { phone: '13800138000', username: '林' }, isVisitor: false });

  // The three rows take different ways to the same null: userOf finds no phone, readState sees a
  // code other than 0, and readState catches the rejection.
  test.each([
    ['a user without a phone', () => success({ userInfo: { phone: '' }, isVisitor: false })],
    ['a refusal', () => failure('')],
    ['a failed request', () => Promise.reject(new Error('Gone'))],
  ])('is a visitor after %s', async (_, getUserInfo) => {
    installTestHost({ getUserInfo });
    const { result } = renderHook(useLoginOpen, { wrapper: UserProvider });
    // isVisitor is true from the first render, so only the end of userLoading shows that the
    // answer has been handled.
    await waitFor(() => expect(result.current.userLoading).toBe(false));
    expect(result.current).toMatchObject({ isVisitor: true, userInfo: { phone: null, username: '访客' } });
  });

  test('finds an unsent text again after signing out and in, and another user does not', async () => {
    let phone = '13800138000';
    // The handler reads phone at each call, so assigning it further down changes who the next load
    // signs in.
    installTestHost({ getUserInfo: () => success({ userInfo: { phone, username: '林' }, isVisitor: false }) });
    const { result } = renderHook(useLoginOpen, { wrapper: UserProvider });
    await waitFor(() => expect(result.current.isVisitor).toBe(false));
    writeUnsentText('draft', 'Half written');
    await hostSends('auth:loggedOut');
    await act(() => result.current.updateUserInfo());
    expect(readUnsentText('draft')).toBe('Half written');

    await hostSends('auth:loggedOut');
    phone = '13900139000';
    await act(() => result.current.updateUserInfo());
    // updateUserInfo claims the unsent texts for the loaded phone before it settles the new user,
    // so the first user's draft is already gone here.
    expect(readUnsentText('draft')).toBeUndefined();
    localStorage.clear();
  });

  test('stays a visitor when the session ends while the user is being loaded', async () => {
    const late = lateAnswer();
    installTestHost({ getUserInfo: late.handler });
    const { result } = renderHook(useLoginOpen, { wrapper: UserProvider });
    // Mounting started load 1, and the end of the session raises latestLoad to 2. The answer given
    // next belongs to load 1, so it is dropped although it names a valid user.
    await hostSends('auth:sessionExpired');
    await act(async () => late.give(signedIn));
    expect(result.current).toMatchObject({ userLoading: false, isVisitor: true });
  });
});

describe('the language', () => {
  // i18n outlives the unmounted provider, and the test leaves it in English.
  afterEach(() => i18n.changeLanguage('zh'));

  test("is the user's choice, though the stored one comes later and the new one cannot be stored", async () => {
    const late = lateAnswer();
    installTestHost({ 'app:getLanguage': late.handler, 'app:setLanguage': () => failure('Disk full') });
    const { result } = renderHook(useLanguage, { wrapper: LanguageProvider });
    await act(() => result.current.changeLanguage('en'));
    // changeLanguage has already set userHasChosen, so this stored "zh" is ignored.
    await act(async () => late.give(success({ language: 'zh' })));
    expect([result.current.language, i18n.language, document.documentElement.lang]).toEqual(['en', 'en', 'en']);
    // Both language calls go to the host with SILENT, so the failed storing must not show a
    // message either.
    expect(toasts()).toEqual([]);
  });
});

describe('the layout', () => {
  const resize = (width: number) =>
    act(() => {
      vi.stubGlobal('innerWidth', width);
      window.dispatchEvent(new Event('resize'));
    });

  test('opens and closes the sidebar only where the window crosses 800 pixels', () => {
    installTestHost();
    // Set before rendering, because the provider takes its first smallScreen and sideOpen from the
    // width at mount.
    resize(799);
    const { result } = renderHook(useLayout, { wrapper: LoginOpenProvider });
    expect(result.current).toMatchObject({ smallScreen: true, sideOpen: false });
    resize(800);
    expect(result.current).toMatchObject({ smallScreen: false, sideOpen: true });
    act(() => result.current.setSideOpen(false));
    // 800 and 1200 are both wide, so the resize handler returns early and the sidebar stays as the
    // user left it.
    resize(1200);
    expect(result.current.sideOpen).toBe(false);
  });

  // The width is rounded, then held between 200 and 400: 120 becomes 200, 250.5 becomes 251 and
  // 512 becomes 400.
  test.each([
    [120, SIDEBAR_MIN_WIDTH],
    [250.5, 251],
    [512, 400],
  ])('keeps a sidebar width of %d as %d', (wanted, kept) => {
    const { result } = renderHook(useLayout, { wrapper: LoginOpenProvider });
    act(() => result.current.setSidebarWidth(wanted));
    expect(result.current.sidebarWidth).toBe(kept);
  });

  test('keeps the chosen chat model for as long as the host offers it', async () => {
    const models = (...names: string[]) => names.map((model) => ({ model }));
    installTestHost({ getModelList: () => success(models('a', 'b')) });
    const { result } = renderHook(useLayout, { wrapper: LoginOpenProvider });
    // With nothing selected yet, the first model of the list is taken.
    await waitFor(() => expect(result.current.model).toEqual({ model: 'a' }));
    act(() => result.current.setModel({ model: 'b' }));

    const chosen = [];
    // Each push starts from the selection the one before it left. The first two contain no named
    // model and are ignored, so "b" stays. The third still offers "b" at another position, and it
    // is found by name. The last no longer has it, so the selection falls to "c".
    for (const modelList of [undefined, models(' '), models('c', 'b'), models('', 'c')]) {
      await hostSends('chatModelListUpdated', { modelList });
      chosen.push(result.current.model?.model);
    }
    expect(chosen).toEqual(['b', 'b', 'b', 'c']);
  });
});

describe('the full pages of the work area', () => {
  function renderPages() {
    const onGotoSession = vi.fn();
    const { result } = renderHook(useHaldenApp, {
      wrapper: ({ children }) => <HaldenAppProvider onGotoSession={onGotoSession}>{children}</HaldenAppProvider>,
    });
    // pages is the value of the first render. Its functions stay usable, since they are memoized
    // on onGotoSession alone, but its state fields go stale; read those from result.current.
    return { result, pages: result.current, onGotoSession };
  }

  test('are open one at a time; the extensions remember their tab, the settings do not', () => {
    const { result, pages, onGotoSession } = renderPages();
    act(() => pages.openExtensionsPage('mcp'));
    act(() => pages.openSettings('config'));
    expect(result.current).toMatchObject({ settingsOpen: true, settingsTab: 'config', extensionsPageOpen: false });

    act(() => pages.openSettings());
    act(() => pages.openExtensionsPage());
    // Closing the settings has no effect here: the extensions page has replaced them, and each
    // close function clears only its own page.
    act(() => pages.closeSettings());
    expect(result.current).toMatchObject({ settingsTab: 'agents', extensionsPageOpen: true, extensionSubTab: 'mcp' });

    act(() => pages.gotoSession());
    expect(result.current.extensionsPageOpen).toBe(false);
    // Called without a target, gotoSession passes null, which stands for the view of a new
    // session.
    expect(onGotoSession.mock.calls).toEqual([[null]]);
  });

  test("stay open over a sign-out, which drops the user's draft", async () => {
    const { result, pages } = renderPages();
    act(() => pages.openAutomationsPage());
    act(() => pages.setAgentTeamDraft({ workspaceId: 'ws_1', slug: 'team', version: '1', displayName: 'Team' }));
    await hostSends('auth:loggedOut');
    // Signing out clears the draft alone; the open page is separate state that the sign-out
    // handler does not touch.
    expect(result.current).toMatchObject({ automationsPageOpen: true, agentTeamDraft: null });
  });
});
