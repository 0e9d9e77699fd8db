/*
 * Plays an agent that pauses for its user, with a clock moved by hand and a real page in a
 * headless shell. Tool calls go through the service, while the lease manager reads the test's
 * time, so minutes pass at once. The first wait happens while the session runs and costs the agent
 * only its control; the second follows the end of the run and costs it the page handle.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { eventually, TestShell } from '../../../../platform/desktop-shell/testing/test-shell.ts';
import { BrowserLeaseManager } from '../driving/page-leases.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { BrowserAutomationService } from './browser-tool-service.ts';

/**
 * Must outlast the agent's control of a tab, since a single step of this length is expected to end
 * it.
 */
const QUESTION_MS = 130_000;
/**
 * The button copies the field into the title, so the title proves both that the text survived and
 * that the click landed.
 */
const FORM = `data:text/html,${encodeURIComponent(`<input aria-label="Name"><button onclick="document.title =
  document.querySelector('input').value">Send</button>`)}`;

let running: TestShell;

beforeAll(async () => {
  running = await TestShell.start('headless');
});
afterAll(() => running.stop());

test('an agent that waits for the user for minutes comes back to its page, its text and its references', async () => {
  let now = Date.now();
  const leases = new BrowserLeaseManager({ now: () => now });
  const { registry, coordinator, runtimeId, manager, running: runs } = testBrowser('/home/user/project', leases);
  const service = new BrowserAutomationService(registry, coordinator);
  runs.add('asking');
  const call = (name: string, args: object, clientId = 'client') =>
    service.callTool({ runtimeId, clientId, mcpClient: true }, { name, arguments: args }) as Promise<{
      pageHandle: string;
      text: string;
    }>;

  // Before the tool is called, which does not wait long for a page.
  const view = running.shell.views.create({ partition: 'tabs' });
  await view.loadUrl(FORM);
  // Not awaited yet: the call waits for a page, which the test itself supplies two lines further
  // down.
  const opening = call('browser_open', { url: 'about:blank', presentation: 'automation' });
  const tab = await eventually(() => manager.listTabs()[0]);
  manager.registerSurfaceWebContents(String(tab?.id), Object.assign(view, { type: 'embedded' }));
  const { pageHandle } = await opening;
  manager.noteSession(String(tab?.id), { sessionId: 'asking' });
  const { text } = await call('browser_snapshot', { pageHandle });
  const ref = (element: string) => new RegExp(`${element}.*ref=(\\w+)`).exec(text)?.[1] ?? expect.fail(text);
  await call('browser_type', { pageHandle, ref: ref('textbox'), text: 'Wang' });

  now += QUESTION_MS;
  leases.pruneExpired();
  expect(manager.listTabs()).toMatchObject([{ agentControlled: false }]);
  expect(view.debugger.isAttached()).toBe(false);
  // Control has lapsed, yet the page stays reserved for its first client.
  await expect(call('browser_snapshot', { pageHandle }, 'stranger')).rejects.toThrow('another MCP client');
  // Uses the reference from before the wait, without a new snapshot.
  await call('browser_click', { pageHandle, ref: ref('button') });
  expect(await view.runScript('document.title')).toBe('Wang');
  expect(manager.listTabs()).toMatchObject([{ agentControlled: true }]);

  now += QUESTION_MS;
  runs.clear();
  leases.pruneExpired();
  await expect(call('browser_snapshot', { pageHandle })).rejects.toThrow('missing or expired');
});
