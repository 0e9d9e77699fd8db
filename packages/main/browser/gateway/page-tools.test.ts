import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BrowserPageSession } from '../driving/page-session.ts';
import { testBrowser } from '../testing/test-browser.ts';
import { testView } from '../testing/test-view.ts';
import { BrowserAutomationService } from './browser-tool-service.ts';
import { PAGE_TOOLS } from './page-tools.ts';

const NODES = [{ nodeId: '1', role: { value: 'heading' }, name: { value: 'Paid' } }];

test.each(['Runtime.enable', 'DOMSnapshot.captureSnapshot', 'Accessibility.getFullAXTree'])(
  'a wait for a text keeps its whole time while a slow server holds %s back',
  async (held) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const page = testView();
    page.debugger.sendCommand.mockImplementation(async (method) => {
      if (method === held) await new Promise((resolve) => setTimeout(resolve, 20_000));
      return { nodes: NODES, documents: [], strings: [] };
    });
    const wait = await PAGE_TOOLS.get('browser_wait_for')?.({ text: 'Paid', timeoutMs: 30_000 }, () => '/site');
    const { signal } = new AbortController();
    const waiting = wait?.run({ page, session: new BrowserPageSession(page), signal, assertAllowed() {} });
    const [result] = await Promise.all([waiting, vi.advanceTimersByTimeAsync(20_000)]);
    expect(result).toMatchObject({ matched: true });
  },
);

test('a reload that would send a form again is refused, and the page stays', async () => {
  const reload = vi.fn();
  const page = Object.assign(testView(), { reload, isFormAnswer: () => true });
  const { signal } = new AbortController();
  const operation = await PAGE_TOOLS.get('browser_reload')?.({}, () => '/site');
  const reloading = operation?.run({ page, session: new BrowserPageSession(page), signal, assertAllowed() {} });
  await expect(reloading).rejects.toThrow('would send the form again');
  expect(reload).not.toHaveBeenCalled();
});

test.each([
  ['browser_click', { ref: 'e1' }],
  ['browser_type', { ref: 'e1', text: 'Bob' }],
  ['browser_press_key', { key: 'Enter' }],
  ['browser_upload', { ref: 'e1', files: [fileURLToPath(import.meta.url)] }],
])('%s leaves a page alone until the agent knows of the text that the user has typed there', async (name, input) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const { registry, coordinator, runtimeId, manager } = testBrowser(import.meta.dirname);
  const service = new BrowserAutomationService(registry, coordinator);
  const created = await manager.createTab({ isAiTab: true });
  const tabId = created?.tabId ?? expect.fail('No tab');
  let fields = 'none';
  const page = Object.assign(testView(), { runScript: async () => fields });
  manager.registerSurfaceWebContents(tabId, page);
  const { pageHandle } = coordinator.claim(runtimeId, tabId, 'client', page);
  const context = { runtimeId, clientId: 'client', mcpClient: true };
  const call = (tool = name, values: object = input) =>
    service.callTool(context, { name: tool, arguments: { pageHandle, ...values } });
  // The page has sent the name and password with which the user has signed in.
  page.tell('text-entered');
  expect(await call().catch(String)).not.toEqual(expect.stringContaining('The user has typed'));

  fields = 'filled';
  page.tell('text-entered');
  vi.mocked(page.debugger.sendCommand).mockClear();
  // The agent may send several calls at once, before it can read the first answer.
  for (const _ of [1, 2]) await expect(call()).rejects.toThrow('The user has typed');
  expect(page.debugger.sendCommand).not.toHaveBeenCalled();
  vi.advanceTimersByTime(2000);
  expect(await call().catch(String)).not.toEqual(expect.stringContaining('The user has typed'));
  // An agent that leaves the page to the user may still close it later, when it clears up.
  for (const other of ['browser_reload', 'browser_navigate', 'browser_close']) {
    await expect(call(other, { url: 'https://example.com/' })).rejects.toThrow('The user has typed');
  }
  vi.advanceTimersByTime(2000);
  expect(await call('browser_close')).toEqual({ closed: true });
});
