/*
 * Tests the desktop shell from outside: `xdotool` acts as the user on an X display, and scripts in
 * the page tell what the document sees. One shell serves all the tests, and its windows are closed
 * after each, so a test that changes the theme sets it back. Windows, browser and display settle
 * at their own pace, which is why checks are repeated through `soon` and `eventually`, and `after`
 * ties an action to the event it must cause.
 */
import { execFileSync } from 'node:child_process';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { ShellWindow, WindowEvents } from '../index.ts';
import { eventually, nextEvent, soon, TestShell } from '../testing/test-shell.ts';

/**
 * The inner size is that of the page without any frame, which is also what the window options ask
 * for.
 */
const BOUNDS = '[screenX, screenY, innerWidth, innerHeight]';

let running: TestShell;

beforeAll(async () => {
  running = await TestShell.start('desktop');
});
afterEach(() => running.closeWindows());
afterAll(() => running.stop());

const activeTitle = () => running.xdotool('getactivewindow', 'getwindowname');
/**
 * `xdotool search` fails when nothing matches, so a rejection means "not on screen". The title is
 * used as a regular expression, and a caller may pass a pattern.
 */
const isOnScreen = (title: string) =>
  running.xdotool('search', '--onlyvisible', '--name', `^${title}$`).then(Boolean, () => false);

/**
 * The wait for the event begins before the action, so an event fired during the action is not
 * missed.
 */
async function after(window: ShellWindow, event: keyof WindowEvents, act: () => unknown): Promise<void> {
  await Promise.all([nextEvent(window, event), act()]);
}

test('a window gets its place and size, holds them against the user while fixed, and can be centred', async () => {
  // The sizes and centred positions expected below are calculated from this work area.
  expect(running.shell.windows.displays()).toMatchObject([{ workArea: { x: 0, y: 0, width: 1280, height: 900 } }]);
  const { window, page } = await running.open({
    width: 280,
    height: 440,
    position: { x: 40, y: 60 },
    resizable: false,
  });
  await soon(async () => expect(await page.evaluate(BOUNDS)).toEqual([40, 60, 280, 440]));
  window.center();
  // Centred: (1280 - 280) / 2 = 500 and (900 - 440) / 2 = 230.
  await soon(async () => expect(await page.evaluate(BOUNDS)).toEqual([500, 230, 280, 440]));
  const id = await running.xdotool('getactivewindow');
  // A fixed size must be known to the window manager, which is what holds the user back. It is
  // read from the window's properties, not from the shell.
  await soon(() => expect(execFileSync('xprop', ['-id', id]).toString()).toContain('maximum size: 280 by 440'));

  window.setResizable(true);
  window.setMinimumSize(400, 600);
  window.setSize(1100, 800);
  window.center();
  // (1280 - 1100) / 2 = 90 and (900 - 800) / 2 = 50.
  await soon(async () => expect(await page.evaluate(BOUNDS)).toEqual([90, 50, 1100, 800]));
  await soon(async () => {
    // The resize is part of the retry, because an attempt made before the new limits have reached
    // the display would prove nothing. 100 by 100 is below the minimum and must end as 400 by 600.
    await running.xdotool('windowsize', id, 100, 100);
    expect(window.getSize()).toEqual({ width: 400, height: 600 });
  });
});

test('the host’s title wins over the document’s, unless the window follows its page', async () => {
  const { window, page } = await running.open({ title: '主窗口' });
  await page.evaluate(`document.title = 'Other'`);
  // The new document brings its own title again, so the host's title has to survive a script's
  // change and a load.
  await window.page.reload();
  await soon(async () => expect(await activeTitle()).toBe('主窗口'));
  window.setTitle('50%');
  await soon(async () => expect(await activeTitle()).toBe('50%'));

  const preview = await running.open({ title: '文件预览', titleFollowsPage: true, hash: 'file-preview?name=a' });
  expect(await preview.page.evaluate('location.hash')).toBe('#file-preview?name=a');
  // The title from the options gives way to the one in the document.
  await soon(async () => expect(await activeTitle()).toBe('Document'));
  expect(running.shell.windows.focused()).toBe(preview.window);
  await after(window, 'focused', () => window.focus());
  expect(running.shell.windows.focused()).toBe(window);
});

