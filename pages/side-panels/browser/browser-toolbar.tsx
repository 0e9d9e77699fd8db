import { ArrowLeft, ArrowRight, ExternalLink, type LucideIcon, Pencil, RefreshCw } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { addressFor, shownAddress } from '../model/browser/browser-address.ts';
import { focusPageAfter, isWritingElsewhere } from './focus-shown-page.ts';

interface AddressFieldProps {
  url: string;
  /** Why the tab's page could not be loaded. */
  error?: string;
  onNavigate(text: string): void;
}

interface BrowserToolbarProps extends AddressFieldProps {
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  onGoBack(): void;
  onGoForward(): void;
  onReload(): void;
  canEdit?: boolean;
  isEditing?: boolean;
  onToggleEdit?(): void;
}

export function BrowserToolbar(props: BrowserToolbarProps) {
  const { url, error, isLoading, canEdit = false, isEditing = false, onToggleEdit } = props;
  const { t } = useTranslation();
  return (
    <div className="no-drag flex h-11 shrink-0 items-center gap-0.5 border-line border-b px-2">
      <ToolbarIconButton
        icon={ArrowLeft}
        tooltip={t('halden.browser.back')}
        disabled={!props.canGoBack}
        onClick={props.onGoBack}
      />
      <ToolbarIconButton
        icon={ArrowRight}
        tooltip={t('halden.browser.forward')}
        disabled={!props.canGoForward}
        onClick={props.onGoForward}
      />
      <AddressField url={url} error={error} onNavigate={props.onNavigate} />
      <ToolbarIconButton
        icon={RefreshCw}
        tooltip={t('halden.browser.reload')}
        disabled={isLoading}
        spinning={isLoading}
        onClick={props.onReload}
      />
      {canEdit && onToggleEdit && (
        <IconButton
          size={28}
          title={t(isEditing ? 'halden.browser.editor.exitEdit' : 'halden.browser.editor.edit')}
          aria-pressed={isEditing}
          className={cn(isEditing && 'w-auto px-2 text-row')}
          onClick={onToggleEdit}
        >
          {isEditing ? t('halden.browser.editor.exitEdit') : <Pencil size={15} />}
        </IconButton>
      )}
    </div>
  );
}

interface ToolbarIconButtonProps {
  icon: LucideIcon;
  tooltip: string;
  disabled: boolean;
  spinning?: boolean;
  /** A small count or mark at the top right corner. */
  badge?: ReactNode;
  onClick(): void;
}

function ToolbarIconButton({ icon: Icon, tooltip, spinning, badge, ...props }: ToolbarIconButtonProps) {
  return (
    <IconButton {...props} size={28} title={tooltip} className="relative disabled:cursor-not-allowed">
      <Icon size={15} className={cn(spinning && 'animate-spin')} />
      {badge && (
        <span className="absolute -top-1 -right-1 rounded-full bg-accent-solid px-1 text-cap text-white">{badge}</span>
      )}
    </IconButton>
  );
}

function AddressField({ url, error, onNavigate }: AddressFieldProps) {
  const { t } = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  const address = addressFor(url);
  /** Null until the user types; up to then the field follows the tab. */
  const [typed, setTyped] = useState<string | null>(null);
  /** The last submitted text. It is shown until the tab has an address, or when the host refuses the address. */
  const [pending, setPending] = useState<{ text: string; from: string } | null>(null);
  if (pending && pending.from !== address) setPending(null);
  const standIn = !address || error ? pending?.text : undefined;

  const usesPage = useRef(false);
  const hadFocus = useRef(false);

  useWindowEvent('browser:focus-address', () => selectText(field.current));
  // The browser drops the selection with the old address, and a new one would be typed behind it.
  useLayoutEffect(() => {
    if (address && typed === null && document.activeElement === field.current) field.current?.select();
  }, [address, typed]);
  useEffect(() => {
    const note = ({ target }: Event) => {
      usesPage.current = target instanceof Element && target.matches('page-view');
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    for (const type of ['pointerdown', 'keydown']) window.addEventListener(type, note, options);
    return () => listening.abort();
  }, []);
  useEffect(() => {
    // The page has gone on by itself, and the user may be typing the password for its next step.
    if (!error || usesPage.current) return;
    // The agent's pages fail too, and the keys of a user who is writing a prompt must stay in the prompt.
    const frame = requestAnimationFrame(() => isWritingElsewhere() || selectText(field.current));
    return () => cancelAnimationFrame(frame);
  }, [error]);

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
    if ((event.key !== 'Enter' && event.key !== 'Escape') || isComposing(event)) return;
    event.preventDefault();
    // The field may show only the beginning of the address.
    const text = event.key === 'Enter' ? (typed ?? standIn ?? address).trim() : '';
    setPending(text ? { text, from: address } : null);
    event.currentTarget.blur();
    if (text) onNavigate(text);
    else void focusPageAfter();
  }

  return (
    <div className="mx-1 flex h-7 min-w-0 flex-1 items-center rounded-full bg-surface-3 pr-0.5 pl-3 -outline-offset-1 outline-accent has-[input:focus]:bg-surface has-[input:focus]:outline-1">
      <input
        ref={field}
        value={typed ?? standIn ?? shownAddress(url)}
        placeholder={t('halden.browser.addressBar')}
        aria-label={t('halden.browser.addressBar')}
        spellCheck={false}
        className="min-w-0 flex-1 text-ellipsis pr-1.5 text-row outline-none [text-autospace:no-autospace]"
        onChange={(event) => setTyped(event.target.value)}
        // While another window is in front, the field remains the active element.
        onBlur={({ currentTarget }) => document.activeElement !== currentTarget && setTyped(null)}
        onKeyDown={onKeyDown}
        onMouseDown={({ currentTarget }) => {
          hadFocus.current = document.activeElement === currentTarget;
        }}
        // The first click is mostly followed by a new address.
        onMouseUp={({ currentTarget }) => {
          const { selectionStart, selectionEnd } = currentTarget;
          if (!hadFocus.current && selectionStart === selectionEnd) currentTarget.select();
        }}
      />
      {address && (
        <IconButton
          size={24}
          title={t('halden.browser.openExternal')}
          className="rounded-full"
          onClick={() => void accountClient.openBrowser({ url: address })}
        >
          <ExternalLink size={13} />
        </IconButton>
      )}
    </div>
  );
}

function selectText(field: HTMLInputElement | null): void {
  field?.focus();
  field?.select();
}
