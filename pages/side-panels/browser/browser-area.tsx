import type { ActionResult } from '@velmor/shared/action-message';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { isReloadKey } from '@velmor/shared/reload-key';
import { type Ref, useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { isPageCovered } from '../../shell/kit/escape.ts';
import { useQuestion } from '../../shell/kit/question.ts';
import { useDiscardQuestion } from '../../shell/kit/typed-input.ts';
import { BrowserEditPanel } from '../editing/browser-edit-panel.tsx';
import { useEditMode } from '../editing/use-edit-mode.ts';
import { destinationOf } from '../model/browser/browser-address.ts';
import { callQuietly } from '../model/browser/quiet-call.ts';
import type { PanelScope } from '../model/panel-scope.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';
import { BrowserErrorPage } from './browser-error-page.tsx';
import { BrowserToolbar } from './browser-toolbar.tsx';
import { focusPageAfter, isWritingElsewhere } from './focus-shown-page.ts';

/** The thumb buttons of the mouse. */
const BACK_BUTTON = 3;
const FORWARD_BUTTON = 4;

interface NavigationRefusal {
  error: string;
  reason?: RefusalReason;
}

interface BrowserAreaProps {
  state: SidePanelState;
  visible: boolean;
  slotRef: Ref<HTMLDivElement>;
}

/** The body of every browser page: the toolbar, and the place over which the browser host lays the active tab. */
export function BrowserArea({ state, visible, slotRef }: BrowserAreaProps) {
  const { scope, activeBrowserTabId, refreshBrowserTabs } = state;
  const tab = state.browserTabs.find(({ id }) => id === activeBrowserTabId);
  const refusal = useBrowserCommands(scope, activeBrowserTabId);
  const error = refusal?.error ?? tab?.error;
  const url = tab?.url ?? 'about:blank';

  const { t } = useTranslation();
  const askToDiscard = useDiscardQuestion(t('halden.browser.unsentTextDescription'));
  async function mayDiscard(): Promise<boolean> {
    const answer = askToDiscard();
    if (!answer) return false;
    // The question would give the focus back to the toolbar's button, and not to the page in which the user goes on.
    if (document.activeElement instanceof HTMLElement && !isWritingElsewhere()) document.activeElement.blur();
    const agreed = await answer;
    if (!agreed) void focusPageAfter();
    return agreed;
  }

  const edit = useEditMode(
    { scope, browserVisible: visible, activeTab: tab, browserTabs: state.browserTabs },
    { refreshBrowserTabs, mayDiscard },
  );

  const knownTabs = useRef(state.browserTabs);
  useEffect(() => {
    knownTabs.current = state.browserTabs;
  });

  /** Edit mode is left first. When it stays on because its save failed, the page stays too. */
  async function command(action: 'navigate' | 'goBack' | 'goForward' | 'reload', url?: string): Promise<void> {
    // After a failed load, the page with the user's text has gone already. A reload may send that text again. "Back" does
    // not always lead to the form, which the failed page replaces when it has the same address.
    const isRetry = action === 'reload' && tab?.error !== undefined;
    if (!isRetry && !(await edit.mode.exitForCommand(action, activeBrowserTabId))) return;
    // The site may have answered a form while the user was asked. A reload would now send it again.
    const sendsAgain = knownTabs.current.find(({ id }) => id === tab?.id)?.isFormAnswer;
    if (action === 'reload' && !tab?.isFormAnswer && sendsAgain) return;
    // The user may also have gone to another tab meanwhile.
    dispatchWindowEvent('browser:command', { action, url, tabId: tab?.id });
    void focusPageAfter();
  }

  const ask = useQuestion();
  async function reload(): Promise<void> {
    const sendAgain = {
      danger: true,
      title: t('halden.browser.sendAgainTitle'),
      description: t('halden.browser.sendAgainDescription'),
      confirmText: t('halden.browser.sendAgain'),
    };
    if (!tab?.isFormAnswer || (await ask(sendAgain))) await command('reload');
  }

  useEffect(() => {
    if (visible) void refreshBrowserTabs();
  }, [visible, refreshBrowserTabs]);

  const area = useRef<HTMLDivElement>(null);
  const reloadByKey = useEffectEvent((event: KeyboardEvent) => {
    if (!area.current?.checkVisibility() || !isReloadKey(event)) return;
    event.preventDefault();
    const isInPage = event.target instanceof Element && event.target.matches('page-view');
    if (!event.repeat && (isInPage || !isPageCovered())) void reload();
  });
  const goByMouse = useEffectEvent(({ button, target }: MouseEvent) => {
    if (!(target instanceof Element && target.matches('page-view') && area.current?.checkVisibility())) return;
    if (button === BACK_BUTTON && tab?.canGoBack) void command('goBack');
    if (button === FORWARD_BUTTON && tab?.canGoForward) void command('goForward');
  });
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener('keydown', (event) => reloadByKey(event), listening);
    window.addEventListener('mouseup', (event) => goByMouse(event), listening);
    return () => listening.abort();
  }, []);

  return (
    <div ref={area} hidden={!visible} className="flex h-full flex-col">
      <BrowserToolbar
        url={url}
        isLoading={tab?.isLoading ?? false}
        error={error}
        canGoBack={tab?.canGoBack ?? false}
        canGoForward={tab?.canGoForward ?? false}
        onNavigate={(url) => void command('navigate', url)}
        onGoBack={() => void command('goBack')}
        onGoForward={() => void command('goForward')}
        onReload={() => void reload()}
        canEdit={edit.canEdit}
        isEditing={edit.isEditing}
        onToggleEdit={edit.toggleEditMode}
      />
      <div ref={slotRef} className="relative min-h-0 flex-1">
        {error && (
          <BrowserErrorPage
            error={error}
            refusal={refusal?.reason}
            url={url}
            onRetry={() => void reload()}
            onEditAddress={() => dispatchWindowEvent('browser:focus-address')}
          />
        )}
        {edit.target && (
          <BrowserEditPanel
            target={edit.target}
            error={edit.editError}
            onApplyStyle={(property, value) => edit.mode.applyEditStyle(property, value)}
          />
        )}
        {/* The user may go on typing in the page for a long time after the toast. */}
        {edit.editError && !edit.target && (
          <p
            data-testid="browser-edit-error"
            className="absolute inset-x-4 bottom-4 z-10 select-text rounded-8 bg-raised px-3 py-2 text-bad text-row shadow-floating"
          >
            {edit.editError}
          </p>
        )}
      </div>
    </div>
  );
}

