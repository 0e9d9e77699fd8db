/*
 * Draws the top row of the panel, with the page tabs, the add button and the controls for full
 * screen and closing, and decides what happens when a tab is chosen or closed. A browser page has
 * two sides, its entry in the panel's state and the tab behind it, and both are changed here
 * together. Closing first asks the host about unsent text and may then wait for the user's answer.
 * After a change of page the focus is handed on through `focusPageAfter`.
 */
import { Maximize2, Minimize2, X } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { isWindowsPlatform } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useDiscardQuestion } from '../../shell/kit/typed-input.ts';
import { useHalden, waitsForUser } from '../../shell/state/halden-context.ts';
import { useTitleBarInset } from '../../shell/state/title-bar-inset.ts';
import { focusPageAfter } from '../browser/focus-shown-page.ts';
import { holdsUnsentText } from '../model/browser/unsent-text.ts';
import type { SidePanelPage } from '../model/side-panel-page.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';
import { AddPageButton } from './add-page-menu.tsx';
import { PageStrip } from './page-strip.tsx';

export function PanelHeader({ state, shownId }: { state: SidePanelState; shownId: string | undefined }) {
  const { t } = useTranslation();
  const { fullscreen, covering } = state;
  const inset = useTitleBarInset();
  const askToDiscard = useDiscardQuestion(t('halden.browser.unsentTextDescription'));

  function activate({ id, browserTabId }: SidePanelPage): void {
    // The page becomes active at once, and the focus waits for the switch of the browser tab.
    // Pages without a browser tab leave the focus where it is.
    state.activatePage(id);
    if (browserTabId) void focusPageAfter(state.switchBrowserTab(browserTabId));
  }

  function close({ id, browserTabId }: SidePanelPage): void {
    // The closing of the tab starts before the page leaves the list, and its promise is kept so
    // that the focus moves after it. For other pages it is undefined.
    const closing = browserTabId ? state.closeBrowserTab(browserTabId) : undefined;
    state.closePage(id);
    void focusPageAfter(closing);
  }

  async function closeAfterQuestion(page: SidePanelPage): Promise<void> {
    // A page without a browser tab closes without a call to the host, and so does a tab without
    // unsent text, once the host has answered.
    if (!page.browserTabId || !(await holdsUnsentText({ tabId: page.browserTabId }))) return close(page);
    // No answer comes back while another question is open. If the user closes a and then b, the
    // call for b ends below and changes nothing. The promise for a is awaited further down, after
    // its page has been shown.
    const answer = askToDiscard();
    // The page of the open question stays in view.
    if (!answer) return;
    // Shows what the question is about.
    activate(page);
    // The question would give the focus back to the close button, and not to the page in which the user goes on.
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    // Both answers move the focus: `close` does it itself, and after a refusal the page that stays
    // gets it.
    if (await answer) close(page);
    else void focusPageAfter();
  }

  return (
    <>
      {/* The page draws the window's buttons there. */}
      {isWindowsPlatform && <div className="drag h-14 shrink-0" />}
      <header
        className={cn(
          'drag flex h-14 shrink-0 items-center gap-0.5 border-line border-b pr-2.5 pl-3',
          covering && !isWindowsPlatform && inset,
        )}
      >
        <PageStrip
          pages={state.pages}
          shownId={shownId}
          onActivate={activate}
          onClose={(page) => void closeAfterQuestion(page)}
        />
        <AddPageButton state={state} />
        <div className="flex-1" />
        {covering && <WaitingNotice state={state} />}
        <IconButton
          size={28}
          hidden={covering && !fullscreen}
          title={t(fullscreen ? 'halden.filesPanel.exitFullscreen' : 'halden.filesPanel.enterFullscreen')}
          data-layout-control
          onClick={state.toggleFullscreen}
        >
          {fullscreen ? <Minimize2 size={14} /> : <Maximize2 size={14} />}
        </IconButton>
        {!fullscreen && (
          <IconButton size={28} title={t('halden.filesPanel.closePanel')} onClick={() => state.setOpen(false)}>
            <X />
          </IconButton>
        )}
      </header>
    </>
  );
}

/** Leads back to the conversation, which the panel covers, while the agent waits there for the user's answer. */
function WaitingNotice({ state: { scope, fullscreen, toggleFullscreen, setOpen } }: { state: SidePanelState }) {
  const { t } = useTranslation();
  // Without a session there is nothing to wait for, so the id is checked before the lookup.
  const isWaiting = useHalden((halden) => scope.sessionId !== null && waitsForUser(halden, scope.sessionId));
  if (!isWaiting) return null;
  // The panel can cover the conversation because of full screen or because the window is narrow.
  // Full screen is left first and the panel stays open, otherwise the panel is closed.
  return (
    <Button look="text" size="small" onClick={() => (fullscreen ? toggleFullscreen() : setOpen(false))}>
      <span className="size-1.75 rounded-full bg-accent" />
      {t('halden.automations.waitingForUser')}
    </Button>
  );
}
