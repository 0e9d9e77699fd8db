/*
 * Lists the workspaces and lets the user create, edit and delete them. `useWorkspaceList` owns the
 * fetched list, and its `reload` is handed to the dialog and the cards, which call it after a
 * successful change. A successful load also copies the list into the task store, where the
 * sidebar's filter reads it. `reload` then refreshes the tasks and the work area, so the views
 * that share this data stay in step.
 */
import type { WorkTaskWorkspace } from '@velmor/shared/actions/work-task';
import { Folder, Pencil, Trash2 } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { SettingsCard } from '../../../settings/frame/settings-card.tsx';
import { messageOf } from '../../../shell/base/error-message.ts';
import { i18n, useTranslation } from '../../../shell/base/translation.ts';
import { Badge } from '../../../shell/kit/badge.tsx';
import { Button } from '../../../shell/kit/button.tsx';
import { useConfirm } from '../../../shell/kit/confirm.tsx';
import { EmptyState } from '../../../shell/kit/empty-state.tsx';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { PlusIcon } from '../../../shell/kit/icons.tsx';
import { toast } from '../../../shell/kit/toast.ts';
import { useHalden } from '../../../shell/state/halden-context.ts';
import { workTaskApi } from '../../model/task-api.ts';
import { workspaceName } from '../../model/task-rules.ts';
import { workTaskStore } from '../../model/task-store.ts';
import { WorkspaceDialog } from './workspace-dialog.tsx';

/** The folders that tasks work in. */
export function WorkspacesTab() {
  const { t } = useTranslation();
  const { workspaces, reload } = useWorkspaceList();
  // Null means no dialog, 'new' a dialog that creates, and a workspace a dialog that edits it.
  // Going back to null unmounts the dialog, which makes the next one start with fresh fields.
  const [edited, setEdited] = useState<WorkTaskWorkspace | 'new' | null>(null);
  return (
    <section className="flex min-h-full flex-col">
      <div className="flex items-start justify-between gap-4">
        <div>
          <h2 className="font-semibold">{t('work.workspace.title')}</h2>
          <p className="mt-1 mb-3 text-ink-3 text-row">{t('work.workspace.desc')}</p>
        </div>
        <Button icon={<PlusIcon />} onClick={() => setEdited('new')}>
          {t('work.workspace.new')}
        </Button>
      </div>
      {!workspaces && <p className="py-8 text-center text-ink-3">{t('common.loading')}</p>}
      {workspaces?.length === 0 && <EmptyState icon={Folder} title={t('work.noTasks')} />}
      {workspaces && workspaces.length > 0 && (
        <SettingsCard>
          {workspaces.map((workspace) => (
            <WorkspaceCard
              key={workspace.id}
              workspace={workspace}
              onEdit={() => setEdited(workspace)}
              onChanged={reload}
            />
          ))}
        </SettingsCard>
      )}
      {edited && (
        <WorkspaceDialog
          workspace={edited === 'new' ? undefined : edited}
          onClose={() => setEdited(null)}
          onChanged={reload}
        />
      )}
    </section>
  );
}

function useWorkspaceList() {
  // Undefined means that no load has finished yet and shows the loading text; an empty array shows
  // the empty state instead.
  const [workspaces, setWorkspaces] = useState<WorkTaskWorkspace[]>();
  // Using `i18n.t` rather than the hook's `t` keeps the dependency list empty. So `load` keeps its
  // identity and the effect below does not fetch again on each render.
  const load = useCallback(async () => {
    const loaded = await workTaskApi.getWorkspaces().catch(() => {
      toast.error(i18n.t('work.workspace.loadFailed'));
      return undefined;
    });
    // A failed load keeps what was there: with three workspaces on screen, the three stay. If the
    // very first load fails, the list becomes empty, which ends the loading text.
    setWorkspaces((before) => loaded ?? before ?? []);
    // Only a real answer may reach the filter. A failure treated as an empty list would make the
    // active workspace look deleted and reset the user's choice.
    if (loaded) showInFilter(loaded);
  }, []);
  useEffect(() => void load(), [load]);

  // The work area shows the same workspaces.
  const loadWorkArea = useHalden((halden) => halden.loadWorkspaces);
  const reload = async () => {
    // This comes before the tasks are fetched, because it may drop an active workspace that no
    // longer exists.
    await load();
    // With a workspace its tasks go too.
    await Promise.all([workTaskStore.getState().loadTasks(), loadWorkArea()]);
  };
  return { workspaces, reload };
}

