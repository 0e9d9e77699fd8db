/*
 * Tries `X11Windows` on a real Chromium with a display of its own. The tests share one browser
 * window: what they do through the X connection is checked there and, over the protocol session,
 * inside the page. Setup goes from display to browser to page session, and teardown ends the
 * browser before its display and folder go.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { type ChromiumProcess, startChromium } from '../chromium/chromium-process.ts';
import type { ProtocolSession } from '../chromium/protocol-client.ts';
import { startTestDisplay } from '../testing/test-display.ts';
import { X11Windows } from './x11-windows.ts';

let display: Awaited<ReturnType<typeof startTestDisplay>>;
let folder: string;
let browser: ChromiumProcess;
let page: ProtocolSession;
let windows: X11Windows;

beforeAll(async () => {
  display = await startTestDisplay();
  folder = await mkdtemp(join(tmpdir(), 'velmor-x11-'));
  const document = join(folder, 'report.html');
  await writeFile(document, '<meta charset="utf-8"><title>报告</title><input autofocus>');
  vi.stubEnv('DISPLAY', display.name);
  vi.stubEnv('VELMOR_CHROMIUM_FLAGS', '--no-sandbox');
  browser = startChromium({
    profileFolder: folder,
    switches: ['--ozone-platform=x11', `--app=file://${document}`],
  });
  // The browser has no page target right after its start, so this asks again until one is listed.
  const targetId = await vi.waitUntil(
    async () =>
      (await browser.client.browser.send('Target.getTargets')).targetInfos.find(({ type }) => type === 'page')
        ?.targetId,
    { timeout: 100_000 },
  );
  page = await browser.client.attach(targetId);
  const opened = await X11Windows.open(display.name);
  if (!opened) throw new Error('no connection to the test display');
  windows = opened;
});

afterAll(async () => {
  // The optional calls let the cleanup run even if the setup failed halfway.
  windows?.close();
  browser?.client.close();
  await browser?.ended;
  await display?.stop();
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

async function mainWindow() {
  // The title comes from the page written in the setup. Hidden windows are found too, so this also
  // works after `hide`.
  const find = async () => (await windows.ofProcess(browser.process.pid ?? 0)).find(({ title }) => title === '报告');
  return vi.waitUntil(find, { timeout: 100_000 });
}

async function evaluate(expression: string): Promise<unknown> {
  return (await page.send('Runtime.evaluate', { expression, returnByValue: true })).result.value;
}

test('a hidden window disappears while its page keeps running, and returns with the keyboard focus', async () => {
  const { id, mapped } = await mainWindow();
  expect(mapped).toBe(true);
  // A reload would lose this global, so reading 1 later shows that the same document still runs.
  await evaluate('window.kept = 1');

  await windows.hide(id);
  expect((await mainWindow()).mapped).toBe(false);
  expect(await evaluate('window.kept')).toBe(1);

  await windows.show(id);
  // X gives the focus only to a viewable window, so `show` has to come first.
  await windows.focus(id);
  expect((await mainWindow()).mapped).toBe(true);
  // The page learns of its focus through an event, some time after the call has returned.
  await vi.waitUntil(() => evaluate('document.hasFocus()'));
});

test('a bare display has no window manager, and requests about a window that is gone are harmless', async () => {
  expect(await windows.hasWindowManager()).toBe(false);
  // The id names no window; the X error is swallowed, so the call still resolves.
  await windows.hide(0x7777777);
  await windows.setMaximized(0x7777777, true);
  expect(await windows.isMaximized(0x7777777)).toBe(false);
  expect(await windows.ofProcess(1)).toEqual([]);
});

test('without a display there is nothing to steer', async () => {
  expect(await X11Windows.open('')).toBeNull();
  // A failed connection must come back as null, not as a rejection.
  expect(await X11Windows.open(':4711')).toBeNull();
});
