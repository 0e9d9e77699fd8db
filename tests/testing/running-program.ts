import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ActionMessage } from '@velmor/shared/action-message';
import type { ActionsOf, ParamsOf, ReplyOf } from '@velmor/shared/actions/action';
import type { HostActions, PageMessages } from '@velmor/shared/actions/host-actions';
import type { HostBridge } from '@velmor/shared/actions/page-bridge';
import { type Browser, chromium, type Page } from 'playwright-core';
import type { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { START_LIMIT_MS, until, WAIT_LIMIT_MS } from '../../shared/testing/until.ts';
import type { TestHome } from './test-home.ts';

export const ENTRY_SCRIPT = fileURLToPath(new URL('../../packages/main/main.mjs', import.meta.url));

export const PHONE = '13800138000';

/** The driver's own limit is 30 seconds. */
export const PATIENCE = { timeout: WAIT_LIMIT_MS };
export const START = { timeout: START_LIMIT_MS };

/** What a function that is sent into the page finds there. */
declare const hostBridge: HostBridge;
declare const heardFromHost: ActionMessage[];
declare const noticesShown: Set<string>;

const RECORD_NOTICES = `{
  globalThis.noticesShown = new Set();
  const notice = '[role="alert"], .ant-message';
  const record = (element) => element && noticesShown.add(element.textContent);
  const look = ({ target, addedNodes }) => {
    record((target.closest ? target : target.parentElement)?.closest(notice));
    for (const node of addedNodes) if (node.matches) [node, ...node.querySelectorAll(notice)].forEach((each) => each.matches(notice) && record(each));
  };
  new MutationObserver((changes) => changes.forEach(look)).observe(document.body, { subtree: true, childList: true, characterData: true });
}`;

export interface ProgramOptions {
  home: TestHome;
  cloud: Pick<RunningCloud, 'origin' | 'codeFor'>;
  /** Without one the program runs headless. */
  display?: string;
  /** The launcher of a packed version, to start in place of the checkout. */
  launcher?: string;
  arguments?: string[];
  environment?: NodeJS.ProcessEnv;
}

/** The built host as a process, started as a user's desktop starts it. */
export class HostProcess {
  readonly process: ChildProcess;
  /** The exit status, or the name of the signal that ended it. */
  readonly ended: Promise<number | string | null>;
  /** What it has written to the terminal. */
  output = '';

  constructor({ home, cloud, display, launcher, arguments: extra = [], environment }: ProgramOptions) {
    this.process = spawn(launcher ?? process.execPath, launcher ? extra : [ENTRY_SCRIPT, ...extra], {
      env: {
        ...home.environment(),
        VELMOR_CLOUD_ORIGIN: cloud.origin,
        ...(display && { DISPLAY: display }),
        ...environment,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    for (const stream of [this.process.stdout, this.process.stderr])
      stream?.on('data', (text) => (this.output += text));
    this.ended = new Promise((resolve) => this.process.once('exit', (code, signal) => resolve(code ?? signal)));
  }

  stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | string | null> {
    this.process.kill(signal);
    return this.ended;
  }
}

/** The running program, and the page of its main window for the test to drive. */
export class RunningProgram {
  private constructor(
    readonly host: HostProcess,
    readonly browser: Browser,
    readonly page: Page,
    private readonly cloud: ProgramOptions['cloud'],
  ) {}

  static start(options: ProgramOptions): Promise<RunningProgram> {
    for (const earlier of portFiles(options.home)) rmSync(earlier);
    const host = new HostProcess({ ...options, environment: { VELMOR_DEBUG_PORT: '0', ...options.environment } });
    return RunningProgram.attach(host, options);
  }

  static async attach(host: HostProcess, options: ProgramOptions): Promise<RunningProgram> {
    try {
      const findPort = () => {
        if (host.process.exitCode !== null) throw new Error('The host has ended.');
        return portFiles(options.home).map((file) => Number.parseInt(readFileSync(file, 'utf8'), 10))[0];
      };
      const port = await until('the debug port', findPort, START_LIMIT_MS);
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true, ...START });
      const [context] = browser.contexts();
      // Without a listener the driver answers the page's questions itself, and they are the shell's to answer.
      context?.on('dialog', () => {});
      context?.setDefaultTimeout(PATIENCE.timeout);
      const findWindow = () => context?.pages().find((each) => each.url().includes('index.html'));
      const page = await until('the main window', findWindow, START_LIMIT_MS);
      await page.waitForFunction('globalThis.hostBridge && document.readyState === "complete"', undefined, START);
      const program = new RunningProgram(host, browser, page, options.cloud);
      await program.listen();
      return program;
    } catch (error) {
      await host.stop('SIGKILL');
      throw new Error(`The program did not start. It said:\n${host.output}`, { cause: error });
    }
  }

  /** Asks the host as the page does. */
  async request<Name extends ActionsOf<HostActions, 'request'>>(
    action: Name,
    ...[params]: ParamsOf<HostActions[Name]>
  ): Promise<ReplyOf<HostActions[Name]>> {
    const message: ActionMessage = { action, params };
    const replies = await this.page.evaluate((sent) => hostBridge.requestToHost(sent), message);
    if (replies.length === 0) throw new Error(`Nobody serves "${action}".`);
    return replies[0] as ReplyOf<HostActions[Name]>;
  }

  async send<Name extends ActionsOf<HostActions, 'send'>>(
    action: Name,
    ...[params]: ParamsOf<HostActions[Name]>
  ): Promise<void> {
    const message: ActionMessage = { action, params };
    await this.page.evaluate((sent) => hostBridge.sendToHost(sent), message);
  }

  /** Fetches from inside the page, `app://` or the agent server: a GET, or a POST when there is a body. */
  fetch<Answer = unknown>(
    url: string,
    body?: unknown,
    headers: Record<string, string> = {},
  ): Promise<{ status: number; data: Answer }> {
    const init = {
      method: body === undefined ? 'GET' : 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify(body),
    };
    return this.page.evaluate(
      async (request) => {
        const response = await fetch(request.url, request.init);
        const text = await response.text();
        return { status: response.status, data: text === '' ? null : JSON.parse(text) };
      },
      { url, init },
    );
  }

  /** The messages of one kind that the host has sent to the page, oldest first. A reload of the page forgets them. */
  heard<Name extends keyof PageMessages>(action: Name): Promise<PageMessages[Name][]> {
    return this.page.evaluate(
      (name) => heardFromHost.filter((each) => each.action === name).map((each) => each.params),
      action as string,
    ) as Promise<PageMessages[Name][]>;
  }

  /** Waits for such a message. */
  hears<Name extends keyof PageMessages>(
    action: Name,
    wanted: (params: PageMessages[Name]) => boolean = () => true,
  ): Promise<PageMessages[Name]> {
    return until(`the message "${action}"`, async () => (await this.heard(action)).find(wanted));
  }

  /**
   * Waits until a toast or an alert of the page shows this text, or has shown it: on a busy machine it may close before
   * the test looks. The next call for the same text waits for another one.
   */
  async notice(text: string): Promise<void> {
    await this.page.waitForFunction((wanted) => {
      const notice = [...noticesShown].find((shown) => shown.includes(wanted));
      return notice !== undefined && noticesShown.delete(notice);
    }, text);
  }

  /** Waits for a message box or file dialog of the shell. It is a page like any other, to be answered as a user would. */
  dialog(): Promise<Page> {
    return until('a dialog', () =>
      this.page
        .context()
        .pages()
        .find((each) => each.url().endsWith('/dialog')),
    );
  }

  /** Chooses a file or folder in the shell's dialog, as soon as that opens. */
  async choosePath(path: string): Promise<void> {
    const dialog = await this.dialog();
    await dialog.getByLabel(/^(路径|Path)$/).fill(path);
    // Later, because the dialog may be gone before the driver has seen the end of its click.
    await dialog
      .getByRole('button', { name: /^(打开|选择|Open|Choose)$/ })
      .evaluate((button) => void setTimeout(() => button.click()));
    await until('the dialog to close', () => dialog.isClosed());
  }

  /** Signs in by the two actions behind the login view, and gives the session's token. */
  async signIn(phone = PHONE): Promise<string> {
    await this.request('getVerifyCode', { phone });
    const answer = await this.request('verifyCode', { phone, code: await this.cloud.codeFor(phone) });
    if (!answer.data?.session_id) throw new Error(`The sign-in failed: ${answer.msg}`);
    return answer.data.session_id;
  }

  async stop(signal?: NodeJS.Signals): Promise<number | string | null> {
    const status = await this.host.stop(signal);
    await this.browser.close();
    return status;
  }

  private async listen(): Promise<void> {
    const script = `globalThis.heardFromHost = []; hostBridge.sendToWeb((message) => heardFromHost.push(message)); ${RECORD_NOTICES}`;
    await this.page.evaluate(script);
    // After a reload: the bridge is there by the time the document is.
    await this.page.addInitScript(`addEventListener('DOMContentLoaded', () => { ${script} })`);
  }
}

/** Where the browser says which port it has taken. */
function portFiles({ userData }: TestHome): string[] {
  if (!existsSync(userData)) return [];
  return readdirSync(userData)
    .map((name) => join(userData, name, 'DevToolsActivePort'))
    .filter(existsSync);
}
