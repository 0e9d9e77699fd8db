/*
 * Draws the head row of a workspace, with its label, state and controls. The parent owns the
 * expanded state and changes it through onToggle, while the rename mode lives here and replaces
 * the whole row with a text field. A click on the main button both toggles the row and selects the
 * workspace. A preset style adds a subtitle and inline colours; without one, the classes alone
 * decide the look.
 */
import { ChevronDown, ChevronRight, SquarePen } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useDarkMode } from '../../shell/base/dark-mode.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { InlineRename } from '../../shell/kit/rows/inline-rename.tsx';
import { ListRow, RowButton, RowControls, RowGutter, RowTitle } from '../../shell/kit/rows/list-row.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { useHalden } from '../../shell/state/halden-context.ts';
import { getPresetStyle, type PresetStyle } from '../model/preset-styles.ts';
import type { WorkspaceSessionGroup } from '../model/session-summary.ts';
import { isDefaultTaskWorkspace, isPresetWorkspace, workspaceDisplayName } from '../model/workspace-labels.ts';
import { AggregateLight } from './aggregate-light.tsx';
import type { RowActions } from './row-actions.ts';
import { WorkspaceMenu } from './workspace-menu.tsx';

interface WorkspaceRowProps {
  group: WorkspaceSessionGroup;
  /**
   * Not the same as the highlight: an active workspace with an open session keeps its aria-current
   * mark, but the filled background is left to the row of the session.
   */
  active: boolean;
  expanded: boolean;
  actions: RowActions;
  onToggle(): void;
}

export function WorkspaceRow({ group, active, expanded, actions, onToggle }: WorkspaceRowProps) {
  const { workspace, sessions, status } = group;
  const { t } = useTranslation();
  // A double click on the title sets this to renamable, so it stays false for the conversation
  // workspace and for presets.
  const [renaming, setRenaming] = useState(false);
  const connection = useHalden(({ connectionStateById }) => connectionStateById[workspace.id]?.status);
  // Only one row is highlighted: that of the open session, or that of the workspace without one.
  const filled = useHalden(({ selectedSessionId }) => active && selectedSessionId === null);
  // Null for a workspace without a preset style. The subtitle is then left out and colorsOf
  // returns undefined.
  const style = getPresetStyle(workspace.preset);
  // The hook is called here and not inside colorsOf behind its early return, because React needs
  // the same hooks in each render.
  const colors = colorsOf(style, useDarkMode());

  // The first name with visible text wins. The operator has to be || and not ??, so that an empty
  // string falls through too: with an empty display name, a stored name of two blanks and the path
  // '/work/app', the label is '/work/app'.
  const label =
    workspaceDisplayName(workspace, t) ||
    workspace.haldenWorkspaceName?.trim() ||
    workspace.path?.trim() ||
    'Workspace';
  // This workspace has its own layout: smaller text, no chevron inside the main button, and a
  // separate toggle after the label.
  const isConversation = isDefaultTaskWorkspace(workspace);
  // The conversation workspace always shows its fixed label, so it cannot be renamed.
  const renamable = !isConversation && !isPresetWorkspace(workspace);
  const Chevron = expanded ? ChevronDown : ChevronRight;
  const toggleLabel = t(expanded ? 'common.collapse' : 'common.expand');
  // Has no click handler of its own. It sits inside the main button, so a click on it does the
  // same as a click on the label.
  const chevron = (
    <RowGutter title={toggleLabel} className="text-ink-2" style={{ color: colors?.chevron }}>
      <Chevron size={14} />
    </RowGutter>
  );

  // Ends the rename mode whether the name was saved, unchanged, empty or refused. A failure is
  // only logged, and the row then shows the label from the current props again.
  const commitRename = async (text: string) => {
    const name = text.trim();
    try {
      // Compares with the label on screen, so confirming a fallback such as the path does not
      // store it as a name. For the label 'App', the input ' App ' is trimmed first and causes no
      // call.
      if (name && name !== label) await actions.onCommitRenameWorkspace(workspace.id, name);
    } catch (error) {
      rendererLogger.error('[WorkspaceSessionList] inline rename failed:', error);
    }
    // Comes after the awaited call, so the text field stays in place until the action has
    // finished.
    setRenaming(false);
  };
  // This early return must stay below the hooks above, since React relies on the same order of
  // hooks in each render.
  if (renaming) {
    return (
      <ListRow>
        <RowGutter className="-mr-1.5">
          <Chevron size={14} />
        </RowGutter>
        <InlineRename
          label={t('halden.renameWorkspaceLabel')}
          initialText={label}
          onCommit={commitRename}
          onCancel={() => setRenaming(false)}
        />
      </ListRow>
    );
  }

  // A collapsed row shows the combined light of its sessions, because their own rows are not
  // drawn. On the last line a failed load wins over the connection: with status 'error' the
  // connecting text does not appear, even if the group has no error text.
  return (
    <ListRow
      selected={filled}
      // Rows outside the visible part are not painted: a user may have hundreds of projects.
      className={cn(
        '[contain-intrinsic-height:auto_30px] [content-visibility:auto]',
        isConversation ? cn('text-cap', !filled && 'text-ink-3') : 'text-ink-1',
      )}
      style={{ background: colors?.background }}
    >
      <RowButton
        aria-expanded={expanded}
        aria-current={active}
        className={cn(isConversation && 'flex-initial pr-0 pl-2.5')}
        onClick={() => {
          // On the active workspace the toggle alone decides. On another one that is expanded,
          // this first collapses it, but once the selection makes it active, useExpansion in the
          // list opens it again.
          onToggle();
          void actions.onSelectWorkspace(workspace.id);
        }}
      >
        {!isConversation && chevron}
        <span className="min-w-0 py-1">
          <span className="flex items-center gap-1.5" style={{ color: colors?.title }}>
            {!expanded && <AggregateLight sessions={sessions} />}
            <RowTitle
              title={label}
              className={cn((active || style) && !isConversation && 'font-medium')}
              onDoubleClick={() => setRenaming(renamable)}
            >
              {label}
            </RowTitle>
            {workspace.preset === 'science' && workspace.isNew && (
              <span className="shrink-0 rounded-full bg-ok-soft px-1.5 text-cap text-ok">
                {t('halden.presetUpgrade.new')}
              </span>
            )}
          </span>
          {style && (
            <SecondLine className="-mt-0.5" color={colors?.subtitle}>
              {t(style.sidebarSubtitleKey)}
            </SecondLine>
          )}
          {status === 'error'
            ? group.error && <SecondLine className="text-bad">Load failed</SecondLine>
            : connection === 'connecting' && <SecondLine>{t('status.connecting')}</SecondLine>}
        </span>
      </RowButton>
      {isConversation && (
        <IconButton
          size={24}
          title={toggleLabel}
          aria-expanded={expanded}
          className={cn(
            'relative -ml-0.5 mr-auto text-ink-3 -outline-offset-2',
            expanded && 'opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100',
          )}
          onClick={onToggle}
        >
          <Chevron size={12} />
        </IconButton>
      )}
      {status === 'loading' && <Spinner size={12} className="mx-1.5 text-ink-3" />}
      <UpgradeButton workspaceId={workspace.id} onClick={actions.onOpenPresetUpgrade} />
      <RowControls>
        <IconButton size={24} title={t('chat.newChat')} onClick={() => actions.onCreateTaskInWorkspace(workspace.id)}>
          <SquarePen size={14} />
        </IconButton>
        <WorkspaceMenu workspace={workspace} connection={connection} actions={actions} />
      </RowControls>
    </ListRow>
  );
}

