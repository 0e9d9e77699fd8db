/*
 * Puts the account settings into a frame with five tabs and shows the page of the current one. The
 * parent holds the chosen tab and the feedback draft, and is told through callbacks when the user
 * picks a tab or closes the window.
 */
import type { ReactNode } from 'react';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';
import { ScrollingColumn } from '../../shell/kit/scrolling-column.tsx';
import { SettingsFrame } from '../frame/settings-frame.tsx';
import type { AccountSettingsTab } from '../model/open-system-settings.ts';
import { ModelSettings } from '../providers/model-settings.tsx';
import { type FeedbackDraft, FeedbackForm } from './feedback-form.tsx';
import { ProfileCard } from './profile-card.tsx';
import { SystemSettings } from './system-settings.tsx';
import { VersionCard } from './version-card.tsx';

interface AccountSettingsModalProps {
  /** A key that has no tab shows the first one. */
  tab: string;
  onTabChange(tab: AccountSettingsTab): void;
  onClose(): void;
  onEditProfile(): void;
  onLogOut(): void;
  /**
   * Held by the parent, because the form is unmounted as soon as another tab is shown.
   */
  feedback: FeedbackDraft;
}

/**
 * The keys do not match what they show: "support" leads to the version card and "account" to the
 * feedback form.
 */
const TABS: { key: AccountSettingsTab; label: MessageKey }[] = [
  { key: 'general', label: 'user.title' },
  { key: 'system', label: 'settings.system' },
  { key: 'developer', label: 'developer.title' },
  { key: 'support', label: 'nav.about' },
  { key: 'account', label: 'feedback.title' },
];

export function AccountSettingsModal(props: AccountSettingsModalProps) {
  const { t } = useTranslation();
  // An unknown key such as "billing" is not found and becomes "general".
  const current = TABS.find(({ key }) => key === props.tab)?.key ?? 'general';
  // The record type demands a page for each tab key. Only the current one is rendered below.
  const pages: Record<AccountSettingsTab, ReactNode> = {
    general: <ProfileCard onEdit={props.onEditProfile} onLogOut={props.onLogOut} />,
    system: <SystemSettings />,
    developer: (
      <>
        <p className="-mt-1 mb-5 text-ink-3 text-row">{t('developer.description')}</p>
        <ModelSettings />
      </>
    ),
    support: <VersionCard />,
    account: <FeedbackForm {...props.feedback} />,
  };
  return (
    <SettingsFrame tabs={TABS} current={current} onSelect={props.onTabChange} onClose={props.onClose}>
      <ScrollingColumn className="px-4 py-6 sm:px-7">{pages[current]}</ScrollingColumn>
    </SettingsFrame>
  );
}