test('the close button asks the host, which can hide the window instead, and the page keeps running', async () => {
  const { window, page } = await running.open();
  // This mark lives only as long as the document. Reading it after the window was hidden shows
  // that the page was not loaded anew.
  await page.evaluate('window.kept = 1');
  const stopHolding = window.on('close', (event) => {
    event.preventDefault();
    window.hide();
  });
  await after(window, 'close', () => running.xdotool('key', 'alt+F4'));
  await eventually(async () => !(await isOnScreen('Window')));
  expect([window.isVisible(), window.isDestroyed(), await page.evaluate('kept')]).toEqual([false, false, 1]);

  await after(window, 'focused', () => [window.show(), window.focus()]);
  await eventually(() => isOnScreen('Window'));
  // Being visible is not enough: a window that was hidden may have lost the keyboard, so a real
  // key press must arrive in the field.
  await running.xdotool('key', 'a');
  await soon(async () => expect(await page.inputValue('#field')).toBe('a'));
  stopHolding();
  // Listen before closing, since 'all-closed' follows in a microtask after 'closed' and could be
  // over by the time the next line runs.
  const allClosed = nextEvent(running.shell, 'all-windows-closed');
  await after(window, 'closed', () => running.xdotool('key', 'alt+F4'));
  await allClosed;
  await eventually(() => page.isClosed());
});

test('maximising and minimising are reported, whoever has caused them', async () => {
  const { window } = await running.open();
  await after(window, 'maximized', () => window.maximize());
  await eventually(() => window.getSize().width === 1280);
  await after(window, 'unmaximized', () => window.unmaximize());
  // Here the user's side minimises the window, so the shell can learn of it only from the display.
  await after(window, 'minimized', () => running.xdotool('getactivewindow', 'windowminimize'));
  await soon(() => expect([window.isMinimized(), window.isFocused()]).toEqual([true, false]));
  await after(window, 'restored', () => window.restore());
  window.toggleFullScreen();
  // Full screen takes the whole height of 900. Leaving it must bring back the former height of
  // 400.
  await eventually(() => window.getSize().height === 900);
  window.toggleFullScreen();
  await eventually(() => window.getSize().height === 400);
});

test('a zoomed page is laid out for less room, follows the window’s size, and is hit where it is seen', async () => {
  const { window, page } = await running.open({ position: { x: 100, y: 100 } });
  window.page.setZoomFactor(1.25);
  // The window is 600 by 400, and 600 / 1.25 = 480, 400 / 1.25 = 320.
  await soon(async () => expect(await page.evaluate('[innerWidth, innerHeight]')).toEqual([480, 320]));
  await running.xdotool('getactivewindow', 'windowsize', 1000, 500);
  // The layout size is calculated anew for each window size: 1000 / 1.25 = 800 and 500 / 1.25 =
  // 400.
  await soon(async () => expect(await page.evaluate('[innerWidth, innerHeight]')).toEqual([800, 400]));
  await page.evaluate('onclick = (event) => { window.hit = [event.clientX, event.clientY] }');
  await soon(async () => {
    await running.xdotool('mousemove', 100 + 900, 100 + 450, 'click', 1);
    // The window stands at (100, 100), so the click falls 900 by 450 pixels inside it. Divided by
    // 1.25 that is (720, 360) in the page's own coordinates.
    expect(await page.evaluate('window.hit')).toEqual([720, 360]);
  });
  window.page.setZoomFactor(1);
  await soon(async () => expect(await page.evaluate('[innerWidth, innerHeight]')).toEqual([1000, 500]));
});

test('the theme reaches open windows and later ones', async () => {
  const isDark = `matchMedia('(prefers-color-scheme: dark)').matches`;
  const first = await running.open();
  running.shell.windows.setThemeSource('dark');
  await first.page.waitForFunction(isDark);
  // This window opens after the change, so it must take the theme over when it is created.
  expect(await (await running.open()).page.evaluate(isDark)).toBe(true);
  running.shell.windows.setThemeSource('system');
  // Polls by a timer instead of by animation frames, which a page behind another window may not
  // get.
  await first.page.waitForFunction(`!${isDark}`, null, { polling: 20 });
});

test('a frameless window is moved by its drag region, but not by the controls in it', async () => {
  const { page } = await running.open({ frame: 'none', alwaysOnTop: true, position: { x: 100, y: 100 } });
  await page.evaluate(`document.body.innerHTML =
    '<div style="-webkit-app-region: drag; height: 200px"><p style="-webkit-app-region: no-drag; margin: 0; height: 50px"></p></div>'`);
  const drag = (y: number, by: number) =>
    running.xdotool('mousemove', 300, y, 'mousedown', 1, 'mousemove', 300 + by, y + by, 'mouseup', 1);
  // The window's top is at 100, so 110 lies in the 50 pixels excluded from dragging, and 200 lies
  // below them in the drag region.
  await drag(110, 10);
  await drag(200, 40);
  // Only the second drag counts: 100 + 40 = 140. Had the first one moved the window too, it would
  // be at 150.
  await soon(async () => expect(await page.evaluate('[screenX, screenY]')).toEqual([140, 140]));
});

