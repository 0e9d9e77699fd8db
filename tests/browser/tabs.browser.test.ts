/*
 * Follows tabs of two sessions through their whole life in the running program: creation up to the
 * limit, navigation, a crashed page, a killed browser, a failed load and replacement by an agent's
 * tab. Requests go to the program, and the events recorded in the window are compared with what
 * each step should cause. The steps build on each other: the newest tab, of session 'b', stays the
 * shown one until the agent opens its own, and each crash is followed by a reload.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { kill } from '../testing/test-home.ts';
import { makeBrowserRuntime } from './testing/browser-runtime.ts';
import { userWithSite } from './testing/browsing-user.ts';

const TAB_LIMIT = 8;

test.each(['webview', 'webcontents-view'])(
  'the pages get the events of the tabs of two sessions, also after a crash (%s)',
  async (surface) => {
    const pages = {
      '/': '<title>Home</title><iframe src="http://127.0.0.1:1/"></iframe>',
      '/next': '<title>Next</title>',
    };
    const { home, program, site, tabs, events, startTools, workspacePath } = await userWithSite(pages, surface);
    const viewBrowserRuns = () => home.processes().some(({ command }) => command.includes('view-profile'));
    await makeBrowserRuntime(program, workspacePath);
    expect([await tabs(), viewBrowserRuns()]).toEqual([[], false]);

    const create = (sessionId: string) =>
      program.request('browser:createTab', { workspacePath, sessionId, url: site.origin, activate: true });
    // Even counts go to 'a' and odd ones to 'b', so the first tab belongs to 'a' and the eighth,
    // which stays shown, to 'b'. The later checks of session ids depend on this.
    for (let count = 0; count < TAB_LIMIT; count++) await create(count % 2 ? 'b' : 'a');
    expect(await create('a')).toMatchObject({ code: -1, msg: expect.stringContaining('limit reached') });
    await until('all tabs to load', async () => (await tabs()).every((tab) => tab.title === 'Home' && !tab.isLoading));
    expect(viewBrowserRuns()).toBe(true);
    const [oldest, ...others] = (await tabs()).map(({ id }) => id);
    const tabId = String(others.at(-1));
    // A failed frame is no failure of its page.
    expect((await events()).filter(({ type }) => type === 'did-fail-load')).toEqual([]);

    /** Runs an action, and waits for events of the shown tab. */
    async function hears(step: () => Promise<unknown>, ...wanted: [type: string, payload: object][]) {
      // Only events after this point count: with 12 recorded so far, the comparison starts at
      // index 12. The matchers accept extra events and any order, so the order in which they are
      // listed is not checked.
      const before = (await events()).length;
      await step();
      const matchers = wanted.map(([type, payload]) =>
        expect.objectContaining({ tabId, sessionId: 'b', type, payload: expect.objectContaining(payload) }),
      );
      await expect.poll(async () => (await events()).slice(before)).toEqual(expect.arrayContaining(matchers));
    }
    const load = (url: string) => () => program.request('browser:loadURL', { workspacePath, url });
    const next = `${site.origin}/next`;
    await hears(
      load(next),
      ['did-start-loading', {}],
      ['did-navigate', { url: next, canGoBack: true, canGoForward: false }],
      ['dom-ready', {}],
      ['page-title-set', { title: 'Next' }],
      ['did-stop-loading', { canGoBack: true }],
    );
    await hears(load(`${next}#part`), ['did-navigate-in-page', { url: `${next}#part` }]);
    // The previous step only changed the hash, so going back stays within the same document and
    // leaves an entry to go forward to.
    await hears(
      () => program.request('browser:goBack', { workspacePath }),
      ['did-navigate-in-page', { canGoForward: true }],
    );
    await hears(load('chrome://crash'), ['render-process-gone', { reason: 'crashed' }]);
    expect((await program.request('browser:captureForBoard', { workspacePath })).msg).toBe('No active browser page');
    await hears(() => program.request('browser:reload', { workspacePath }), ['page-title-set', { title: 'Next' }]);

    // The kernel ends the browser of all tabs when the memory runs out.
    const killBrowser = async () => {
      // Chromium's child processes carry a --type= switch, so the one without it is the main
      // process. Ending that one takes down the pages of all tabs at once.
      for (const { pid, command } of home.processes()) {
        if (command.includes('view-profile') && !command.includes('--type=')) kill(pid);
      }
    };
    await hears(killBrowser, ['render-process-gone', { reason: 'killed' }]);
    expect(await tabs()).toMatchObject(Array(TAB_LIMIT).fill({ crashReason: 'killed', isLoading: false }));
    await hears(() => program.request('browser:reload', { workspacePath }), ['page-title-set', { title: 'Next' }]);
    const { data: capture } = await program.request('browser:captureForBoard', { workspacePath });
    expect(capture).toMatchObject({
      url: next,
      imagePath: expect.stringContaining(join(workspacePath, '.velmor/captures')),
    });
    // A PNG file holds its width as a big-endian number at byte 16, after the 8-byte signature and
    // the length and type of the first chunk.
    expect(readFileSync(String(capture?.imagePath)).readUInt32BE(16)).toBe(capture?.viewport.width);
    await hears(load('http://127.0.0.1:1/'), ['did-fail-load', { errorCode: -312, url: 'http://127.0.0.1:1/' }]);

    expect(await program.request('browser:loadFile', { workspacePath, path: workspacePath })).toMatchObject({
      code: -2,
      msg: `本地路径不是文件: ${workspacePath}`,
    });
    // The tab exists but belongs to 'b', so a request in the name of 'a' must not find it.
    expect((await program.request('browser:closeTab', { workspacePath, tabId, sessionId: 'a' })).msg).toBe(
      'tab not found',
    );

    // At the limit, the agent's tab replaces the user's oldest one, and the end of its task invalidates its handle.
    const page = await (await startTools()).open(site.origin);
    expect((await tabs()).map(({ id }) => id)).toEqual([...others, page.tabId]);
    expect(await events()).toContainEqual(
      expect.objectContaining({ type: 'tab-closed', tabId: oldest, sessionId: 'a' }),
    );
    const bind = (sessionId: string) =>
      program.request('browser:bindHandleToSession', { workspacePath, sessionId, pageHandle: page.pageHandle });
    // The first session to bind the handle keeps it: 'a' gets 0, and 'b' is then turned away with
    // -1.
    expect([(await bind('a')).code, (await bind('b')).code]).toEqual([0, -1]);
    await program.request('browser:aiTaskEnd', { workspacePath, sessionId: 'a' });
    await expect(page.snapshot()).rejects.toThrow('LEASE_EXPIRED');
    // The end of the task takes the handle from the agent but leaves the tab open in the session.
    expect((await tabs()).at(-1)).toMatchObject({ id: page.tabId, sessionId: 'a', agentControlled: false });
  },
);
