/*
 * Checks that the header handles one question about unsent text at a time. Two browser tabs are
 * closed in quick succession while the host reports unsent text in both, and then the question is
 * answered with discard. Just the first tab may be shown and closed.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { LoginOpenProvider } from '../../shell/state/layout-state.tsx';
import { stubResizeObserver } from '../../shell/testing/resize-observer.ts';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';
import { PanelHeader } from './panel-header.tsx';

// It would wait for a web page, which only the real program has.
vi.mock('../browser/focus-shown-page.ts', () => ({ focusPageAfter: async () => {} }));

afterEach(cleanup);

test('while the question about one tab is open, closing another one does not show that one', async () => {
  stubResizeObserver();
  // Both tabs must hold text, or the second one would close without a question and the test would
  // prove nothing.
  const host = installTestHost({ 'browser:holdsUnsentText': () => success({ holdsText: true }) });
  const pageOf = (id: string) => ({ id, type: 'browser', title: id, browserTabId: id });
  const state = {
    pages: [pageOf('a'), pageOf('b')],
    activatePage: vi.fn(),
    switchBrowserTab: vi.fn(async () => {}),
    closeBrowserTab: vi.fn(async () => {}),
    closePage: vi.fn(),
  };
  // The header uses no more of the state than this.
  render(
    <LoginOpenProvider>
      <KitProvider>
        <PanelHeader state={state as unknown as SidePanelState} shownId={undefined} />
      </KitProvider>
    </LoginOpenProvider>,
  );
  // The tabs stand before the header's own buttons in the document, so the first two matches
  // belong to them.
  const [closeFirst, closeSecond] = screen.getAllByRole('button', { name: /关闭/ });
  closeFirst?.click();
  closeSecond?.click();
  // Both requests must have reached the host before the answer, so that the second close meets a
  // question that is still open.
  await waitFor(() => expect(host.got('browser:holdsUnsentText')).toHaveLength(2));
  await userEvent.click(await screen.findByRole('button', { name: '放弃' }));
  expect(state.activatePage.mock.calls).toEqual([['a']]);
  expect(state.closePage.mock.calls).toEqual([['a']]);
});
