import type { RequestListener } from 'node:http';
import type { BrowserEvent } from '@velmor/shared/actions/browser-tab';
import { onTestFinished } from 'vitest';
import { userAtWork } from '../../testing/work-window.ts';
import { BrowserTools } from './browser-tools.ts';
import { startLocalSite } from './local-site.ts';

/** The running program, a local site, and a tool server for a workspace that the agent server does not serve. */
export async function userWithBrowserTools(pages: Record<string, string | RequestListener>, surface = 'webview') {
  const site = await startLocalSite(pages);
  onTestFinished(site.close);
  const user = await userAtWork({ environment: { VELMOR_BROWSER_SURFACE: surface } });
  const { home, program, page } = user;
  const workspacePath = home.makeFolder('my site');
  const tabs = async () => (await program.request('browser:listTabs', { workspacePath })).data ?? [];
  // The first action that names the folder makes its runtime.
  await tabs();
  await page.evaluate(
    `browserEvents = []; rawChannels.on('browser:event', (event) => browserEvents.push(event)); null`,
  );
  const events = () => page.evaluate<BrowserEvent[]>('browserEvents');

  async function startTools(): Promise<BrowserTools> {
    const tools = await BrowserTools.start(home, workspacePath);
    onTestFinished(() => tools.client.close());
    return tools;
  }
  return { ...user, site, workspacePath, tabs, events, startTools, tools: await startTools() };
}
