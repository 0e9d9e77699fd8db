/*
 * Turns the flat session list of a workspace into rows. The list is split into scheduled jobs and
 * top-level sessions, a tree adds the forks, and flattening applies the preview limit and the
 * expanded ids. Loading, empty and failed lists return early. The last row switches between
 * preview and full list through the store, whose phase comes back as full.
 */
import { useMemo } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { ListRow, RowButton, RowGutter } from '../../shell/kit/rows/list-row.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { listSections } from '../model/list-sections.ts';
import { PREVIEW_SESSION_COUNT, type WorkspaceSessionGroup } from '../model/session-summary.ts';
import { buildSessionTree, flattenSessionTree, forksBelow } from '../model/session-tree.ts';
import { AggregateLight } from './aggregate-light.tsx';
import { MAX_PINNED_SESSIONS, type RowActions } from './row-actions.ts';
import { ScheduledRunRow } from './scheduled-run-row.tsx';
import { SessionRow } from './session-row.tsx';

interface WorkspaceSessionsProps {
  group: WorkspaceSessionGroup;
  /**
   * Holds the sessions the user has opened. The set lives in the workspace entry above, so it
   * survives collapsing the workspace, which unmounts this component.
   */
  expandedSessionIds: ReadonlySet<string>;
  forkingSessionId: string | null;
  actions: RowActions;
  onToggleSession(sessionId: string): void;
}

/** The content of an expanded workspace. */
export function WorkspaceSessions(props: WorkspaceSessionsProps) {
  const { group, expandedSessionIds, forkingSessionId, actions, onToggleSession } = props;
  const { sessions, status, error, hasMore } = group;
  const workspaceId = group.workspace.id;
  const { t } = useTranslation();
  // The selected session counts only while this workspace is the selected one. Otherwise
  // selectedId is null, so no row is highlighted.
  const { selectedId, full, expandToFull, collapseToPreview } = useHalden((halden) => ({
    selectedId: halden.selectedWsId === workspaceId ? halden.selectedSessionId : null,
    full: halden.phaseByWorkspaceId[workspaceId] === 'full',
    expandToFull: halden.expandToFull,
    collapseToPreview: halden.collapseToPreview,
  }));
  // Both results depend on sessions alone, so toggling a row does not rebuild them. The stable
  // tree also lets the memoized SessionRow skip renders, since folded rows receive it as a prop.
  const { scheduled, topLevel } = useMemo(() => listSections(sessions), [sessions]);
  const tree = useMemo(() => buildSessionTree(sessions), [sessions]);

  // The loading text is only for an empty list. During a reload the rows already known stay
  // visible.
  if (status === 'loading' && sessions.length === 0) {
    return <p className="py-1.5 pl-8.5 text-cap text-ink-3">{t('common.loading')}</p>;
  }
  // The message appears here only when there is nothing else to show. If a reload fails, the old
  // rows stay and WorkspaceRow marks the failure.
  if (topLevel.length === 0 && scheduled.length === 0) {
    return status === 'error' && error ? <ListError message={error} /> : null;
  }

  // The sessions above the open one are expanded so that its row can be reached. If the tree knows
  // no ancestors, new Set(undefined) gives an empty set.
  const ancestorIds = new Set(tree.ancestorIdsBySessionId.get(selectedId ?? ''));
  // Limits top-level sessions, not rows: forks that are unfolded below a shown session come on
  // top.
  const rootLimit = full ? topLevel.length : PREVIEW_SESSION_COUNT;
  const rows = flattenSessionTree(topLevel, rootLimit, tree, expandedSessionIds, ancestorIds);
  // Counts the pins of the whole group, including sessions that the preview hides.
  const canPin = sessions.filter(({ pinned }) => pinned).length < MAX_PINNED_SESSIONS;
  // Collects the sessions behind the view-all row, each with its forks, for the combined light
  // there. In full mode the slice starts at the end of the list, so the result is empty.
  const hidden = topLevel.slice(rootLimit).flatMap((root) => [root, ...forksBelow(root.id, tree)]);
  const hasChildren = (id: string) => Boolean(tree.descendantCountBySessionId.get(id));
  // An ancestor of the open session stays expanded whatever the user's set says.
  const isExpanded = (id: string) => expandedSessionIds.has(id) || ancestorIds.has(id);
  const isFolded = (id: string) => hasChildren(id) && !isExpanded(id);

  // The last row appears in full mode only if the list is longer than the preview. In preview mode
  // hasMore decides, as the group may have more sessions than were loaded.
  return (
    <>
      {scheduled.map((runs) => (
        <ScheduledRunRow
          key={runs.name}
          workspaceId={workspaceId}
          runs={runs}
          selected={runs.latest.id === selectedId}
          actions={actions}
        />
      ))}
      {rows.map(({ session, depth }) => (
        <SessionRow
          key={session.id}
          workspaceId={workspaceId}
          session={session}
          depth={depth}
          expanded={hasChildren(session.id) ? isExpanded(session.id) : undefined}
          tree={isFolded(session.id) ? tree : undefined}
          selected={session.id === selectedId}
          canPin={canPin}
          forking={session.id === forkingSessionId}
          actions={actions}
          onToggle={onToggleSession}
        />
      ))}
      {(full ? topLevel.length > PREVIEW_SESSION_COUNT : hasMore) && (
        <ListRow className="text-cap text-ink-3">
          <RowButton onClick={() => (full ? collapseToPreview(workspaceId) : void expandToFull(workspaceId))}>
            {/* With five pins, every new session is hidden here, also while its agent waits for the user. */}
            <RowGutter>{!full && <AggregateLight sessions={hidden} />}</RowGutter>
            {t(full ? 'session.collapse' : 'session.viewAll')}
          </RowButton>
        </ListRow>
      )}
    </>
  );
}

/**
 * Long messages are cut to one line, with the full text in the tooltip. The alert role makes
 * screen readers announce it when it appears.
 */
function ListError({ message }: { message: string }) {
  return (
    <p role="alert" title={message} className="my-1 ml-8.5 truncate rounded-6 bg-bad-soft px-2 py-1 text-bad text-cap">
      {message}
    </p>
  );
}