/**
 * An undefined color sets no inline style, so the classes apply.
 */
function SecondLine({ className, color, children }: { className?: string; color?: string; children: ReactNode }) {
  return (
    <span className={cn('block truncate text-cap text-ink-3', className)} style={{ color }}>
      {children}
    </span>
  );
}

/**
 * Each workspace row mounts this button, but it shows only in the row that the pending request
 * names.
 */
function UpgradeButton({ workspaceId, onClick }: { workspaceId: string; onClick(): void }) {
  const { t } = useTranslation();
  // Without a request, the optional access gives undefined, which fails the comparison and yields
  // null. Otherwise the stored object itself is returned, so the result keeps its identity until
  // the request changes.
  const request = useHalden(({ presetUpgradeRequest: pending }) =>
    pending?.preset === 'science' && pending.workspaceId === workspaceId ? pending : null,
  );
  if (!request) return null;
  // A dash replaces a version that is missing or empty: no current version and the target '2.0'
  // give '—' and '2.0'.
  const versions = { current: request.currentVersion || '—', target: request.targetVersion || '—' };
  // The arrow function around onClick keeps the click event from reaching the handler as an
  // argument.
  return (
    <button
      type="button"
      title={t('halden.presetUpgrade.versionLine', versions)}
      className="relative mr-1 h-5.5 shrink-0 rounded-full bg-accent-soft px-2 text-accent-ink text-cap ring-1 ring-accent-line ring-inset"
      onClick={() => onClick()}
    >
      {t('halden.presetUpgrade.upgrade')}
    </button>
  );
}

/**
 * Picks the light or dark variant of the four preset colours. Callers read the result with ?.
 * because there is none without a style.
 */
function colorsOf(style: PresetStyle | null, dark: boolean) {
  if (!style) return undefined;
  return {
    background: dark ? style.sidebarItemBgDark : style.sidebarItemBg,
    title: dark ? style.sidebarTitleColorDark : style.sidebarTitleColor,
    subtitle: dark ? style.sidebarSubtitleColorDark : style.sidebarSubtitleColor,
    chevron: dark ? style.sidebarChevronColorDark : style.sidebarChevronColor,
  };
}
