/*
 * Draws the user button of the sidebar and owns the state of everything that opens from it: the
 * popover, the settings and the profile dialog. The settings dialog is mounted only while open, so
 * its tab and feedback draft are kept here and handed down. Window and host events can open or
 * close these views from elsewhere. Editing the profile and logging out first close the settings,
 * then continue after a short delay.
 */
import { useState } from 'react';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { readUnsentText, writeUnsentText } from '../../shell/host/unsent-texts.ts';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { AccountPopover } from './account-popover.tsx';
import { useLogout } from './use-logout.ts';
import { UserAvatar } from './user-avatar.tsx';

/**
 * lazyView receives a function and so decides when the module is imported. The function picks the
 * named export out of it.
 */
const AccountSettingsModal = lazyView(async () => (await import('./account-settings-modal.tsx')).AccountSettingsModal);
const ProfileModal = lazyView(async () => (await import('./profile-modal.tsx')).ProfileModal);

/** Between the closing of the settings and the opening of the dialog that follows them. */
const NEXT_DIALOG_DELAY_MS = 180;
/**
 * The key under which the draft is both read and written; the two must agree.
 */
const FEEDBACK = 'feedback';

/** The signed-in user at the foot of the sidebar, and the popover and dialogs that open from there. */
export function UserInfo() {
  const { userInfo } = useLoginOpen();
  const askToLogOut = useLogout();
  const [popoverOpen, setPopoverOpen] = useState(false);
  const [settingsOpen, setSettingsOpen] = useState(false);
  const [profileOpen, setProfileOpen] = useState(false);
  // Settings opened from the popover show the tab used last, since that path does not touch this
  // value.
  const [tab, setTab] = useState('general');
  // A half-written report survives a change of tab, a closed dialog and a reload.
  const [feedbackText, setFeedbackText] = useState(() => String(readUnsentText(FEEDBACK) ?? ''));
  const [feedbackSubmitting, setFeedbackSubmitting] = useState(false);

  // An event without a tab opens 'general', even if another tab was used last.
  useWindowEvent('velmor:open-system-settings', (detail) => {
    setPopoverOpen(false);
    setTab(detail?.tab ?? 'general');
    setSettingsOpen(true);
  });

  // The new chat opens behind these dialogs.
  useHubEvent('window:newChat', () => {
    setPopoverOpen(false);
    setSettingsOpen(false);
    setProfileOpen(false);
  });

  // Closes the settings now and runs `next` 180 ms later, so the profile dialog or the logout
  // question does not open on top of them.
  function leaveSettingsFor(next: () => unknown) {
    setSettingsOpen(false);
    setTimeout(next, NEXT_DIALOG_DELAY_MS);
  }

  return (
    <>
      <AccountPopover open={popoverOpen} onOpenChange={setPopoverOpen} onOpenSettings={() => setSettingsOpen(true)}>
        <button
          type="button"
          aria-haspopup="dialog"
          aria-expanded={popoverOpen}
          className="flex h-10 min-w-0 shrink grow-9999 basis-32 items-center gap-2.5 rounded-8 px-2 text-left transition-colors hover:bg-hover aria-expanded:bg-selected"
        >
          <UserAvatar picture={userInfo.avatar} size={32} />
          <span className="truncate font-semibold text-ink-2 text-row">{userInfo.username}</span>
        </button>
      </AccountPopover>
      {settingsOpen && (
        <AccountSettingsModal
          tab={tab}
          onTabChange={setTab}
          onClose={() => setSettingsOpen(false)}
          onEditProfile={() => leaveSettingsFor(() => setProfileOpen(true))}
          onLogOut={() => leaveSettingsFor(askToLogOut)}
          feedback={{
            text: feedbackText,
            setText(text) {
              setFeedbackText(text);
              // An emptied field is stored as null, which the first read turns back into an empty
              // string. After a successful submit the form calls setText(''), so the stored draft
              // goes too.
              writeUnsentText(FEEDBACK, text || null);
            },
            submitting: feedbackSubmitting,
            setSubmitting: setFeedbackSubmitting,
          }}
        />
      )}
      {profileOpen && <ProfileModal handleCancel={() => setProfileOpen(false)} />}
    </>
  );
}
