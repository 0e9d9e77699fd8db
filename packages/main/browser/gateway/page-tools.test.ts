import { expect, onTestFinished, test, vi } from 'vitest';
import { BrowserPageSession } from '../driving/page-session.ts';
import { testView } from '../testing/test-view.ts';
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
