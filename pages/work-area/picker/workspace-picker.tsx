import { ChevronDown, Folder, Plus } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { handleMenuKey } from '../../shell/kit/menus/action-menu.tsx';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';
import { useHalden, useHaldenStore } from '../../shell/state/halden-context.ts';
import { CreateProjectDialog } from '../dialogs/create-project-dialog.tsx';
import { createProject } from '../model/project-creation.ts';
import type { Workspace } from '../model/workspace.ts';
import { workspaceDisplayName } from '../model/workspace-labels.ts';

const ENTRY = 'flex h-8 w-full shrink-0 items-center gap-2 rounded-6 px-2.5 text-left text-row -outline-offset-2';

interface WorkspacePickerProps {
  className?: string;
  /** The selected workspace. The default is the one of the work area. */
  value?: string;
  onChange?(workspaceId: string): void;
  localOnly?: boolean;
  disabled?: boolean;
}

/**
 * Lets the user choose or create a workspace for the component that contains it. The work area's selection does not
 * change.
 */
export function WorkspacePicker({ className, value, onChange, localOnly, disabled }: WorkspacePickerProps) {
  const { t } = useTranslation();
  const halden = useHaldenStore();
  const workspaces = useHalden((state) => state.workspaces);
  const chosenId = useHalden(({ selectedWsId }) => value ?? selectedWsId);
  const [listOpen, setListOpen] = useState(false);
  const [dialogOpen, setDialogOpen] = useState(false);
  const root = useRef<HTMLDivElement>(null);
  const button = useRef<HTMLButtonElement>(null);

  const open = listOpen && !disabled;
  const chosen = workspaces.find(({ id }) => id === chosenId);
  const label = chosen ? workspaceDisplayName(chosen, t) : t('sidebar.selectWorkspace');
  useClickOutside(root, null, () => setListOpen(false), open);

  const closeList = () => {
    button.current?.focus();
    setListOpen(false);
  };
  const create = async (name: string, folder: string | null) => {
    const { client, loadWorkspaces } = halden.getState();
    if (!client) throw new Error(t('halden.serviceStartFailed'));
    const id = await createProject(client, name, folder);
    // The host has selected the new project, with which the next start of the page would begin.
    const { selectedWsId, setSelectedWsId } = halden.getState();
    setSelectedWsId(selectedWsId);
    await loadWorkspaces();
    onChange?.(id);
  };

  return (
    <div ref={root} className={cn('relative w-fit min-w-0 max-w-full', className)}>
      <button
        ref={button}
        type="button"
        title={chosen?.path || label}
        disabled={disabled}
        aria-haspopup="menu"
        aria-expanded={open}
        className="flex h-7 max-w-full items-center gap-1.5 rounded-6 px-2 text-ink-2 text-row transition-colors enabled:hover:bg-hover disabled:text-off aria-expanded:bg-selected"
        onClick={() => setListOpen(!open)}
      >
        <Folder size={14} className="shrink-0" />
        <span className="max-w-60 truncate">{label}</span>
        <ChevronDown size={12} className="shrink-0 opacity-80" />
      </button>
      {open && (
        <WorkspaceList
          workspaces={workspaces.filter(({ workspaceType }) => !localOnly || workspaceType !== 'remote')}
          chosenId={chosenId}
          onChoose={(id) => {
            closeList();
            if (id !== chosenId) onChange?.(id);
          }}
          onCreate={() => {
            closeList();
            setDialogOpen(true);
          }}
          onClose={closeList}
        />
      )}
      <CreateProjectDialog open={dialogOpen} onClose={() => setDialogOpen(false)} onCreate={create} />
    </div>
  );
}

interface WorkspaceListProps {
  workspaces: Workspace[];
  chosenId: string;
  onChoose(id: string): void;
  onCreate(): void;
  onClose(): void;
}

function WorkspaceList({ workspaces, chosenId, onChoose, onCreate, onClose }: WorkspaceListProps) {
  const { t } = useTranslation();
  const menu = useRef<HTMLDivElement>(null);
  useEffect(() => (menu.current?.querySelector<HTMLElement>('[aria-checked="true"]') ?? menu.current)?.focus(), []);

  return (
    <div
      ref={menu}
      role="menu"
      tabIndex={-1}
      aria-label={t('sidebar.projects')}
      className="absolute bottom-full left-0 z-30 mb-1.5 w-70 max-w-[90vw] animate-fade-in rounded-8 bg-raised p-1 shadow-floating outline-none"
      onKeyDown={(event) => handleMenuKey(event, onClose)}
    >
      <p className="px-2.5 py-1.5 text-cap text-ink-3">{t('sidebar.projects')}</p>
      <div className="max-h-[min(15rem,35vh)] overflow-y-auto">
        {workspaces.map((workspace) => (
          <button
            key={workspace.id}
            type="button"
            role="menuitemradio"
            tabIndex={-1}
            title={workspace.path}
            aria-checked={workspace.id === chosenId}
            className={cn(ENTRY, workspace.id === chosenId ? 'bg-accent-soft' : 'hover:bg-hover')}
            onClick={() => onChoose(workspace.id)}
          >
            <Folder size={14} className="shrink-0 text-ink-2" />
            <span className="flex-1 truncate">{workspaceDisplayName(workspace, t)}</span>
            {workspace.id === chosenId && <span className="size-1.75 shrink-0 rounded-full bg-accent" />}
          </button>
        ))}
      </div>
      <hr className="my-1 border-line" />
      <button type="button" role="menuitem" tabIndex={-1} className={cn(ENTRY, 'hover:bg-hover')} onClick={onCreate}>
        <Plus size={14} className="shrink-0 text-ink-2" />
        {t('halden.createProject.create')}
      </button>
    </div>
  );
}
