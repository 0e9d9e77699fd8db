/*
 * Opens a local file through the host and offers a menu when several applications can do it. A
 * click fetches the applications; fewer than two lead straight to localFile:open, while more are
 * kept in state and drawn by AppMenu in a portal on the body. Fetching and opening both run
 * through guarded, which admits one operation at a time and reports failure by a toast. AppMenu
 * only places itself, handles keys and reports the choice back.
 */
import type { OpenWithApp as AppChoice } from '@velmor/shared/actions/local-file';
import { AppWindow, ChevronDown } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cn } from '../../shell/base/class-names.ts';
import { showHudToast } from '../../shell/base/hud-toast.ts';
import { isAbsolutePath } from '../../shell/base/local-paths.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';
import { Button } from '../../shell/kit/button.tsx';
import { moveFocusInMenu } from '../../shell/kit/menus/action-menu.tsx';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';
import { placeMenu } from '../../shell/kit/menus/menu-placement.ts';

interface OpenWithMenuProps {
  path: string;
  /** Without the label. */
  compact?: boolean;
}

/**
 * Draws nothing for a relative path. With the path as key, another file gets a fresh menu, so
 * applications listed for the former file are not offered for it.
 */
export function OpenWithMenuForPath({ path, compact }: OpenWithMenuProps) {
  return isAbsolutePath(path) ? <OpenWithMenu key={path} path={path} compact={compact} /> : null;
}

/** Opens a local file with an application that the user picks, or at once when there is no choice. */
export function OpenWithMenu({ path, compact = false }: OpenWithMenuProps) {
  const { t } = useTranslation();
  const button = useRef<HTMLButtonElement>(null);
  // Undefined means that the menu is closed. Only a list of two or more is stored, and it is
  // fetched anew at each opening.
  const [apps, setApps] = useState<AppChoice[]>();
  const [busy, setBusy] = useState(false);
  // A second click may come before the first one has rendered.
  const running = useRef(false);

  // A call that comes while another runs is dropped, not queued.
  async function guarded(operation: () => Promise<boolean>): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    // An operation may fail by returning false or by throwing. Without the catch, a throw would
    // skip the resets below and leave the button blocked for good.
    const succeeded = await operation().catch(() => false);
    if (!succeeded) showHudToast(t('halden.filesPanel.openLocalFileFailed'));
    running.current = false;
    setBusy(false);
  }

  async function openWith(appId: string | undefined): Promise<boolean> {
    return (await callHost('localFile:open', { path, appId }, SILENT)).code === 0;
  }

  async function offerApps(): Promise<boolean> {
    const { code, data } = await callHost('localFile:listApps', { path }, SILENT);
    if (code !== 0) return false;
    // With no application, or only the default one, find gives undefined and the file opens
    // without a named application. A sole application 'a' that isn't the default is named.
    // openWith is called directly because this already runs inside guarded, which would drop a
    // nested call.
    if (!data || data.length < 2) return openWith(data?.find(({ isDefault }) => !isDefault)?.id);
    setApps(data);
    return true;
  }

  // The label is also the button's accessible name, since the visible text is missing when compact
  // and hidden in a narrow card.
  const label = t('halden.filesPanel.openLocalFile');
  return (
    <>
      <Button
        ref={button}
        look={compact ? 'text' : 'plain'}
        size={compact ? 'small' : 'normal'}
        title={label}
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={apps !== undefined}
        aria-disabled={busy}
        busy={busy}
        icon={<AppWindow size={14} />}
        className={cn('relative text-ink-2 text-row', compact ? 'gap-0.5 px-1.5' : 'px-2.5')}
        onClick={() => (apps ? setApps(undefined) : void guarded(offerApps))}
      >
        {/* In a narrow card the file's name needs the room. */}
        {!compact && <span className="@max-xs:hidden">{label}</span>}
        <ChevronDown size={12} className="text-ink-3" />
      </Button>
      {apps &&
        createPortal(
          <AppMenu
            label={label}
            apps={apps}
            anchor={button}
            onClose={() => setApps(undefined)}
            onChoose={({ id }) => void guarded(() => openWith(id))}
          />,
          document.body,
        )}
    </>
  );
}

interface AppMenuProps {
  label: string;
  apps: AppChoice[];
  anchor: RefObject<HTMLButtonElement | null>;
  onClose(): void;
  onChoose(app: AppChoice): void;
}

function AppMenu({ label, apps, anchor, onClose, onChoose }: AppMenuProps) {
  const { t } = useTranslation();
  const menu = useRef<HTMLDivElement>(null);
  // Only a starting value: the layout effect measures and replaces it before the browser paints,
  // so the menu doesn't flash in the corner.
  const [place, setPlace] = useState({ top: 0, left: 0 });
  useClickOutside(menu, anchor, onClose, true);

  // The menu stays at its button while the conversation scrolls.
  useLayoutEffect(() => {
    const follow = () => {
      if (!anchor.current || !menu.current) return;
      setPlace(placeMenu(anchor.current.getBoundingClientRect(), menu.current.getBoundingClientRect()));
    };
    follow();
    // Without preventScroll the browser might scroll the page to bring the focused menu into view.
    menu.current?.focus({ preventScroll: true });
    // Scroll events of inner elements don't bubble to the window, so the listener has to capture.
    // The removal must pass the same true, or the listener would stay.
    window.addEventListener('scroll', follow, true);
    return () => window.removeEventListener('scroll', follow, true);
  }, [anchor]);

  // Focus moves to the button before the menu is unmounted, as it would otherwise be lost with the
  // menu.
  const close = () => {
    anchor.current?.focus();
    onClose();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Tab closes the menu as Escape does. The menu stands in the body, away from its button, so
    // the browser's own Tab order would lead from the wrong place.
    if (event.key !== 'Escape' && event.key !== 'Tab') return moveFocusInMenu(event);
    event.preventDefault();
    close();
  };

  return (
    <div
      ref={menu}
      role="menu"
      aria-label={label}
      tabIndex={-1}
      style={place}
      onKeyDown={onKeyDown}
      className="no-drag fixed z-1000 max-h-[min(320px,50vh-32px)] w-56 max-w-[calc(100vw-24px)] animate-fade-in overflow-y-auto overscroll-contain rounded-8 bg-raised p-1 shadow-floating outline-none"
    >
      {apps.map((app) => (
        <button
          key={app.id}
          type="button"
          role="menuitem"
          tabIndex={-1}
          onClick={() => {
            // onChoose only starts the opening, so the menu has to be closed here, without waiting
            // for the host.
            close();
            onChoose(app);
          }}
          className="flex h-8 w-full items-center gap-2 rounded-6 px-2.5 text-left text-row -outline-offset-2 hover:bg-hover"
        >
          <span title={app.name} className="flex-1 truncate">
            {app.name}
          </span>
          {app.isDefault && (
            <span className="shrink-0 rounded-full bg-surface-3 px-2 text-cap text-ink-2">
              {t('halden.filesPanel.defaultFileApp')}
            </span>
          )}
        </button>
      ))}
    </div>
  );
}
