/*
 * Turns a dialog request into the matching dialog. The request is a union told apart by `kind`,
 * and carries the target and the texts as they were when the dialog was opened, so a later change
 * of selection does not redirect the operation. Renaming and deleting go through small wrappers
 * that hold the local state and block a second run while the first is under way. Those operations
 * receive `onClose` as their success callback, so a failure leaves the dialog open.
 */
import type { CronJob } from '@velmor/shared/actions/cron';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { ConfirmDialog } from '../../shell/kit/confirm-dialog.tsx';
import { lazyView } from '../../shell/kit/lazy-view.tsx';
import { CreateProjectDialog } from '../dialogs/create-project-dialog.tsx';
import { RenameDialog } from '../dialogs/rename-dialog.tsx';
import type { ScheduledRuns } from '../model/list-sections.ts';
import type { ShareField } from '../model/share-fields.ts';
import { AutomationRunHistory, AutomationTemplatePicker, PastRunSessions } from './job-dialogs.tsx';
import { PresetUpgrade } from './preset-upgrade.tsx';
import type { SessionActions, SessionTarget } from './session-actions.ts';
import type { SidebarNavigation } from './sidebar-navigation.ts';
import type { WorkspaceActions } from './workspace-actions.ts';

/**
 * The module is loaded through a dynamic import, which keeps it out of the sidebar's static
 * imports. The named export is picked here, since the module object itself is not a component.
 */
const RemoteConsole = lazyView(async () => (await import('../sharing/remote-console-dialog.tsx')).RemoteConsoleDialog);

const ShareWorkspace = lazyView(async () => (await import('../sharing/share-workspace-modal.tsx')).ShareWorkspaceModal);

/** A dialog with the workspace or session that it was opened for. */
export type DialogRequest =
  | { kind: 'createProject' | 'presetUpgrade' }
  | { kind: 'renameWorkspace'; workspaceId: string; name: string }
  | { kind: 'createJob' | 'remoteConsole'; workspaceId: string }
  | { kind: 'shareWorkspace'; workspaceName: string; workspaceDetail: string; fields: ShareField[] }
  | { kind: 'runHistory'; job: CronJob }
  | { kind: 'pastRuns'; workspaceId: string; runs: ScheduledRuns }
  | { kind: 'renameSession'; target: SessionTarget; title: string }
  | { kind: 'deleteSession'; target: SessionTarget; title: string; losesText: boolean }
  | { kind: 'forkSession'; target: SessionTarget };

interface SidebarDialogProps {
  request: DialogRequest;
  navigation: SidebarNavigation;
  sessions: SessionActions;
  workspaces: WorkspaceActions;
  onFork(target: SessionTarget): void;
  onClose(): void;
}

/** The one dialog that the sidebar has open. */
export function SidebarDialog({ request, navigation, sessions, workspaces, onFork, onClose }: SidebarDialogProps) {
  const { t } = useTranslation();
  switch (request.kind) {
    case 'createProject':
      return (
        <CreateProjectDialog open onClose={onClose} onCreate={(name, folder) => workspaces.create(name, folder)} />
      );
    case 'presetUpgrade':
      return <PresetUpgrade navigation={navigation} onClose={onClose} />;
    // `onClose` is passed twice: to the rename, which may close the dialog when it has succeeded,
    // and to the dialog for the user's own cancelling.
    case 'renameWorkspace':
      return (
        <Rename
          heading={t('halden.renameWorkspace')}
          label={t('halden.renameWorkspaceLabel')}
          initialText={request.name}
          onSave={(name) => workspaces.rename(request.workspaceId, name, 'dialog', onClose)}
          onClose={onClose}
        />
      );
    case 'createJob':
      return <AutomationTemplatePicker workspaceId={request.workspaceId} onClose={onClose} />;
    case 'remoteConsole':
      return <RemoteConsole workspaceId={request.workspaceId} onClose={onClose} />;
    case 'shareWorkspace': {
      // Takes `kind` out, so that the modal receives just the name, the detail and the fields as
      // props.
      const { kind, ...workspace } = request;
      return <ShareWorkspace open onClose={onClose} {...workspace} />;
    }
    case 'runHistory':
      return <AutomationRunHistory open job={request.job} workspaceId={request.job.workspaceId} onClose={onClose} />;
    case 'pastRuns': {
      const { workspaceId, runs } = request;
      return <PastRunSessions workspaceId={workspaceId} name={runs.name} sessions={runs.sessions} onClose={onClose} />;
    }
    case 'renameSession':
      return (
        <Rename
          heading={t('halden.renameSession')}
          label={t('halden.renameSessionLabel')}
          initialText={request.title}
          onSave={(title) => sessions.rename(request.target, title, onClose)}
          onClose={onClose}
        />
      );
    case 'deleteSession':
      return (
        <DeleteQuestion
          name={request.title}
          losesText={request.losesText}
          onDelete={() => sessions.delete(request.target, onClose)}
          onClose={onClose}
        />
      );
    case 'forkSession':
      return (
        <ConfirmDialog
          open
          title={t('session.forkConfirmTitle')}
          message={t('session.forkSessionConfirmMessage')}
          confirmLabel={t('session.forkConfirmAction')}
          cancelLabel={t('common.cancel')}
          onConfirm={() => {
            // The question closes first, and the fork then runs without a dialog. Its progress is
            // kept outside, by the owner of `onFork`.
            onClose();
            onFork(request.target);
          }}
          onCancel={onClose}
        />
      );
  }
}

