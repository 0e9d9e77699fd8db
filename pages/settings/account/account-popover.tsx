/*
 * Shows a card above the account entry with the user's name, the balance if there is one, and a
 * button that leads to the settings. The parent owns the open state, and the card only asks for
 * changes through onOpenChange. Focus moves into the card when it opens and goes back to the entry
 * when the card closes itself.
 */
import { Popover } from 'antd';
import { Coins, Settings } from 'lucide-react';
import { type KeyboardEvent, type ReactElement, useEffect, useRef, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { formatBalance } from '../model/display-texts.ts';
import { RechargeButton } from '../providers/recharge-button.tsx';
import { useBalance } from './use-balance.ts';

interface AccountPopoverProps {
  open: boolean;
  onOpenChange(open: boolean): void;
  onOpenSettings(): void;
  /** The entry that opens it. */
  children: ReactElement;
}

/** The time that the popover takes to fade. */
const SETTINGS_DELAY_MS = 150;

/** The card above the account entry: name, balance, and the way into the settings. */
export function AccountPopover({ open, onOpenChange, onOpenSettings, children }: AccountPopoverProps) {
  const { t } = useTranslation();
  const { username } = useLoginOpen().userInfo;
  const { balance, loading } = useBalance(open);
  const entry = useRef<Element | null>(null);
  // State and not a ref, because the button may mount after `open` has changed. Storing it renders
  // again, and the effect below can then focus it.
  const [settingsItem, setSettingsItem] = useState<HTMLButtonElement | null>(null);

  useEffect(() => {
    if (open) settingsItem?.focus({ preventScroll: true });
  }, [open, settingsItem]);

  function changeOpen(nextOpen: boolean) {
    // Has to be read before the parent opens the card, since the effect then moves the focus to
    // the settings button.
    if (nextOpen) entry.current = document.activeElement;
    onOpenChange(nextOpen);
  }

  // For closing from within the card. A click outside goes through changeOpen instead, which
  // leaves the focus where the user put it.
  function close() {
    onOpenChange(false);
    if (entry.current instanceof HTMLElement) entry.current.focus();
  }

  function openSettings() {
    close();
    // Waits until the card has faded, and runs after close has given the focus back to the entry.
    setTimeout(onOpenSettings, SETTINGS_DELAY_MS);
  }

  // Hears keys only while the focus is inside the card, which the effect on opening provides for.
  function closeByEscape(event: KeyboardEvent) {
    if (event.key === 'Escape') close();
  }

  const card = (
    <div role="dialog" aria-label={username} className="w-70 max-w-[calc(100vw-48px)]" onKeyDown={closeByEscape}>
      <h2 className="truncate px-3 py-2 text-title">{username}</h2>
      {balance && (
        <div className="mb-2 rounded-12 bg-surface-2 p-3 dark:bg-surface-3">
          <div className="flex items-center gap-1.5">
            <span className="flex-1 text-ink-2 text-row">{t('user.balance')}</span>
            <Coins size={14} className="text-ink-3" />
            <output className="font-semibold tabular-nums">
              {loading ? '…' : formatBalance(balance.availableBalance)}
            </output>
          </div>
          <div className="mt-3 flex items-center justify-between gap-2 border-line-2 border-t pt-3">
            <span className="text-cap text-ink-3">{t('user.balanceTip')}</span>
            <RechargeButton onSuccess={close} />
          </div>
        </div>
      )}
      <button
        ref={setSettingsItem}
        type="button"
        className="flex h-9 w-full items-center gap-2 rounded-12 px-3 text-row -outline-offset-2 transition-colors hover:bg-hover"
        onClick={openSettings}
      >
        <Settings className="text-ink-2" />
        {t('settings.title')}
      </button>
    </div>
  );

  return (
    <Popover
      destroyOnHidden
      trigger="click"
      placement="topLeft"
      arrow={false}
      open={open}
      onOpenChange={changeOpen}
      classNames={{ container: 'rounded-[20px] p-2' }}
      content={card}
    >
      {children}
    </Popover>
  );
}
