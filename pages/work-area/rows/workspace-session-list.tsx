import type { ActivityRecord } from '@velmor/shared/actions/activity';
import { memo, useCallback, useEffect, useState } from 'react';
import { useHalden } from '../../shell/state/halden-context.ts';
import { useActivity } from '../activity/activity-context.ts';
import type { WorkspaceSessionGroup } from '../model/session-summary.ts';
import { workspaceFolder } from '../model/workspace.ts';
import type { RowActions } from './row-actions.ts';
import { WorkspaceRow } from './workspace-row.tsx';
import { WorkspaceSessions } from './workspace-sessions.tsx';

interface WorkspaceSessionListProps {
  workspaceSessionGroups: WorkspaceSessionGroup[];
  /** True while a navigation entry is highlighted. No workspace is then shown as active or expanded automatically. */
  suppressWorkspaceActive: boolean;
  forkingSessionId: string | null;
  actions: RowActions;
}

/** One group of the sidebar: its workspaces, each with its sessions. */
export function WorkspaceSessionList(props: WorkspaceSessionListProps) {
  const { workspaceSessionGroups, suppressWorkspaceActive, forkingSessionId, actions } = props;
  const selectedWorkspaceId = useHalden(({ selectedWsId }) => selectedWsId);
  return workspaceSessionGroups.map((group) => (
    <WorkspaceEntry
      key={group.workspace.id}
      group={group}
      active={group.workspace.id === selectedWorkspaceId && !suppressWorkspaceActive}
      forkingSessionId={forkingSessionId}
      actions={actions}
    />
  ));
}

interface WorkspaceEntryProps extends Pick<WorkspaceSessionListProps, 'forkingSessionId' | 'actions'> {
  group: WorkspaceSessionGroup;
  active: boolean;
}

const WorkspaceEntry = memo(function WorkspaceEntry({ group, active, forkingSessionId, actions }: WorkspaceEntryProps) {
  const workspaceId = group.workspace.id;
  const [expanded, setExpanded] = useExpansion(active);
  const [expandedSessionIds, toggleSession] = useToggledIds();
  const refresh = useHalden(({ refreshWorkspaceSessions }) => refreshWorkspaceSessions);

  // The row of a collapsed workspace shows the state of its sessions, so it has to know them.
  const hasActiveSession = useActivity(({ activities }) => isActive(activities.get(workspaceFolder(group.workspace))));

  // The provider loads only the selected workspace. Another one may still be expanded after its list was dropped.
  const needsList = useHalden(
    ({ status, selectedWsId }) =>
      status === 'ready' && (expanded || hasActiveSession) && group.status === 'idle' && selectedWsId !== workspaceId,
  );
  useEffect(() => {
    if (needsList) void refresh(workspaceId);
  }, [needsList, refresh, workspaceId]);

  return (
    <div data-workspace-id={workspaceId}>
      <WorkspaceRow
        group={group}
        active={active}
        expanded={expanded}
        actions={actions}
        onToggle={() => setExpanded(!expanded)}
      />
      {expanded && (
        <WorkspaceSessions
          group={group}
          expandedSessionIds={expandedSessionIds}
          forkingSessionId={forkingSessionId}
          actions={actions}
          onToggleSession={toggleSession}
        />
      )}
    </div>
  );
});

function isActive(activity: ActivityRecord | undefined): boolean {
  if (!activity) return false;
  const { runningSessionIds, pendingApprovalSessionIds, idleUnreadSessionIds } = activity;
  return runningSessionIds.length + pendingApprovalSessionIds.length + idleUnreadSessionIds.length > 0;
}

/** A workspace expands when it becomes active. After that, only the user changes it. */
function useExpansion(active: boolean) {
  const [expanded, setExpanded] = useState(active);
  const [wasActive, setWasActive] = useState(active);
  if (active !== wasActive) {
    setWasActive(active);
    if (active) setExpanded(true);
  }
  return [expanded, setExpanded] as const;
}

function useToggledIds() {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  const toggle = useCallback((id: string) => {
    setIds((before) => {
      const after = new Set(before);
      if (!after.delete(id)) after.add(id);
      return after;
    });
  }, []);
  return [ids, toggle] as const;
}
