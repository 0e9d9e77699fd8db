/*
 * Offers to create a workspace: the button opens the dialog, and the dialog hands the name and
 * folder to create. The project is made first; what follows depends on whether the service already
 * has a client. The store is read when create is called, not subscribed to.
 */
import { FolderPlus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { useHaldenStore } from '../../shell/state/halden-context.ts';
import { CreateProjectDialog } from '../../work-area/dialogs/create-project-dialog.tsx';
import { createProject } from '../../work-area/model/project-creation.ts';

/** Shown in place of the work area while there is no workspace. */
export function EmptyWorkspaceGuide() {
  const { t } = useTranslation();
  const store = useHaldenStore();
  const [dialogOpen, setDialogOpen] = useState(false);
  const [creating, setCreating] = useState(false);

  const create = async (name: string, folder: string | null) => {
    const { client, startService, loadWorkspaces, setSelectedWsId } = store.getState();
    setCreating(true);
    try {
      const id = await createProject(client, name, folder);
      // The list is loaded before the new id is selected, so that the selection does not run ahead
      // of it.
      if (client) {
        await loadWorkspaces();
        setSelectedWsId(id);
      } else {
        // The start loads the workspaces.
        await startService();
      }
    } catch (error) {
      // Logged and thrown again, so that the dialog's onCreate fails too instead of passing for a
      // success.
      console.error('[EmptyWorkspaceGuide] Failed to create workspace:', error);
      throw error;
    } finally {
      setCreating(false);
    }
  };

  return (
    <>
      <EmptyState icon={FolderPlus} title={t('halden.welcomeTitle')} description={t('halden.welcomeDescription')}>
        <Button look="primary" busy={creating} onClick={() => setDialogOpen(true)}>
          {t(creating ? 'halden.creating' : 'halden.createWorkspace')}
        </Button>
      </EmptyState>
      <CreateProjectDialog open={dialogOpen} onClose={() => setDialogOpen(false)} onCreate={create} />
    </>
  );
}
