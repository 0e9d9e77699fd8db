/*
 * Tests the window actions at two levels. The sizes are checked by calling setWindowMode on a test
 * window, while the settings go through a real dispatcher and a real store in a temporary folder.
 * Each settings test therefore covers the whole path from the request to the stored value and back
 * to the reply.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { ActionDispatcher } from '../channel/action-dispatcher.ts';
import { AppSettings } from '../storage/app-settings.ts';
import { KeyValueStore } from '../storage/key-value-store.ts';
import { TestWindow } from '../testing/test-window.ts';
import { registerWindowActions, setWindowMode } from './window-actions.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmor-window-actions-'));
});
// The store writes below this folder, so it is removed after each test.
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function setUp() {
  const actions = new ActionDispatcher();
  const settings = new AppSettings(new KeyValueStore(folder, 'settings', hostLogger), hostLogger);
  const themes: string[] = [];
  // With no displays listed, the work area would fall back to its full size. The theme list
  // records what reaches the system.
  const windows = { displays: () => [], setThemeSource: (theme: string) => void themes.push(theme) };
  registerWindowActions(actions, settings, windows, hostLogger);
  return { actions, settings, themes };
}

test('the sign-in view gets a small fixed window, the work area a large one', () => {
  const window = new TestWindow();
  // Starting maximised shows that the sign-in mode leaves that state before it sets its size.
  window.maximized = true;
  setWindowMode(window, 'login');
  expect(window).toMatchObject({
    maximized: false,
    resizable: false,
    size: { width: 280, height: 440 },
    minimumSize: { width: 280, height: 440 },
    calls: ['center'],
  });
  setWindowMode(window, 'main');
  // The second call finds the size already right and returns early, so the window is centred only
  // once more.
  setWindowMode(window, 'main');
  expect(window).toMatchObject({
    resizable: true,
    size: { width: 1100, height: 800 },
    minimumSize: { width: 400, height: 600 },
    calls: ['center', 'center'],
  });
});

test('a maximised window keeps its size when the work area opens', () => {
  const window = new TestWindow();
  window.maximized = true;
  window.size = { width: 1920, height: 1080 };
  setWindowMode(window, 'main');
  // Only the resizable flag changes; the empty call list shows that the window was not centred.
  expect(window).toMatchObject({ maximized: true, resizable: true, size: { width: 1920, height: 1080 }, calls: [] });
});

test('the appearance settings keep only values that they know', async () => {
  const { actions, themes } = setUp();
  // The cast lets values outside the declared types reach the handlers, as a page can send
  // anything at run time.
  const foreign = (value: unknown) => value as never;
  // The dispatcher answers with a list of replies, here one from the single handler.
  const success = [{ code: 0, data: null, msg: 'success' }];

  expect(await actions.emitWithReturn('app:setTheme', { theme: 'dark' })).toEqual(success);
  expect(await actions.emitWithReturn('app:setLanguage', { language: 'en' })).toEqual(success);
  expect(await actions.emitWithReturn('app:setCloseBehavior', { behavior: 'tray' })).toEqual(success);

  // The three cases are an unknown word, a request with no parameters at all, and a null value.
  // Each gets a 400 reply and no exception reaches the caller.
  const refused = [
    ...(await actions.emitWithReturn('app:setTheme', { theme: foreign('blue') })),
    ...(await actions.emitWithReturn('app:setLanguage', foreign(undefined))),
    ...(await actions.emitWithReturn('app:setCloseBehavior', { behavior: foreign(null) })),
  ];
  expect(refused.map((reply) => [reply.code, reply.msg])).toEqual([
    [400, 'invalid theme'],
    [400, 'invalid language'],
    [400, 'invalid behavior'],
  ]);

  // The refused theme was neither passed to the system nor stored, so the earlier values are still
  // there.
  expect(themes).toEqual(['dark']);
  expect((await actions.emitWithReturn('app:getTheme'))[0]?.data).toEqual({ theme: 'dark' });
  expect((await actions.emitWithReturn('app:getLanguage'))[0]?.data).toEqual({ language: 'en' });
  expect((await actions.emitWithReturn('app:getCloseBehavior'))[0]?.data).toEqual({ behavior: 'tray' });
});

test('a stored zoom between two steps is shown as the nearest step, but reported unchanged', async () => {
  const { actions, settings } = setUp();
  settings.saveInterfaceZoomFactor(1.7);
  const [reply] = await actions.emitWithReturn('window:getZoomFactor');
  // The step nearest to 1.7 is 1.65, which is split into a page zoom of 1.5 and a content factor
  // of 1.1; the effective factor stays at the stored 1.7.
  expect(reply?.data).toEqual({ factor: 1.5, contentFactor: expect.closeTo(1.1), effectiveFactor: 1.7 });
});
