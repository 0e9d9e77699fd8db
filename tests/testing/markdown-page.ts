/*
 * Builds a test page with Vite, serves the result from a local HTTP server and drives it in
 * Chromium through Playwright. The started browser owns the build folder, the server and one list
 * of stray requests that its pages share, so it must be stopped at the end. Opening a page
 * installs the fake host before navigation. From then on, calls from the page to its host end in
 * `answer`, which records each message and replies from the real disk.
 */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ActionMessage } from '@velmor/shared/action-message';
import { chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { sendFile } from '../../platform/desktop-shell/channel/send-file.ts';
import { findChromium } from '../../platform/desktop-shell/chromium/chromium-process.ts';
import { WAIT_LIMIT_MS } from '../../shared/testing/until.ts';

const PAGES = fileURLToPath(new URL('../../pages', import.meta.url));
const DOCUMENT = 'conversation/markdown/testing/test-page.html';

/** Globals of the page, for functions that run there. */
declare const testPage: { show(props: object): void };

/** Builds and serves a page with one Markdown view, and starts a Chromium for it. */
export async function startMarkdownBrowser() {
  const outDir = mkdtempSync(join(tmpdir(), 'velmor-markdown-'));
  await build({
    configFile: join(PAGES, 'vite.config.ts'),
    logLevel: 'error',
    define: { 'process.env.NODE_ENV': '"production"' },
    oxc: { jsx: { development: false } },
    build: { outDir, rolldownOptions: { input: join(PAGES, DOCUMENT) } },
  });

  /** All requests that are not for a file of the page. */
  const strayRequests: string[] = [];
  const server = createServer((request, response) => {
    // The query stays in the path, so a URL with one matches no built file. A request for `/leak`
    // looks for `leak` in `outDir`, finds none, is recorded and gets a 404.
    const path = join(outDir, request.url ?? '');
    if (isFile(path)) return void sendFile(request, response, path, {}).catch(() => response.destroy());
    strayRequests.push(request.url ?? '');
    response.writeHead(404).end();
  });
  // Port 0 lets the system pick a free port, which `address()` can tell only once the server
  // listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const browser = await chromium.launch({ executablePath: findChromium(), timeout: WAIT_LIMIT_MS });

  return {
    origin,
    strayRequests,
    async open(): Promise<MarkdownPage> {
      const page = await browser.newPage({
        viewport: { width: 1100, height: 800 },
        permissions: ['clipboard-read', 'clipboard-write'],
      });
      return MarkdownPage.open(page, `${origin}/${DOCUMENT}`);
    },
    async stop(): Promise<void> {
      // The browser goes first, because its open connections would keep the server from closing.
      await browser.close();
      server.close();
      rmSync(outDir, { recursive: true });
    },
  };
}

export type MarkdownBrowser = Awaited<ReturnType<typeof startMarkdownBrowser>>;

/** The page with a host that only reads files. */
export class MarkdownPage {
  readonly hostRequests: ActionMessage[] = [];
  /** The details of the events that ask the side panel to open something. */
  readonly opened: unknown[] = [];
  readonly errors: string[] = [];

  private constructor(readonly page: Page) {}

  static async open(page: Page, address: string): Promise<MarkdownPage> {
    const view = new MarkdownPage(page);
    // On a busy machine, a dozen diagrams take longer than the default limit.
    page.setDefaultTimeout(WAIT_LIMIT_MS);
    page.on('pageerror', (error) => view.errors.push(error.message));
    await page.exposeFunction('askHost', (message: ActionMessage) => view.answer(message));
    await page.exposeFunction('reportOpened', (target: unknown) => view.opened.push(target));
    // Init scripts run in every frame before the page's own scripts. The check gives the bridge to
    // the top frame only, while the listener is added in frames too.
    await page.addInitScript(`
      if (window === top) hostBridge = { requestToHost: askHost, sendToHost() {} };
      addEventListener('browser:open-url-in-tab', (event) => reportOpened(event.detail));`);
    await page.goto(address);
    return view;
  }

  /** Sets these properties of the view and waits for its libraries and diagrams. */
  async show(source: string, props: Record<string, unknown> = {}): Promise<void> {
    await this.page.evaluate((all) => testPage.show(all), { source, ...props });
    // While streaming, elements with `data-mermaid` may remain, so only the pending marks are
    // waited for.
    const pending = props.streaming ? '.markdown-pending' : '.markdown-pending, [data-mermaid]';
    await this.page.waitForFunction(`!document.querySelector('${pending}')`);
  }

  /** Calls one of the functions of the test page. */
  call<Result>(name: string, ...values: unknown[]): Promise<Result> {
    // The arguments travel as JSON text: `call('f', 1, 'a')` evaluates `testPage.f(...[1,"a"])`.
    // An `undefined` argument arrives as `null`.
    return this.page.evaluate(`testPage.${name}(...${JSON.stringify(values)})`);
  }

  async setDark(dark: boolean): Promise<void> {
    await this.page.evaluate(`document.documentElement.classList.toggle('dark', ${dark})`);
  }

  private answer(message: ActionMessage): unknown[] {
    this.hostRequests.push(message);
    const params = message.params as { filePaths?: string[]; filePath?: string; path?: string };
    const { filePaths = [], path = params.filePath ?? '' } = params;
    if (message.action === 'fileOps:infoBatch') {
      // If only `/a` is a file, `['/a', '/b']` gives `{ '/a': true, '/b': false }`.
      return [{ code: 0, data: Object.fromEntries(filePaths.map((each) => [each, isFile(each)])) }];
    }
    if (message.action === 'fileOps:exists') return [{ code: 0, data: isFile(path) }];
    if (message.action === 'fileOps:info' && isFile(path)) {
      const { size, mtime: modified } = statSync(path);
      return [{ code: 0, data: { isFile: true, size, modified } }];
    }
    // Every other action counts as a read, with the bytes as plain numbers: a file holding `hi`
    // gives `[104, 105]`. A missing file gives an empty array, also for `fileOps:info`, which
    // falls through to here.
    return isFile(path) ? [{ code: 0, data: { buffer: [...readFileSync(path)] } }] : [];
  }
}

function isFile(path: string): boolean {
  // A missing path gives `undefined` instead of an exception, hence false, as for a folder. Other
  // errors, such as denied access, still throw.
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}