test('shortcuts go to the host, then to the menu, then to the page, and never to the browser', async () => {
  const [newChat, zoom] = [vi.fn(), vi.fn()];
  const submenu = [
    { label: 'New', shortcut: 'CmdOrCtrl+N', action: newChat },
    { label: 'Zoom', shortcut: 'CmdOrCtrl+0', claimsShortcut: false, action: zoom },
  ];
  running.shell.windows.setApplicationMenu([{ label: 'File', submenu }]);
  const { window, page } = await running.open();
  window.page.on('key-input', (input) => input.key === '-' && input.preventDefault());
  // Names of three or more characters are left out, which drops "Control" but keeps "F5".
  await page.evaluate(`window.keys = [];
    document.addEventListener('keydown', (event) => { event.stopPropagation(); event.key.length < 3 && keys.push(event.key) })`);

  await running.xdotool('key', 'ctrl+minus', 'ctrl+n', 'ctrl+0', 'ctrl+w', 'ctrl+t', 'F5', 'a', 'ctrl+a', 'b');
  await soon(async () => expect(await page.inputValue('#field')).toBe('b'));
  // "-" went to the listener and "n" to the menu. "0" arrives because its item does not claim the
  // shortcut, and the rest because no item has them.
  expect(await page.evaluate('keys')).toEqual(['0', 'w', 't', 'F5', 'a', 'a', 'b']);
  await soon(() => expect([newChat.mock.calls.length, zoom.mock.calls.length]).toEqual([1, 0]));
  // Ctrl+W and Ctrl+T reached the page without closing the window or opening another page.
  expect([window.isDestroyed(), running.pageCount()]).toEqual([false, 1]);

  // An element that uses a key itself gets it before the menu does, and no other key.
  await page.evaluate(`keys.length = 0; document.querySelector('#field').dataset.ownShortcuts = 'd n'`);
  // The focused field now names "n" as its own, so the menu's count stays at one. The host still
  // takes Ctrl+Minus, which the field does not name.
  await running.xdotool('key', 'ctrl+n', 'ctrl+minus', 'c');
  await soon(async () => expect(await page.evaluate('keys')).toEqual(['n', 'c']));
  expect(newChat).toHaveBeenCalledOnce();
});

test('a load that the user stops with Escape is repeated, before and after the new document has begun', async () => {
  const { window, page } = await running.open();
  const browser = await page.context().newCDPSession(page);
  const loadsAgain = () =>
    soon(async () =>
      expect(await page.evaluate(`!('old' in window) && Boolean(document.querySelector('#field'))`)).toBe(true),
    );
  await page.evaluate('window.old = true');
  // Stops the load while its request is held, before any new document exists. The interception
  // then ends, so that the repeated request is not held as well.
  browser.once('Fetch.requestPaused', async () => {
    await browser.send('Page.stopLoading');
    await browser.send('Fetch.disable');
  });
  await browser.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
  void window.page.reload();
  await loadsAgain();

  await page.evaluate('window.old = true');
  await browser.send('Page.enable');
  // Stops the load from within the new document. Session storage outlives the reload, so the
  // repeated load finds the mark and runs to its end; without it every repetition would be stopped
  // again.
  await browser.send('Page.addScriptToEvaluateOnNewDocument', {
    source: 'if (!sessionStorage.stopped) { sessionStorage.stopped = true; stop(); }',
  });
  void window.page.reload();
  await loadsAgain();
});

