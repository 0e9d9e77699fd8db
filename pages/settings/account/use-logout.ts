import { useConversation } from '../../classic-chat/history/conversation-provider.tsx';
import { useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';

/** Returns a function that asks before it signs out, with a warning while the agent works. */
export function useLogout(): () => Promise<void> {
  const { t } = useTranslation();
  const confirm = useConfirm();
  const { resetUserInfo } = useLoginOpen();
  const { clearConversation } = useConversation();

  async function signOutBy(request: () => Promise<{ code: number }>) {
    const { code } = await request();
    if (code === 0) {
      resetUserInfo();
      clearConversation();
    }
    return code === 0;
  }

  return async () => {
    const { running } = await accountClient.checkLogoutRunning();
    if (running) {
      confirm({
        danger: true,
        title: t('user.logoutWithRunningTasks'),
        description: t('user.logoutRunningTasksDesc'),
        confirmText: t('user.forceLogout'),
        onConfirm: () => signOutBy(accountClient.forceLogout),
      });
    } else {
      confirm({ title: t('user.logoutConfirm'), onConfirm: () => signOutBy(accountClient.fetchLogout) });
    }
  };
}
