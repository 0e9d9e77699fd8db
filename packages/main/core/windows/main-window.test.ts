/*
 * Drives a MainWindow over a fake shell and checks where and how large windows open, what their
 * events send, and when a window is created, reused or loaded. The set-up records the options and
 * window of each open call and each message to the main window, so tests compare plain lists.
 * Sign-in state comes from userInfo.json in the user data folder, so a test that needs the file
 * writes it before creating the window.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DesktopShell, Display, WindowOptions } from '@velmor/desktop-shell';
import { beforeEach, expect, test, vi } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { testFolder } from '../testing/test-folder.ts';
import { TestWindow } from '../testing/test-window.ts';
import { MainWindow } from './main-window.ts';

const laptop: Display = { id: 1, workArea: { x: 0, y: 30, width: 1440, height: 870 } };
/**
 * The odd width and height leave half pixels when an even-sized window is centred, so the rounding
 * is tested too.
 */
const desk: Display = { id: 2, workArea: { x: 1440, y: 0, width: 2561, height: 1441 } };

let userData: string;
beforeEach(() => {
  userData = testFolder();
});

function setUp(displays = [laptop]) {
  const opened: { options: WindowOptions; window: TestWindow }[] = [];
  const messages: unknown[] = [];
  const open = (options: WindowOptions) => {
    const window = new TestWindow();
    opened.push({ options, window });
    return window;
  };
  // The policy below reads this object at each call, so a test can change the answer after the
  // window exists.
  const state = { holdsWork: false };
  const mainWindow = new MainWindow({
    // The window uses no other part of the shell.
    shell: {
      version: '1.2.3',
      paths: { userData },
      windows: { open, displays: () => displays },
    } as unknown as DesktopShell,
    settings: { loadInterfaceZoomFactor: () => 1.25, saveInterfaceZoomFactor: () => {} },
    pages: { sendToMainWindow: (action, params) => void messages.push([action, params]) },
    log: hostLogger,
    closePolicy: {
      // Closing ends in a hidden window here, so the same one can be brought forward later.
      handleMainWindowClose(event, window) {
        event.preventDefault();
        window.hide();
      },
      afterUnsavedInput: (next) => next(),
      // While work is held the continuation is dropped; otherwise it runs at once.
      afterWorkInPages: (next) => state.holdsWork || next(),
    },
    isQuitting: () => false,
    recordLifecycle: () => {},
  });
  return { mainWindow, opened, messages, state };
}

const small = { width: 280, height: 440, resizable: false };
const large = { width: 1100, height: 800, resizable: true };

// A missing file, a null phone and cut-off JSON all count as signed out, and none of them may stop
// the window from opening.
test.for<[what: string, userInfo: string | null, layout: object]>([
  ['nobody has signed in yet', null, small],
  ['the user has signed out', '{"phone": null}', small],
  ['the file is broken', '{"phone": "138', small],
  ['a user is signed in', '{"phone": "13800000000"}', large],
])('the window opens in the layout of its first view: %s', ([, userInfo, layout]) => {
  if (userInfo !== null) writeFileSync(join(userData, 'userInfo.json'), userInfo);
  const { mainWindow, opened } = setUp();
  mainWindow.createMainWindow();
  expect(opened[0]?.options).toMatchObject({ ...layout, title: 'Velmor(v1.2.3)' });
});

test('the window opens in the middle of the second display', () => {
  const { mainWindow, opened } = setUp([laptop, desk]);
  mainWindow.createMainWindow();
  // The sign-in size is 280 by 440: x is 1440 + round(2281 / 2) = 1440 + 1141, and y is round(1001
  // / 2) = 501, as Math.round takes halves up.
  expect(opened[0]?.options.position).toEqual({ x: 1440 + 1141, y: 501 });
});

test('the window is no higher than the screen', () => {
  writeFileSync(join(userData, 'userInfo.json'), '{"phone": "13800000000"}');
  const { mainWindow, opened } = setUp([{ id: 1, workArea: { x: 0, y: 28, width: 1366, height: 740 } }]);
  mainWindow.createMainWindow();
  // The height is min(800, 740) = 740, which fills the work area and leaves y at 28; x is (1366 -
  // 1100) / 2 = 133.
  expect(opened[0]?.options).toMatchObject({ width: 1100, height: 740, position: { x: 133, y: 28 } });
});

test('a later main window is a full one: policy, messages and zoom go with it', () => {
  const { mainWindow, opened, messages } = setUp();
  mainWindow.createMainWindow();
  const first = opened[0]?.window as TestWindow;
  // The flag is set directly because close() would go through the policy and only hide the window.
  first.destroyed = true;
  expect(mainWindow.current).toBeNull();

  mainWindow.bringForward();
  const second = opened[1]?.window as TestWindow;
  expect(mainWindow.current).toBe(second);
  second.tell('maximized', undefined);
  second.tell('minimized', undefined);
  expect(messages).toEqual([
    ['window:maximizedChanged', { maximized: true }],
    ['window:hidden', undefined],
  ]);
  second.close();
  expect([second.destroyed, second.visible]).toEqual([false, false]);

  mainWindow.bringForward();
  // The count stays at two: a hidden window is still the current one, so it is shown again and not
  // replaced.
  expect([second.visible, second.focused, opened.length]).toEqual([true, true, 2]);
});

test('a navigation loses the zoom, so it is set again', () => {
  const { mainWindow, opened } = setUp();
  mainWindow.createMainWindow();
  const page = opened[0]?.window.page as TestWindow['page'];
  expect(page.zoom).toBe(1.25);
  // Plays the part of a navigation that resets the factor; the load event must then bring back the
  // stored 1.25.
  page.zoom = 1;
  page.tell('load-finished', { url: page.url });
  expect(page.zoom).toBe(1.25);
});

test('a creation listener gets the current window and every later one', () => {
  const { mainWindow, opened } = setUp();
  mainWindow.createMainWindow();
  const seen: unknown[] = [];
  mainWindow.onCreated((window) => seen.push(window));
  mainWindow.createMainWindow();
  // indexOf compares by identity: the first window was handed over on subscribing, the second by
  // the later creation.
  expect(opened.map(({ window }) => seen.indexOf(window))).toEqual([0, 1]);
});

test('a new chat loads the pages only when they are not there, and a reload asks first', () => {
  const { mainWindow, opened, messages, state } = setUp();
  state.holdsWork = true;
  // There is no window yet, so this call creates one and sends no message.
  mainWindow.startNewChat();
  const window = opened[0]?.window as TestWindow;
  // The spies come after the creation, so the counts cover only the calls below.
  const [load, reload] = [vi.spyOn(window.page, 'loadDocument'), vi.spyOn(window.page, 'reload')];
  mainWindow.startNewChat();
  mainWindow.reload();
  expect([load.mock.calls.length, messages.at(-1)]).toEqual([0, ['window:newChat', undefined]]);
  expect(reload).not.toHaveBeenCalled();
  // A loading page is not live, so the next new chat loads the document and the message count
  // stays at 1.
  window.page.loading = true;
  state.holdsWork = false;
  mainWindow.startNewChat();
  mainWindow.reload();
  expect([load.mock.calls.length, messages.length, reload.mock.calls.length]).toEqual([1, 1, 1]);
});