test('a tap on Alt shows the menus; their items work by keyboard and mouse, on the page’s own selection', async () => {
  const about = vi.fn();
  running.shell.windows.setApplicationMenu([
    { label: 'Velmor', submenu: [{ label: '关于', shortcut: 'CmdOrCtrl+Plus', action: about }] },
    {
      label: '编辑',
      submenu: [{ label: '剪切', action: 'cut' }, { separator: true }, { label: '粘贴', action: 'paste' }],
    },
  ]);
  const { page } = await running.open();
  const showMenus = async () => {
    await running.xdotool('key', 'alt');
    await page.getByRole('menubar').waitFor();
  };
  await page.fill('#field', 'words');
  // Cutting needs this selection, and opening the menus must not destroy it.
  await page.locator('#field').selectText();

  await showMenus();
  await running.xdotool('key', 'Right', 'Down', 'Return');
  await soon(async () => expect(await page.inputValue('#field')).toBe(''));
  await showMenus();
  // Left from the first menu leads round to the last, and Up to its last item, which pastes.
  await running.xdotool('key', 'Left', 'Up', 'Return');
  await soon(async () => expect(await page.inputValue('#field')).toBe('words'));

  await showMenus();
  await page.getByRole('menuitem', { name: 'Velmor' }).click();
  // "CmdOrCtrl+Plus" is shown as "Ctrl++": the modifier is shortened first, then "Plus" becomes
  // the sign.
  await page.getByRole('menuitem', { name: '关于 Ctrl++' }).click();
  await eventually(() => about.mock.calls.length === 1);
  await page.getByRole('menubar').waitFor({ state: 'detached' });
});

test('an image on the clipboard reaches the host as a JPEG', async () => {
  const { page } = await running.open();
  await page.evaluate(`(async () => {
    const { canvas } = new OffscreenCanvas(8, 8).getContext('2d');
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
  })()`);
  const image = await eventually(() => running.shell.system.readClipboardImage(90));
  // Every JPEG begins with the bytes ff d8, while the page has put a PNG on the clipboard.
  expect(image.subarray(0, 2).toString('hex')).toBe('ffd8');
});

test('developer tools open at a usable size and close, and the theme stays', async () => {
  const { window, page } = await running.open();
  const isDark = () => page.evaluate(`matchMedia('(prefers-color-scheme: dark)').matches`);
  running.shell.windows.setThemeSource('dark');
  // Registered at once, so that the shared shell gets its theme back even if a later check fails.
  onTestFinished(() => running.shell.windows.setThemeSource('system'));
  await eventually(isDark);
  // Notes that the scheme has changed while the tools attach. Waiting for this mark first makes
  // the next check of `isDark` test the restored theme, not the one from before the reset.
  await page.evaluate(`matchMedia('(prefers-color-scheme: dark)').onchange = () => (window.wasReset = true)`);

  window.page.toggleDeveloperTools();
  await soon(async () => {
    expect(await running.xdotool('search', '--name', '^DevTools', 'getwindowgeometry')).toContain('1000x700');
  });
  await eventually(() => page.evaluate('window.wasReset'));
  await eventually(isDark);
  window.page.toggleDeveloperTools();
  await eventually(async () => !(await isOnScreen('DevTools.*')));
  await eventually(isDark);
});

test('a window that is closed before it has appeared leaves nothing behind', async () => {
  // Closed in the same turn, before the browser has delivered a page. `WindowPage.connect` closes
  // a page that arrives for a destroyed window.
  running.shell.windows.open({ width: 300, height: 300, title: 'Never' }).close();
  // The opener works through its queue one by one, so this window comes up only after the
  // abandoned request has been dealt with.
  const { window } = await running.open();
  await eventually(() => running.pageCount() === 1);
  expect(running.shell.windows.all()).toEqual([window]);
  await soon(async () => expect(await activeTitle()).toBe('Window'));
});

test('a quit can be prevented by a listener or by a window; else it closes the windows and ends with 0', async () => {
  const { shell } = running;
  const { window } = await running.open();
  const events: string[] = [];
  for (const name of ['about-to-quit', 'quit', 'all-windows-closed'] as const) shell.on(name, () => events.push(name));
  window.on('closed', () => events.push('closed'));
  const exit = vi.spyOn(shell, 'exit').mockImplementation((code) => events.push(`exit ${code}`) as never);

  // Each way of preventing is tried alone, and its listener is removed before the next.
  for (const hold of [
    () => shell.on('quit-requested', (event) => event.preventDefault()),
    () => window.on('close', (event) => event.preventDefault()),
  ]) {
    const release = hold();
    shell.quit();
    release();
  }
  // A prevented quit must leave no trace, not even 'about-to-quit'.
  expect(events).toEqual([]);
  shell.quit();
  // Checked in the same turn as the quit, before the microtask in which 'all-closed' is emitted,
  // so 'all-windows-closed' is not in the list.
  expect(events).toEqual(['closed', 'about-to-quit', 'quit', 'exit 0']);
  exit.mockRestore();
});
