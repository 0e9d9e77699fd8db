import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { type BrowserContext, chromium, type Page } from 'playwright-core';
import { expect, vi } from 'vitest';
import { WAIT_LIMIT_MS } from '../../../shared/testing/until.ts';
import {
  type AppPageEvents,
  createDesktopShell,
  type DebuggerEvents,
  type DesktopShell,
  type PageViewEvents,
  type ShellEvents,
  type ShellWindow,
  type WindowEvents,
  type WindowOptions,
} from '../index.ts';
import { X11Windows } from '../windows/x11-windows.ts';
import { startTestDisplay } from './test-display.ts';

const DOCUMENT = `<!doctype html><html lang="zh"><meta charset="utf-8"><title>Document</title>
<script>window.sawPortAtOnce = 'port' in window</script>
<body style="margin: 0"><input id="field" autofocus style="width: 200px; height: 30px">`;
const PATIENCE = { timeout: WAIT_LIMIT_MS, interval: 20 };

/** Waits until there is an answer. */
export function eventually<Value>(ask: () => Value | Promise<Value>) {
  return vi.waitUntil(ask, PATIENCE);
}

/** Waits until the expectations inside hold. */
export function soon(check: () => unknown): Promise<unknown> {
  return vi.waitFor(check, PATIENCE);
}

type AllEvents = ShellEvents & WindowEvents & AppPageEvents & PageViewEvents & DebuggerEvents;

export function nextEvent<Name extends keyof AllEvents>(
  source: { on(name: NoInfer<Name>, listener: (event: unknown) => void): unknown },
  name: Name,
): Promise<AllEvents[Name]> {
  return new Promise((resolve) => source.on(name, (event) => resolve(event as AllEvents[Name])));
}

/**
 * Starts a shell for tests inside the test's process, with its own home folder. Its pages have their `PagePort` as
 * `port`.
 */
export class TestShell {
  private readonly seen = new Set<Page>();

  private constructor(
    readonly shell: DesktopShell,
    readonly home: string,
    private readonly context: BrowserContext,
    private readonly stopDesktop: () => Promise<void>,
  ) {}

  /** "desktop" is a display with a window manager. */
  static async start(screen: 'desktop' | 'headless'): Promise<TestShell> {
    const home = realpathSync(mkdtempSync(join(tmpdir(), 'velmor shell-')));
    const desktop = screen === 'desktop' ? await startDesktop(home) : null;
    const environment = {
      HOME: home,
      PATH: `${join(home, 'bin')}:${process.env.PATH}`,
      DISPLAY: desktop?.display,
      WAYLAND_DISPLAY: undefined,
      XDG_CONFIG_HOME: undefined,
      VELMOR_DEBUG_PORT: '0',
    };
    for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
    vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
    vi.spyOn(console, 'warn').mockImplementation(() => {});

    write(join(home, 'app/dist/index.html'), DOCUMENT);
    const shell = createDesktopShell({
      name: 'Velmor',
      version: '1.0.0',
      appFolder: join(home, 'app'),
      bridge: '(port, settings) => Object.assign(window, { port, settings })',
      bridgeSettings: { colour: 'blue' },
      channelsFromPages: ['say', 'ask'],
    });
    await shell.requestSingleInstanceLock();
    await shell.start();
    // The browser already has its first window, and the driver waits until that shows a document.
    await nextEvent(shell.windows.open({ width: 600, height: 400, title: 'First' }).page, 'load-finished');
    const portFile = join(shell.paths.userData, 'window-profile/DevToolsActivePort');
    const port = await vi.waitFor(() => Number.parseInt(readFileSync(portFile, 'utf8'), 10), PATIENCE);
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, {
      noDefaults: true,
      timeout: PATIENCE.timeout,
    });
    const [context] = browser.contexts();
    if (!context) throw new Error('The browser has no context.');
    context.setDefaultTimeout(PATIENCE.timeout);
    // Without a listener the driver answers the page's questions itself, and they are the shell's to answer.
    context.on('dialog', () => {});
    const running = new TestShell(shell, home, context, async () => desktop?.stop());
    await running.closeWindows();
    return running;
  }

  async open(options: Partial<WindowOptions> = {}): Promise<{ window: ShellWindow; page: Page }> {
    const window = this.shell.windows.open({ width: 600, height: 400, title: 'Window', ...options });
    await nextEvent(window.page, 'load-finished');
    await eventually(() => window.isFocused());
    return { window, page: await this.nextPage('/index.html') };
  }

  nextDialog(): Promise<Page> {
    return this.nextPage('/dialog');
  }

  pageCount(): number {
    return this.context.pages().length;
  }

  /** Acts as the user's own mouse and keyboard, or asks the display. */
  async xdotool(...words: (string | number)[]): Promise<string> {
    return (await promisify(execFile)('xdotool', words.map(String))).stdout.trim();
  }

  /** Makes a file in the home, and gives its path. */
  write(name: string, content: string | Buffer, mode?: number): string {
    return write(join(this.home, name), content, mode);
  }

  async closeWindows(): Promise<void> {
    await Promise.all(this.context.pages().map((page) => page.close()));
    await eventually(() => this.shell.windows.all().length === 0);
  }

  async stop(): Promise<void> {
    // The type says that it never returns; here the end of the process is only pretended.
    (this.shell.exit as (code: number) => void)(0);
    // The browsers write to their profiles while they leave.
    await soon(() => expect(promisify(execFile)('pgrep', ['-f', this.home])).rejects.toThrow());
    await this.stopDesktop();
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    rmSync(this.home, { recursive: true, force: true, maxRetries: 10 });
  }

  private async nextPage(path: string): Promise<Page> {
    const page = await eventually(() =>
      this.context.pages().find((each) => !this.seen.has(each) && each.url().includes(path)),
    );
    this.seen.add(page);
    return page;
  }
}

async function startDesktop(home: string): Promise<{ display: string; stop(): Promise<void> }> {
  const display = await startTestDisplay();
  // The first key changes the display's keyboard, and a window manager misses its shortcuts while it follows that.
  await promisify(execFile)('xdotool', ['key', 'shift'], { env: { ...process.env, DISPLAY: display.name } });
  const manager = spawn('openbox', {
    env: { PATH: process.env.PATH, HOME: home, DISPLAY: display.name },
    stdio: 'ignore',
  });
  await once(manager, 'spawn');
  const windows = await X11Windows.open(display.name);
  await eventually(() => windows?.hasWindowManager());
  windows?.close();
  return {
    display: display.name,
    async stop() {
      manager.kill('SIGKILL');
      await display.stop();
    },
  };
}

function write(path: string, content: string | Buffer, mode?: number): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content, { mode });
  return path;
}
