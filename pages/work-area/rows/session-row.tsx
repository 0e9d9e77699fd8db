/*
 * Draws one session of the tree as a row, indented by its depth. The gutter shows the session's
 * light, or its pin when there is no light. Only the selected row mounts the pin button and the
 * action menu, which get the row's props and whether the session is running. A folded row also
 * shows a combined light for the forks it hides.
 */
import { ChevronDown, ChevronRight, GitFork, Pencil, Pin, Trash2 } from 'lucide-react';
import { memo } from 'react';
import { displaySessionTitle, isRootUserSession } from '../../shell/agent-server/session-rules.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { ActionMenu } from '../../shell/kit/menus/action-menu.tsx';
import { ListRow, RowButton, RowControls, RowGutter, RowTitle } from '../../shell/kit/rows/list-row.tsx';
import { useActivity } from '../activity/activity-context.ts';
import type { SessionSummary } from '../model/session-summary.ts';
import { forksBelow, type SessionTree } from '../model/session-tree.ts';
import { AggregateLight } from './aggregate-light.tsx';
import type { RowActions } from './row-actions.ts';
import { StatusLight } from './status-light.tsx';
import { WaitingDot } from './waiting-dot.tsx';

const INDENT_PX = 12;
/**
 * Deeper levels share one indent, so that long fork chains leave room for the title: depth 2 gives
 * 24 px, depth 4 gives 48 px, and depth 7 still gives 48 px.
 */
const MAX_INDENT_DEPTH = 4;

interface SessionRowProps {
  workspaceId: string;
  session: SessionSummary;
  depth: number;
  /** Undefined for a session without children. */
  expanded: boolean | undefined;
  /** Only for a folded row. It changes with every session of the list, and each change renders the row. */
  tree: SessionTree | undefined;
  /**
   * Also decides whether SessionControls is mounted at all.
   */
  selected: boolean;
  /** Whether the workspace allows another pin. */
  canPin: boolean;
  /**
   * True for the session whose fork is in progress. It disables the fork entry, so that a second
   * click cannot start another.
   */
  forking: boolean;
  actions: RowActions;
  onToggle(sessionId: string): void;
}

/** Reads its own state from the stores, so that a change of one session renders only its row. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { workspaceId, session, depth, expanded, tree, selected, actions, onToggle } = props;
  const { t } = useTranslation();
  // Undefined when the map has no entry for this session, which leaves the gutter to the pin.
  const light = useActivity(({ sessionStatusById }) => sessionStatusById.get(session.id));
  const title = displaySessionTitle(session.title, t('halden.newSession'));
  // Built once and placed in one of two spots: in the gutter without a light, or beside the title
  // when the light takes the gutter. A session that is not pinned renders nothing in either.
  const pin = session.pinned && (
    <Pin size={13} role="img" aria-label={t('session.pinned')} className="shrink-0 text-accent-ink" />
  );

  // With content-visibility the browser skips layout and painting for rows outside the view. The
  // intrinsic height of 30px holds their place, so the scroll height stays about right.
  return (
    <ListRow
      selected={selected}
      data-session-id={session.id}
      className="[contain-intrinsic-height:30px] [content-visibility:auto]"
      style={{ paddingLeft: Math.min(depth, MAX_INDENT_DEPTH) * INDENT_PX }}
    >
      <RowButton
        title={title}
        aria-current={selected}
        onClick={() => void actions.onOpenSession(workspaceId, session.id)}
      >
        <RowGutter>{light ? <StatusLight light={light} /> : pin}</RowGutter>
        {light && pin && <span className="mr-1">{pin}</span>}
        <RowTitle>{title}</RowTitle>
      </RowButton>
      {selected && <SessionControls {...props} running={light === 'running'} />}
      {/* Opening the original hides its forks, also while one waits for the user. */}
      {tree && <AggregateLight sessions={forksBelow(session.id, tree)} className="mx-1.5" />}
      {expanded !== undefined && (
        <IconButton
          size={24}
          title={t(expanded ? 'session.collapseSession' : 'session.expandSession')}
          className="relative text-ink-3 -outline-offset-2"
          onClick={() => onToggle(session.id)}
        >
          {expanded ? <ChevronDown size={12} /> : <ChevronRight size={12} />}
        </IconButton>
      )}
      <WaitingDot sessionId={session.id} />
    </ListRow>
  );
});

/**
 * Gets running from the row, which has already read the light, instead of subscribing to the store
 * again.
 */
function SessionControls(props: SessionRowProps & { running: boolean }) {
  const { workspaceId, session, canPin, forking, running, actions } = props;
  const { t } = useTranslation();
  // A session that fails this check gets neither the pin button nor the unpin entry. The button
  // also needs a free pin, but unpinning does not depend on canPin, so a workspace at its limit
  // can still release one.
  const pinnable = isRootUserSession(session);
  return (
    <RowControls>
      {pinnable && !session.pinned && canPin && (
        <IconButton size={24} title={t('session.pin')} onClick={() => void actions.onPinSession(workspaceId, session)}>
          <Pin size={14} />
        </IconButton>
      )}
      <ActionMenu
        title={t('session.sessionActions')}
        actions={[
          pinnable &&
            session.pinned === true && {
              icon: Pin,
              label: t('session.unpin'),
              // Comparing pinned with true turns a missing field into false, so that undefined
              // does not end up in the list of actions.
              onSelect: () => void actions.onUnpinSession(workspaceId, session.id),
            },
          {
            icon: GitFork,
            label: t('session.fork'),
            hint: t(running ? 'session.forkBusy' : 'session.forkSharedDirectory'),
            disabled: running || forking,
            // Forking is blocked while the session runs or is already being forked, but the hint
            // depends on running alone. An idle session that is being forked thus has a disabled
            // entry with the shared directory hint.
            onSelect: () => actions.onForkSession(workspaceId, session.id),
          },
          {
            icon: Pencil,
            label: t('action.rename'),
            // Rename and delete can act at once, because these controls exist only on the selected
            // row. ScheduledRunRow has to open its latest run before it calls the same two
            // actions.
            onSelect: () => actions.onOpenRenameSession(workspaceId, session.id),
          },
          {
            icon: Trash2,
            label: t('halden.deleteSession'),
            danger: true,
            onSelect: () => actions.onOpenDeleteSession(workspaceId, session.id),
          },
        ]}
      />
    </RowControls>
  );
}
