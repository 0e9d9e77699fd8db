/*
 * Sorts the workspace groups from the store into sections and remembers in local storage which of
 * the foldable ones are open. When a project is created, its id is kept until the project appears
 * in the list. Group then unfolds if necessary, scrolls to the row and reports back, which clears
 * the id.
 */
import { ChevronDown, ChevronRight, Plus } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { ROW_SCROLLER } from '../../shell/kit/rows/list-row.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import type { WorkspaceSessionGroup } from '../model/session-summary.ts';
import { isDefaultTaskWorkspace, isPresetWorkspace } from '../model/workspace-labels.ts';
import type { RowActions } from '../rows/row-actions.ts';
import { WorkspaceSessionList } from '../rows/workspace-session-list.tsx';

interface WorkspaceGroupsProps {
  suppressWorkspaceActive: boolean;
  forkingSessionId: string | null;
  actions: RowActions;
  onOpenCreateWorkspace(): void;
}

/** The workspaces in three groups: presets to explore, the conversation workspace, and the user's projects. */
export function WorkspaceGroups({ onOpenCreateWorkspace, ...list }: WorkspaceGroupsProps) {
  const { t } = useTranslation();
  const { groups, ready } = useHalden((halden) => ({
    groups: halden.workspaceGroups,
    ready: halden.status === 'ready',
  }));
  // The empty string means that no new project is waiting to be shown.
  const [createdId, setCreatedId] = useState('');
  useWindowEvent('halden:projectCreated', setCreatedId);
  const explore = groups.filter(({ workspace }) => isPresetWorkspace(workspace));
  const conversation = groups.find(({ workspace }) => isDefaultTaskWorkspace(workspace));
  // Compares object identity, which works because all three selections come from the same array.
  // Whatever is neither a preset nor the chosen conversation workspace lands here.
  const projects = groups.filter((group) => group !== conversation && !explore.includes(group));
  // Hidden instead of unmounted, so that expanded entries stay expanded after a restart of the agent server.
  const listOf = (members: WorkspaceSessionGroup[]) => (
    <div hidden={!ready}>
      <WorkspaceSessionList workspaceSessionGroups={members} {...list} />
    </div>
  );

  return (
    <div className={cn(ROW_SCROLLER, 'space-y-2')}>
      {explore.length > 0 && (
        <Group label={t('sidebar.explore')} count={explore.length} storageKey="halden:explore-expanded">
          {listOf(explore)}
        </Group>
      )}
      {conversation && listOf([conversation])}
      <Group
        label={t('sidebar.projectGroup')}
        count={projects.length}
        storageKey="halden:projects-expanded"
        newMemberId={projects.find(({ workspace }) => workspace.id === createdId)?.workspace.id}
        onNewMemberShown={() => setCreatedId('')}
        action={
          <IconButton size={24} title={t('halden.createNewWorkspace')} onClick={onOpenCreateWorkspace}>
            <Plus size={14} />
          </IconButton>
        }
      >
        {listOf(projects)}
      </Group>
    </div>
  );
}

interface GroupProps {
  label: string;
  count: number;
  /** The key in local storage that says whether the group is expanded. */
  storageKey: string;
  /** A workspace that the user has just created: the group expands and scrolls to it. */
  newMemberId?: string;
  onNewMemberShown?(): void;
  action?: ReactNode;
  children: ReactNode;
}

function Group({ label, count, storageKey, newMemberId, onNewMemberShown, action, children }: GroupProps) {
  const section = useRef<HTMLElement>(null);
  // Only a stored "false" folds the group, so one without an entry starts expanded.
  const [expanded, setExpanded] = useState(() => localStorage.getItem(storageKey) !== 'false');
  const toggle = () => {
    setExpanded(!expanded);
    localStorage.setItem(storageKey, String(!expanded));
  };
  // As an effect event it sees the current expanded value and callbacks without being a dependency
  // of the effect below.
  const showNewMember = useEffectEvent((id: string) => {
    // A folded group has no rows to scroll to. Expanding changes the effect's dependency, so this
    // runs a second time with the row in place. The expansion is also stored, as if the user had
    // clicked.
    if (!expanded) return toggle();
    // The id is escaped because characters such as quotes would break the selector. With
    // "nearest", a row already in view does not move.
    section.current?.querySelector(`[data-workspace-id="${CSS.escape(id)}"]`)?.scrollIntoView({ block: 'nearest' });
    // Makes the owner drop the id. If it stayed, folding the group would run the effect again and
    // unfold it at once.
    onNewMemberShown?.();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a folded group has the row only after it has expanded.
  useEffect(() => {
    // Undefined until the created project is among the listed ones, so an event that arrives
    // before the reloaded list is not lost.
    if (newMemberId) showNewMember(newMemberId);
  }, [newMemberId, expanded]);
  return (
    <section ref={section} aria-label={label}>
      <div className="flex h-7.5 items-center pr-1">
        <button
          type="button"
          aria-expanded={expanded}
          className="flex h-full min-w-0 flex-1 items-center gap-1 rounded-6 pl-2.5 text-cap text-ink-3 -outline-offset-2 transition-colors hover:text-ink-1"
          onClick={toggle}
        >
          {label} ({count}){expanded ? <ChevronDown size={12} /> : <ChevronRight size={12} />}
        </button>
        {action}
      </div>
      {expanded && children}
    </section>
  );
}
