/*
 * Gathers what a logout would interrupt or discard, then opens the matching question. The sign-out
 * request runs when the user confirms: the forced one if the agent was running at the time of the
 * check, the plain one otherwise. Both go through signOutBy, which clears the local user and
 * conversation after the account side has agreed.
 */
import { useConversation } from '../../classic-chat/history/conversation-provider.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { holdsTypedForm } from '../../shell/kit/typed-input.ts';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { holdsUnsentText } from '../../side-panels/model/browser/unsent-text.ts';

/** Returns a function that asks before it signs out, with a warning while the agent works or typed text would be lost. */
export function useLogout(): () => Promise<void> {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const { resetUserInfo } = useLoginOpen();
  const { clearConversation } = useConversation();

  async function signOutBy(request: () => Promise<{ code: number }>) {
    // If the request rejects, the error passes to the caller and nothing local has been cleared.
    const { code } = await request();
    if (code === 0) {
      resetUserInfo();
      clearConversation();
    }
    // Tells the confirm dialog whether the sign-out went through.
    return code === 0;
  }

  return async () => {
    const [{ running }, pageHoldsText] = await Promise.all([accountClient.checkLogoutRunning(), holdsUnsentText()]);
    const losesText = pageHoldsText || holdsTypedForm();
    // Empty when nothing is lost. The trim below then removes the line break left at the end of
    // the description, and the plain question gets no description.
    const textWarning = losesText ? t('user.logoutDiscardsText') : '';
    if (running) {
      confirm({
        danger: true,
        title: t('user.logoutWithRunningTasks'),
        description: `${t('user.logoutRunningTasksDesc')}\n${textWarning}`.trim(),
        confirmText: t('user.forceLogout'),
        onConfirm: () => signOutBy(accountClient.forceLogout),
      });
    } else {
      confirm({
        danger: losesText,
        title: t('user.logoutConfirm'),
        description: textWarning || undefined,
        onConfirm: () => signOutBy(accountClient.fetchLogout),
      });
    }
  };
}
