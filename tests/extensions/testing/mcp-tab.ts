import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import type { ProgramOptions } from '../../testing/running-program.ts';
import type { TestHome } from '../../testing/test-home.ts';
import { userAtMarket } from './market-user.ts';

const RECORD_TEXTS = `globalThis.textsShown ??= (() => {
  const texts = new Set();
  const options = { subtree: true, childList: true, characterData: true };
  new MutationObserver((changes) => changes.forEach(({ target }) => texts.add(target.textContent))).observe(document.body, options);
  return texts;
})()`;

/** Drives the MCP tab of the extensions page, in Chinese. */
export class McpTab {
  readonly market: Locator;
  /** The topmost dialog. */
  readonly dialog: Locator;

  constructor(private readonly page: Page) {
    this.market = page.getByRole('region', { name: 'Ostrel MCP 市场' });
    this.dialog = page.getByRole('dialog').last();
  }

  /** Opens the tab and expands the list of installed entries, because the app's own servers fill the collapsed one. */
  async open(): Promise<void> {
    await this.page.evaluate(RECORD_TEXTS);
    await this.page.getByRole('complementary').first().getByRole('button', { name: '技能', exact: true }).click();
    await this.button('MCP 工具').click();
    await this.page.getByRole('button', { name: /^更多 \(\d+\)$/ }).click();
  }

  button(name: string, within: Locator | Page = this.page): Locator {
    return within.getByRole('button', { name, exact: true });
  }

  row(name: string): Locator {
    return this.page.getByRole('listitem').filter({ has: this.page.getByText(name, { exact: true }) });
  }

  /** Clicks a button of the topmost dialog. */
  answer(name: string): Promise<void> {
    return this.button(name, this.dialog).last().click();
  }

  /** Waits until the page shows a text or has shown it: on a busy machine a toast may close before the test looks. */
  async shows(text: string): Promise<void> {
    await this.page.waitForFunction(`[...textsShown].some((shown) => shown.includes(${JSON.stringify(text)}))`);
  }

  async add(name: string, server: { command: string } | { url: string }, extra?: object): Promise<void> {
    await this.button('添加MCP').click();
    await this.dialog.getByLabel('名称').fill(name);
    if ('url' in server) await this.dialog.getByText('远程（HTTP/SSE）').click();
    await this.dialog.getByLabel(/^(URL|启动命令)$/).fill('url' in server ? server.url : server.command);
    if (extra) await this.dialog.getByLabel('额外配置').fill(JSON.stringify(extra));
    await this.answer('添加');
  }

  async uninstall(name: string): Promise<void> {
    await this.button(`${name} 更多操作`).click();
    await this.page.getByRole('menuitem', { name: '卸载' }).click();
    await this.row(name).waitFor({ state: 'detached' });
  }
}

export function agentConfigDir(home: TestHome): string {
  return join(home.userData, 'velmor-data', 'velmor-dev-data', 'config', 'zarn');
}

/** A user with the hub's key and a scripted model that may call any tool without asking. */
export async function userWithMcpTab(options?: Partial<ProgramOptions>) {
  const user = await userAtMarket(options);
  const { program, workspace, model, view, page, work } = user;
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  let sessions = 0;

  /**
   * Starts a session in which the model calls this tool. Returns the result, or null when the agent does not have the
   * tool.
   */
  async function askAgent(tool: string, input: object = {}): Promise<string | null> {
    const title = `Task ${++sessions}`;
    let result: string | null = null;
    model.otherwise = ({ tools, results }) => {
      if (results.length === 0 && tools.includes(tool)) return [{ call: tool, input }];
      result = results[0] ?? null;
      return `${title} is done.`;
    };
    await work.sidebar.getByRole('button', { name: '新任务', exact: true }).click();
    await view.start(title);
    await view.says(`${title} is done.`);
    await view.idle();
    return result;
  }
  return { ...user, tab: new McpTab(page), askAgent };
}
