/*
 * Supplies a check to run before an action that needs a signed-in user. The check answers at once
 * and doesn't wait for the dialog that it opens, so the action isn't resumed after a sign-in and
 * the user has to start it again.
 */
import { useTranslation } from '../../shell/base/translation.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';

/** Returns a function that returns true for a signed-in user, and otherwise offers to sign in. */
export function useSignInQuestion(): (options?: { withBenefits: boolean }) => boolean {
  const { t } = useTranslation();
  const { isVisitor } = useLoginOpen();
  const { setLoginOpen } = useLayout();
  const confirm = useConfirm();

  // Called without an argument, it asks the question without the list of benefits.
  return ({ withBenefits } = { withBenefits: false }) => {
    if (!isVisitor) return true;
    confirm({
      info: true,
      title: t('halden.shareWorkspace.loginRequired'),
      description: t('halden.shareWorkspace.loginRequiredDesc'),
      details: withBenefits && <Benefits />,
      confirmText: t('halden.shareWorkspace.goLogin'),
      // Confirming opens the login and no more; the user is still a visitor at this point.
      async onConfirm() {
        setLoginOpen(true);
        return true;
      },
    });
    // Returned while the question is still open, whatever the user answers.
    return false;
  };
}

function Benefits() {
  const { t } = useTranslation();
  return (
    <div className="mt-2 text-ink-2">
      <p>{t('halden.shareWorkspace.afterLogin')}</p>
      <ul className="mt-1 list-disc pl-5">
        <li>{t('halden.shareWorkspace.inviteMembers')}</li>
        <li>{t('halden.shareWorkspace.syncSessions')}</li>
        <li>{t('halden.shareWorkspace.managePermissions')}</li>
      </ul>
    </div>
  );
}