/** The sidebar's filter follows. New tasks would fail in a workspace that is gone. */
function showInFilter(workspaces: WorkTaskWorkspace[]): void {
  workTaskStore.setState({ workspaces });
  const { activeWorkspaceId, setActiveWorkspace } = workTaskStore.getState();
  // Null stands for all workspaces and so is never gone. With 'b' active and only 'a' and 'c' in
  // the list, the filter goes back to null.
  const isGone = activeWorkspaceId !== null && !workspaces.some(({ id }) => id === activeWorkspaceId);
  if (isGone) void setActiveWorkspace(null);
}

interface WorkspaceCardProps {
  workspace: WorkTaskWorkspace;
  onEdit(): void;
  onChanged(): Promise<void>;
}

function WorkspaceCard({ workspace, onEdit, onChanged }: WorkspaceCardProps) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  // The default workspace can be edited, but its card has no delete button.
  const { id, path, description, isDefault } = workspace;
  const name = workspaceName(workspace, t);

  const askToRemove = () =>
    confirm({
      danger: true,
      title: t('common.confirm'),
      details: <RemovalQuestion name={name} />,
      confirmText: t('common.delete'),
      onConfirm: remove,
    });

  // The result goes back to the confirm dialog through `onConfirm`: false when the API refuses or
  // throws, true once the deletion and the reload are done.
  async function remove() {
    try {
      if (!(await workTaskApi.deleteWorkspace(id))) {
        toast.error(t('work.workspace.deleteFailed'));
        return false;
      }
    } catch (error) {
      toast.error(messageOf(error) || t('work.workspace.deleteFailed'));
      return false;
    }
    toast.success(t('work.workspace.deleteSuccess'));
    // Stands outside the `try`, so that an error during the reload is not reported as a failed
    // deletion. The workspace is already gone by then.
    await onChanged();
    return true;
  }
  return (
    <section aria-label={name} className="flex items-center gap-3 px-4 py-3">
      <div className="grid size-8 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2 max-sm:hidden">
        <Folder />
      </div>
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <h3 className="truncate font-medium">{name}</h3>
          {isDefault && <Badge tone="accent">{t('work.workspace.defaultTag')}</Badge>}
        </div>
        <p title={path} className="truncate text-ink-3 text-row [text-autospace:no-autospace]">
          {path}
        </p>
        {description && <p className="text-ink-2 text-row wrap-anywhere">{description}</p>}
        <p className="select-text text-cap text-ink-3">ID: {id}</p>
      </div>
      <IconButton size={28} title={t('common.edit')} onClick={onEdit}>
        <Pencil />
      </IconButton>
      {!isDefault && (
        <IconButton size={28} title={t('common.delete')} onClick={askToRemove}>
          <Trash2 />
        </IconButton>
      )}
    </section>
  );
}

/**
 * Builds the question around the name. Filled with an empty name, a text splits at its two strong
 * tags into, say, 'Delete ', '' and '?'; the empty middle part is skipped and the real name is
 * rendered in its place. A translation therefore needs exactly one pair of these tags. Without
 * them the name would follow the whole text.
 */
function RemovalQuestion({ name }: { name: string }) {
  const { t } = useTranslation();
  // The text marks the name's place by tags. The name itself is put in as text, whatever it holds.
  const [before, , after] = t('work.workspace.deleteConfirm', { name: '' }).split(/<\/?strong>/);
  return (
    <>
      <p className="text-ink-2 wrap-anywhere">
        {before}
        <strong className="font-semibold text-ink-1">{name}</strong>
        {after}
      </p>
      <p className="mt-2 text-ink-3 text-row">{t('work.workspace.deleteNote')}</p>
      <p className="mt-1 text-ink-3 text-row">{t('work.workspace.deleteEndsTasks')}</p>
    </>
  );
}
