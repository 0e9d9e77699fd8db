/*
 * Checks that an entered address stays with the tab in which it was entered. The host's answer
 * about unsent text is held back while the active tab changes, so two navigations wait at once.
 * Both must then load, each in its own tab.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';
import { BrowserArea } from './browser-area.tsx';

// It would wait for a web page, which only the real program has.
vi.mock('./focus-shown-page.ts', () => ({ focusPageAfter: async () => {}, isWritingElsewhere: () => false }));

afterEach(cleanup);

test('an address is loaded in its own tab, also when the user goes to another one while the page is asked to leave', async () => {
  // The test environment has no layout.
  Element.prototype.checkVisibility = () => true;
  // Holds back the answer to both questions until `give` is called.
  const { handler, give } = lateAnswer();
  const host = installTestHost({ 'browser:holdsUnsentText': handler });
  const browserTabs = ['first', 'second'].map((id) => ({ id, url: `https://${id}.test/`, sessionId: null }));
  const areaOf = (activeBrowserTabId: string) => {
    const state = { scope: { workspacePath: '/work' }, browserTabs, activeBrowserTabId, refreshBrowserTabs: vi.fn() };
    return (
      <KitProvider>
        {/* The area uses no more of the state than this. */}
        <BrowserArea state={state as unknown as SidePanelState} visible slotRef={null} />
      </KitProvider>
    );
  };
  const enter = async (address: string) => {
    const field = screen.getByRole('textbox');
    await userEvent.clear(field);
    await userEvent.type(field, `${address}{Enter}`);
  };
  const { rerender } = render(areaOf('first'));
  await enter('https://a.test/');
  // The same tree is rendered again, so the area stays mounted and the first navigation goes on
  // waiting, with "second" now active.
  rerender(areaOf('second'));
  await enter('https://b.test/');
  // Both tabs have been asked, and neither has an answer yet.
  expect(host.got('browser:holdsUnsentText')).toEqual([{ tabId: 'first' }, { tabId: 'second' }]);
  give(success({ holdsText: false }));
  await waitFor(() => expect(host.got('browser:loadURL')).toHaveLength(2));
  // Each request also carries the scope's `workspacePath`, so only the tab and the address are
  // compared. If the command named no tab, "a.test" would go to "second", the active one.
  expect(host.got('browser:loadURL')).toMatchObject([
    { tabId: 'first', url: 'https://a.test/' },
    { tabId: 'second', url: 'https://b.test/' },
  ]);
});
