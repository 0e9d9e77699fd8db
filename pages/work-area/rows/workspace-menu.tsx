/*
 * Builds the action menu of a workspace from three facts: whether it is a project, whether it is
 * remote, and the state of its connection. Entries that do not apply are left out of the list,
 * while those that are only blocked for the moment stay visible but disabled. Settings is the one
 * entry without a condition.
 */
import { Cable, Clock, FolderMinus, FolderOpen, Pencil, PlugZap, RotateCw, Settings, Smartphone } from 'lucide-react';
import { revealText } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { ActionMenu } from '../../shell/kit/menus/action-menu.tsx';
import type { Workspace, WorkspaceConnectionState } from '../model/workspace.ts';
import { isDefaultTaskWorkspace, isPresetWorkspace } from '../model/workspace-labels.ts';
import { useSharing } from '../sharing/sharing-context.ts';
import { SharingSwitch } from '../sharing/sharing-switch.tsx';
import type { RowActions } from './row-actions.ts';

interface WorkspaceMenuProps {
  workspace: Workspace;
  /**
   * Undefined when no connection state is known. The menu then offers no recovery, and testing and
   * editing stay enabled.
   */
  connection: WorkspaceConnectionState['status'] | undefined;
  actions: RowActions;
}

export function WorkspaceMenu({ workspace, connection, actions }: WorkspaceMenuProps) {
  const { t } = useTranslation();
  const { id } = workspace;
  // Held in a constant, because TypeScript does not carry the check against undefined from a
  // property of actions into the onSelect callback below.
  const { onEditWorkspaceConnection } = actions;
  // Gates both renaming and removal, so the default task workspace and the presets offer neither.
  const isProject = !isDefaultTaskWorkspace(workspace) && !isPresetWorkspace(workspace);
  const remote = workspace.workspaceType === 'remote';
  // Blocks testing and editing while an attempt is under way. Recovery needs the status 'error',
  // so it is absent during that time.
  const disabled = connection === 'connecting';
  // A workspace without an entry counts as not shared, which keeps the remote console disabled.
  // The sharing switch sits beside that entry, so both appear together and only for local
  // workspaces.
  const shared = useSharing(({ isWorkspaceShared }) => isWorkspaceShared[id] ?? false);

  return (
    <ActionMenu
      title={t('halden.workspaceOptions')}
      actions={[
        isProject && { icon: Pencil, label: t('common.edit'), onSelect: () => actions.onOpenRenameWorkspace(id) },
        !remote && {
          icon: Smartphone,
          label: t('halden.remoteConsole'),
          disabled: !shared,
          beside: <SharingSwitch workspaceId={id} />,
          onSelect: () => actions.onOpenRemoteConsole(id),
        },
        !remote && {
          icon: FolderOpen,
          label: t(revealText('halden.revealInFinder')),
          onSelect: () => actions.onRevealWorkspace(id),
        },
        !remote && {
          icon: Clock,
          label: t('halden.automations.newJob'),
          onSelect: () => actions.onCreateScheduledJob(id),
        },
        remote &&
          connection === 'error' && {
            icon: RotateCw,
            label: t('halden.recover'),
            // Offered only after a failure, unlike the connection test below, which remote
            // workspaces have in every state.
            onSelect: () => void actions.onRecoverWorkspace(id),
          },
        remote && {
          icon: PlugZap,
          label: t('halden.testConnection'),
          disabled,
          onSelect: () => void actions.onTestWorkspaceConnection(id),
        },
        remote &&
          onEditWorkspaceConnection !== undefined && {
            icon: Cable,
            label: t('halden.editConnection'),
            disabled,
            onSelect: () => onEditWorkspaceConnection(id),
          },
        isProject && {
          icon: FolderMinus,
          label: t('halden.removeWorkspace'),
          danger: true,
          onSelect: () => void actions.onForgetWorkspace(id),
        },
        { icon: Settings, label: t('halden.settings'), onSelect: () => actions.onWorkspaceSettings(id) },
      ]}
    />
  );
}
