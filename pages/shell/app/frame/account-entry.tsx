/*
 * Draws the signed-in user as a button that opens a menu of settings. The menu's items are built
 * anew on each render from the current theme and language, so the check marks follow those states
 * without a copy here. A choice goes straight to the hook that owns the setting. Signing out first
 * asks the host whether tasks are running, then asks the user, and only the confirmed question
 * calls the host to sign out.
 */
import type { ThemeMode } from '@velmor/shared/actions/window';
import { Dropdown, type MenuProps } from 'antd';
import { Check, ChevronsUpDown, LogOut, type LucideIcon, Monitor, Moon, Sun } from 'lucide-react';
import { type ReactElement, useRef, useState } from 'react';
import { type UiLanguage, useTranslation } from '../../base/translation.ts';
import { accountClient } from '../../host/account-client.ts';
import { Avatar } from '../../kit/avatar.tsx';
import { useConfirm } from '../../kit/confirm.tsx';
import { useLanguage } from '../../state/language-provider.tsx';
import { useThemeMode } from '../../state/theme-mode.ts';
import { useLoginOpen } from '../../state/user-provider.tsx';

/**
 * The order here is the order in the menu. The mode is also the item's key and the end of its
 * translation key, so a new one needs its text under "settings.theme".
 */
const THEMES: [ThemeMode, LucideIcon][] = [
  ['light', Sun],
  ['dark', Moon],
  ['system', Monitor],
];
/** Each with a letter of its script. */
const LANGUAGES: [UiLanguage, string][] = [
  ['zh', '文'],
  ['en', 'A'],
];

/** Who is signed in, and behind that a menu: theme, language, sign-out. */
export function AccountEntry() {
  const { userInfo } = useLoginOpen();
  const items = useAccountMenu();
  const [open, setOpen] = useState(false);
  const entry = useRef<HTMLButtonElement>(null);

  const takeFocusBack: MenuProps['onClick'] = ({ domEvent }) => {
    // Else the Enter that chose the item would go on to press the entry, and open the menu again.
    domEvent.preventDefault();
    // This runs for every item, beside the item's own handler. The sign-out awaits the host before
    // it opens its dialog, so that dialog comes after this move of the focus.
    entry.current?.focus();
  };

  return (
    <Dropdown
      autoFocus
      destroyOnHidden
      trigger={['click']}
      placement="topLeft"
      open={open}
      onOpenChange={setOpen}
      menu={{ items, onClick: takeFocusBack, className: 'max-h-[calc(100vh-72px)] overflow-y-auto' }}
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
 * The items of both groups and the sign-out share one set of keys, so a theme and a language must
 * not have the same name.
 */
function useAccountMenu(): MenuProps['items'] {
  const { t } = useTranslation();
  const { themeMode, changeThemeMode } = useThemeMode();
  const { language, changeLanguage } = useLanguage();
  const askToSignOut = useSignOutQuestion();
  return [
    {
      type: 'group',
      label: t('settings.theme.label'),
      children: THEMES.map(([theme, Icon]) => ({
        ...choice(theme, <Icon size={14} className="text-ink-2" />, t(`settings.theme.${theme}`), theme === themeMode),
        onClick: () => void changeThemeMode(theme),
      })),
    },
    { type: 'divider' },
    {
      type: 'group',
      label: t('settings.language.label'),
      children: LANGUAGES.map(([offered, letter]) => ({
        ...choice(
          offered,
          <span aria-hidden="true" className="w-3.5 text-center text-ink-2">
            {letter}
          </span>,
          t(`settings.language.${offered}`),
          offered === language,
        ),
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
 * Makes one item of a group in which a single choice holds. With the theme at "dark", only the
 * Moon item gets `aria-checked` true and the check mark; for the others `extra` is false, which
 * draws nothing.
 */
function choice(key: string, icon: ReactElement, label: string, chosen: boolean) {
  return {
    key,
    label,
    role: 'menuitemradio',
    'aria-checked': chosen,
    icon,
    extra: chosen && <Check size={14} className="text-accent-ink" />,
  };
}

/** The host tells every window of a sign-out, and that brings the login view back. */
function useSignOutQuestion(): () => Promise<void> {
  const { t } = useTranslation();
  const confirm = useConfirm();
  return async () => {
    // Asked at each click, as tasks may have started or ended since the menu was last used.
    const { running } = await accountClient.checkLogoutRunning();
    if (running) {
      confirm({
        danger: true,
        title: t('user.logoutWithRunningTasks'),
        description: t('user.logoutRunningTasksDesc'),
        confirmText: t('user.forceLogout'),
        // The dialog gets true only for code 0, and false for any other answer.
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
