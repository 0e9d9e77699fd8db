/*
 * Prepares the running program for browser tests in two stages. The first starts a local site and
 * the program, makes a workspace folder and records tab events in the window. The second builds on
 * it, creating the browser runtime for that folder before it starts the tool server. What is
 * started here is closed when the test finishes.
 */
import type { RequestListener } from 'node:http';
import type { BrowserEvent } from '@velmor/shared/actions/browser-tab';
import { onTestFinished } from 'vitest';
import { BrowserTools } from '../../../packages/main/browser/testing/browser-tools.ts';
import { userAtWork } from '../../testing/work-window.ts';
import { makeBrowserRuntime } from './browser-runtime.ts';
import { gatewayVariablesOf } from './gateway-variables.ts';
import { startLocalSite } from './local-site.ts';

type Pages = Record<string, string | RequestListener>;

/** The running program, a local site, and a workspace that the agent server does not know. No tab has been opened. */
export async function userWithSite(pages: Pages, surface = 'webview') {
  const site = await startLocalSite(pages);
  onTestFinished(site.close);
  const user = await userAtWork({ environment: { VELMOR_BROWSER_SURFACE: surface } });
  const { home, program, page } = user;
  const workspacePath = home.makeFolder('my site');
  const tabs = async () => (await program.request('browser:listTabs', { workspacePath })).data ?? [];
  // The list lives in the window, so it holds only events from here on and would be lost in a
  // reload. The final null keeps evaluate from returning the result of the subscription.
  await page.evaluate(
    `browserEvents = []; rawChannels.on('browser:event', (event) => browserEvents.push(event)); null`,
  );
  const events = () => page.evaluate<BrowserEvent[]>('browserEvents');

  async function startTools(): Promise<BrowserTools> {
    const tools = await BrowserTools.start(gatewayVariablesOf(home), workspacePath);
    onTestFinished(() => tools.client.close());
    return tools;
  }
  return { ...user, site, workspacePath, tabs, events, startTools };
}

/** The same, with a tool server for the workspace. */
export async function userWithBrowserTools(pages: Pages, surface?: string) {
  // An omitted surface arrives as undefined, so the default 'webview' applies here too.
  const user = await userWithSite(pages, surface);
  await makeBrowserRuntime(user.program, user.workspacePath);
  return { ...user, tools: await user.startTools() };
}
