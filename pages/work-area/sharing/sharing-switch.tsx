/*
 * Draws a menu switch for one workspace, with its state and its action taken from the sharing
 * store.
 */
import { useTranslation } from '../../shell/base/translation.ts';
import { MenuSwitch } from '../../shell/kit/menus/menu-switch.tsx';
import { useSharing } from './sharing-context.ts';
import { useSignInQuestion } from './sign-in-question.tsx';

/** Shares a workspace with the user's phones, or stops sharing it. */
export function SharingSwitch({ workspaceId }: { workspaceId: string }) {
  const { t } = useTranslation();
  const checked = useSharing(({ isWorkspaceShared }) => isWorkspaceShared[workspaceId] ?? false);
  const busy = useSharing(({ busyIds }) => busyIds.includes(workspaceId));
  const toggle = useSharing(({ toggleWorkspaceSharing }) => toggleWorkspaceSharing);
  const requireSignIn = useSignInQuestion();
  return (
    <MenuSwitch
      title={t('shareWorkspace.title')}
      checked={checked}
      busy={busy}
      onChange={(on) => {
        // Switching off never asks for a sign-in. Switching on as a visitor opens the question and
        // leaves the store untouched, so the switch must be used again after signing in.
        if (!on || requireSignIn()) void toggle(workspaceId, on);
      }}
    />
  );
}