interface RenameProps {
  heading: string;
  label: string;
  initialText: string;
  onSave(text: string): Promise<void>;
  onClose(): void;
}

/**
 * Saves the trimmed text, so " New " is sent as "New", and a text of spaces alone can't be saved.
 * The field itself keeps what was typed, which lets the user correct it after a failure.
 */
function Rename({ initialText, onSave, ...dialog }: RenameProps) {
  // `initialText` counts at the first render only. If the title changes elsewhere while the dialog
  // is open, the user's typing is not overwritten.
  const [text, setText] = useState(initialText);
  const [busy, run] = useSingleRun();
  return (
    <RenameDialog
      {...dialog}
      open
      title={text}
      busy={busy}
      canSave={text.trim() !== '' && !busy}
      onTitleChange={setText}
      onSave={() => run(() => onSave(text.trim()))}
    />
  );
}

interface DeleteQuestionProps {
  name: string;
  /** The session's web pages hold text of the user that they have not sent. */
  losesText: boolean;
  onDelete(): Promise<void>;
  onClose(): void;
}

/**
 * Closing during the deletion hides the question but does not stop the request. That is why the
 * second button then reads as closing instead of cancelling.
 */
function DeleteQuestion({ name, losesText, onDelete, onClose }: DeleteQuestionProps) {
  const { t } = useTranslation();
  const [busy, run] = useSingleRun();
  return (
    <ConfirmDialog
      open
      variant="danger"
      title={t('halden.confirmDeleteSession')}
      message={
        <>
          <p className="mb-2 line-clamp-3 text-ink-1">{name}</p>
          {losesText && <p className="mb-2">{t('halden.deleteDiscardsText')}</p>}
          <p>{t('halden.deleteWarning')}</p>
        </>
      }
      confirmLabel={t(busy ? 'halden.deleting' : 'common.confirm')}
      // The deletion goes on without the question.
      cancelLabel={t(busy ? 'common.close' : 'common.cancel')}
      onConfirm={() => run(onDelete)}
      onCancel={onClose}
    />
  );
}

/** Runs an action, unless the previous one is still running. */
function useSingleRun() {
  const [busy, setBusy] = useState(false);
  const run = (action: () => Promise<void>) => {
    // `busy` belongs to the render that created this `run`, so the caller must use the function
    // from the latest render.
    if (busy) return;
    setBusy(true);
    // `finally` makes the dialog usable again after a failure. It also passes a rejection on,
    // which nobody handles here, so an action must deal with its own errors, as the session
    // actions for renaming and deleting do.
    void action().finally(() => setBusy(false));
  };
  // `as const` gives a tuple instead of an array of a union, so both values keep their own type
  // when they are taken apart.
  return [busy, run] as const;
}