/** Runs "browser:command". Returns why the host has refused the last navigation of the active tab. */
function useBrowserCommands(scope: PanelScope, activeTabId: string | null): NavigationRefusal | null {
  const [refusal, setRefusal] = useState<(NavigationRefusal & { tabId: string | null }) | null>(null);
  if (refusal && refusal.tabId !== activeTabId) setRefusal(null);

  useWindowEvent('browser:command', function handleBrowserCommand({ action, url, tabId = activeTabId ?? undefined }) {
    const text = url?.trim() ?? '';
    if (action === 'navigate' && !text) return;
    setRefusal(null);
    const place = { ...scope, tabId };
    if (action !== 'navigate') void callQuietly(`browser:${action}`, place);
    else void navigate(text, place).then((refused) => refused && setRefusal({ tabId: tabId ?? null, ...refused }));
  });
  return refusal;
}

/** Resolves to null when the page can be loaded. */
async function navigate(text: string, place: PanelScope & { tabId?: string }): Promise<NavigationRefusal | null> {
  const destination = destinationOf(text);
  const request =
    'path' in destination
      ? callHost('browser:loadFile', { ...destination, ...place }, SILENT)
      : callHost('browser:loadURL', { ...destination, ...place }, SILENT);
  const { code, msg, reason } = await request.catch(
    (error): ActionResult => ({ code: -1, data: null, msg: messageOf(error) }),
  );
  return code === 0 ? null : { error: msg || i18n.t('halden.browser.navigationFailed'), reason };
}
