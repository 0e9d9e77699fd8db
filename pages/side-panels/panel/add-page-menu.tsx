/*
 * Draws the button that adds a page to the side panel, and the menu behind it, which offers the
 * files page, an empty browser tab, a new board and the session's artifacts. The button is
 * measured at the click, and the result is its one piece of state: a place means that the menu is
 * open, null that it is closed. The menu is drawn into the document's body at that fixed place. It
 * opens pages through the panel's state and reports back to the button through callbacks.
 */
import { FileText, Folder, Globe, Plus, Presentation } from 'lucide-react';
import { type RefObject, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { panelArtifacts } from '../../conversation/artifacts/artifact-order.ts';
import { useSessionArtifacts } from '../../conversation/artifacts/use-session-artifacts.ts';
import { pathBaseName } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { handleMenuKey, MenuItem } from '../../shell/kit/menus/action-menu.tsx';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';
import { isAtBrowserPageLimit } from '../model/side-panel-page.ts';
import type { SidePanelState } from '../model/side-panel-store.ts';

/**
 * Sets the drawn width and also limits the left edge in `placeBelow`. With two different values
 * the menu could stick out of the window on the right.
 */
const WIDTH = 320;
const MARGIN = 8;

type Place = ReturnType<typeof placeBelow>;

/** The "+" behind the tabs, with its menu. */
export function AddPageButton({ state }: { state: SidePanelState }) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  const [place, setPlace] = useState<Place | null>(null);
  const close = () => {
    // The menu holds the focus and is about to be removed, which would drop the focus to the body.
    // So the button takes it first.
    button.current?.focus();
    setPlace(null);
  };
  async function openEmptyTab(): Promise<void> {
    // Opening takes time. The address field gets the focus if the tab did open and the focus is
    // still on the button, where `close` has put it.
    const isOpen = await state.openTab();
    // The user may be writing elsewhere by now.
    if (isOpen && document.activeElement === button.current) dispatchWindowEvent('browser:focus-address');
  }
  return (
    <>
      <IconButton
        ref={button}
        size={28}
        title={t('halden.workPanel.addPage')}
        aria-haspopup="menu"
        aria-expanded={place !== null}
        className="aria-expanded:bg-selected"
        onClick={({ currentTarget }) => setPlace(place ? null : placeBelow(currentTarget.getBoundingClientRect()))}
      >
        <Plus />
      </IconButton>
      {place &&
        createPortal(
          <AddPageMenu state={state} anchor={button} place={place} onOpenTab={openEmptyTab} onClose={close} />,
          document.body,
        )}
    </>
  );
}

interface AddPageMenuProps {
  state: SidePanelState;
  anchor: RefObject<Element | null>;
  place: Place;
  onOpenTab(): Promise<void>;
  onClose(): void;
}

function AddPageMenu({ state, anchor, place, onOpenTab, onClose }: AddPageMenuProps) {
  const { t } = useTranslation();
  const menu = useRef<HTMLDivElement>(null);
  const artifacts = panelArtifacts(useSessionArtifacts(state.scope.sessionId).artifacts);
  const heading = `${t('halden.filesPanel.artifacts')} (${artifacts.length})`;
  const workspaceRoot = state.scope.workspacePath;
  // Key presses reach `handleMenuKey` while the focus is inside the menu, so the menu takes the
  // focus as soon as it appears.
  useEffect(() => menu.current?.focus({ preventScroll: true }), []);
  // The press also reaches what is below, such as a field of a web page.
  useClickOutside(menu, anchor, onClose, true);

  const actions = [
    { icon: Folder, label: t('halden.filesPanel.file'), onSelect: state.openFilesPage },
    {
      icon: Globe,
      label: t('halden.browser.title'),
      disabled: isAtBrowserPageLimit(state.pages),
      onSelect: () => void onOpenTab(),
    },
    { icon: Presentation, label: t('halden.board.create'), onSelect: () => void state.createBoardPage() },
  ];

  return (
    <div
      ref={menu}
      data-side-panel
      role="menu"
      aria-label={t('halden.workPanel.addPage')}
      tabIndex={-1}
      style={{ ...place, width: WIDTH }}
      className="no-drag fixed z-1000 flex animate-fade-in flex-col rounded-8 bg-raised p-1 shadow-floating outline-none"
      onKeyDown={(event) => handleMenuKey(event, onClose)}
    >
      {actions.map((action) => (
        <MenuItem key={action.label} action={action} onChosen={onClose} />
      ))}
      <hr className="my-1 border-line" />
      {/* A menu may hold groups, but no headings. */}
      <div aria-hidden="true" className="px-2.5 py-1 text-cap text-ink-3">
        {heading}
      </div>
      <fieldset aria-label={heading} className="min-w-0 overflow-y-auto">
        {artifacts.length === 0 && (
          <p className="px-2.5 py-1.5 text-ink-3 text-row">{t('halden.filesPanel.noArtifacts')}</p>
        )}
        {artifacts.map(({ path, kind }) => (
          <button
            key={path}
            type="button"
            role="menuitem"
            tabIndex={-1}
            title={path}
            className="flex h-8 w-full items-center gap-2 rounded-6 px-2.5 text-row -outline-offset-2 hover:bg-hover"
            onClick={() => {
              // Closing comes first, so that the focus is back on the button before the file
              // starts to open.
              onClose();
              void state.openFile({ path, kind, workspaceRoot });
            }}
          >
            <FileText size={14} className="shrink-0 text-ink-2" />
            <span className="truncate [text-autospace:no-autospace]">{pathBaseName(path)}</span>
          </button>
        ))}
      </fieldset>
    </div>
  );
}

function placeBelow(button: DOMRect) {
  const { innerHeight } = window;
  // With a button that ends at 44, a window 900 high leaves 840, which is cut to 640. One 250 high
  // leaves 190, which is raised to 220, and the list of artifacts scrolls inside the menu.
  const maxHeight = Math.min(640, Math.max(220, innerHeight - button.bottom - 2 * MARGIN));
  // In that low window `top` becomes min(52, 22) = 22, so the menu moves up over the button and
  // still ends 8 above the window's edge. In a window 1000 wide, a button at 900 gives a menu at
  // 672, which ends at 992.
  return {
    // CSS uses the current width, because the window may become narrower while the menu is open.
    left: `max(${MARGIN}px, min(${button.left}px, 100vw - ${WIDTH + MARGIN}px))`,
    top: Math.min(button.bottom + MARGIN, innerHeight - MARGIN - maxHeight),
    maxHeight,
  };
}
