/*
 * Shows the signed-in user as a button that opens a menu for theme, language and sign-out.
 * AccountEntry owns the open state, and useAccountMenu rebuilds the items on each render, so the
 * check marks follow the current theme and language. A click on an option calls the setter of its
 * state hook. A click on sign-out first asks the account client whether tasks are running, and
 * then opens one of two confirmations.
 */
import type { ThemeMode } from '@velmor/shared/actions/window';
import { Dropdown, type MenuProps } from 'antd';
import { Check, ChevronsUpDown, Globe, Languages, LogOut, type LucideIcon, Monitor, Moon, Sun } from 'lucide-react';
import { useRef, useState } from 'react';
import { accountClient } from '../base/account-client.ts';
import { type UiLanguage, useTranslation } from '../base/translation.ts';
import { Avatar } from '../kit/avatar.tsx';
import { useConfirm } from '../kit/confirm.tsx';
import { useLanguage } from '../state/language-provider.tsx';
import { useThemeMode } from '../state/theme-mode.ts';
import { useLoginOpen } from '../state/user-provider.tsx';

/**
 * The order here is the order in the menu. Each value also completes a translation key, as 'dark'
 * does in settings.theme.dark, so a new entry needs its text as well.
 */
const THEMES: [ThemeMode, LucideIcon][] = [
  ['light', Sun],
  ['dark', Moon],
  ['system', Monitor],
];
const LANGUAGES: [UiLanguage, LucideIcon][] = [
  ['zh', Languages],
  ['en', Globe],
];

/** Who is signed in, and behind that a menu: theme, language, sign-out. */
export function AccountEntry() {
  const { userInfo } = useLoginOpen();
  const items = useAccountMenu();
  // The state is held here, not left to the dropdown, because the button needs it too:
  // `aria-expanded` announces the open menu and also switches on the selected background.
  const [open, setOpen] = useState(false);
  const entry = useRef<HTMLButtonElement>(null);

  return (
    <Dropdown
      autoFocus
      destroyOnHidden
      trigger={['click']}
      placement="topLeft"
      open={open}
      onOpenChange={setOpen}
      // The item that had the focus goes away with the menu.
      menu={{ items, onClick: () => entry.current?.focus(), className: 'max-h-[calc(100vh-72px)] overflow-y-auto' }}
    >
      <button
        ref={entry}
        type="button"
        aria-haspopup="menu"
        aria-expanded={open}
        className="flex size-full items-center gap-2.5 rounded-8 px-2 text-left transition-colors hover:bg-hover aria-expanded:bg-selected"
      >
        <Avatar name={userInfo.username} picture={userInfo.avatar} />
        <span className="min-w-0 flex-1 truncate font-semibold text-ink-2 text-row">{userInfo.username}</span>
        <ChevronsUpDown size={14} className="shrink-0 text-ink-3" />
      </button>
    </Dropdown>
  );
}

/**
 * Calls hooks, so it must run on each render of AccountEntry and not inside a click handler.
 */
function useAccountMenu(): MenuProps['items'] {
  const { t } = useTranslation();
  const { themeMode, changeThemeMode } = useThemeMode();
  const { language, changeLanguage } = useLanguage();
  const askToSignOut = useSignOutQuestion();
  return [
    {
      type: 'group',
      label: <span className="text-cap">{t('settings.theme.label')}</span>,
      children: THEMES.map(([theme, icon]) => ({
        ...choice(theme, icon, t(`settings.theme.${theme}`), theme === themeMode),
        onClick: () => void changeThemeMode(theme),
      })),
    },
    { type: 'divider' },
    {
      type: 'group',
      label: <span className="text-cap">{t('settings.language.label')}</span>,
      children: LANGUAGES.map(([offered, icon]) => ({
        ...choice(offered, icon, t(`settings.language.${offered}`), offered === language),
        onClick: () => void changeLanguage(offered),
      })),
    },
    { type: 'divider' },
    {
      key: 'logout',
      icon: <LogOut size={14} className="text-ink-2" />,
      label: t('user.logout'),
      onClick: () => void askToSignOut(),
    },
  ];
}

/**
 * Builds the part that theme and language options share. The value serves as the menu key, and
 * keys must be unique in the whole menu, so no language may have the name of a theme or be called
 * "logout". The role and `aria-checked` tell a screen reader what the check mark shows to the eye.
 */
function choice(key: string, Icon: LucideIcon, label: string, chosen: boolean) {
  return {
    key,
    label,
    role: 'menuitemradio',
    'aria-checked': chosen,
    icon: <Icon size={14} className="text-ink-2" />,
    extra: chosen && <Check size={14} className="text-accent-ink" />,
  };
}

/** The host tells every window of a sign-out, and that brings the login view back. */
function useSignOutQuestion(): () => Promise<void> {
  // Both hooks run during rendering; the function returned here runs later, on the click.
  const { t } = useTranslation();
  const confirm = useConfirm();
  return async () => {
    // Asked anew on every click, because tasks may have started or ended since the menu was drawn.
    const { running } = await accountClient.checkLogoutRunning();
    if (running) {
      confirm({
        danger: true,
        title: t('user.logoutWithRunningTasks'),
        description: t('user.logoutRunningTasksDesc'),
        confirmText: t('user.forceLogout'),
        // Gives true only for code 0, so `confirm` learns whether the sign-out succeeded. The
        // request is sent on confirmation, so cancelling leaves the user signed in.
        onConfirm: async () => (await accountClient.forceLogout()).code === 0,
      });
    } else {
      confirm({
        title: t('user.logoutConfirm'),
        onConfirm: async () => (await accountClient.fetchLogout()).code === 0,
      });
    }
  };
}
