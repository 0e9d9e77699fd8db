/*
 * Builds the sidebar's navigation and its session and workspace actions once per store, and maps
 * the rows' callbacks to them. Some callbacks act directly, while others put a request into the
 * `dialog` state, which the caller renders. Values that change between renders are read through a
 * reference, so the callbacks keep their identity and still see the current ones. Some requests
 * first gather facts from the host or server, and open their dialog when the answers are there.
 */
import { useContext, useEffect, useMemo, useRef, useState } from 'react';
import { cronClient } from '../../extensions/model/cron-client.ts';
import { displaySessionTitle } from '../../shell/agent-server/session-rules.ts';
import { i18n } from '../../shell/base/translation.ts';
import { SILENT } from '../../shell/host/page-bridge.ts';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { useHaldenStore } from '../../shell/state/halden-context.ts';
import { holdsUnsentText } from '../../side-panels/model/browser/unsent-text.ts';
import { ActivityContext } from '../activity/activity-context.ts';
import { shareFieldsOf } from '../model/share-fields.ts';
import { askWhetherShared, stopSharing } from '../model/workspace-sharing.ts';
import type { RowActions } from '../rows/row-actions.ts';
import { useSignInQuestion } from '../sharing/sign-in-question.tsx';
import { SessionActions, type SessionTarget } from './session-actions.ts';
import type { DialogRequest } from './sidebar-dialog.tsx';
import { SidebarNavigation } from './sidebar-navigation.ts';
import { WorkspaceActions } from './workspace-actions.ts';

/** Connects the rows' requests to the sidebar's actions and dialogs. */
export function useSidebarController(confirmLeave: (() => Promise<boolean>) | undefined) {
  const halden = useHaldenStore();
  const activity = useContext(ActivityContext);
  const confirm = useConfirm();
  const requireSignIn = useSignInQuestion();
  const [dialog, setDialog] = useState<DialogRequest | null>(null);
  const [forkingSessionId, setForkingSessionId] = useState<string | null>(null);

  // Read through a reference, so that the actions below never change.
  const latest = useRef({ confirm, requireSignIn, confirmLeave, forkingSessionId });
  // Without a dependency list this runs after every commit, so a callback sees the values of the
  // last committed render.
  useEffect(() => {
    latest.current = { confirm, requireSignIn, confirmLeave, forkingSessionId };
  });

  const operations = useMemo(() => {
    // When no `confirmLeave` was given, the optional call yields undefined and leaving is allowed.
    const navigation = new SidebarNavigation(halden, async () => latest.current.confirmLeave?.() ?? true);
    const sessions = new SessionActions(halden, activity, navigation);
    const workspaces = new WorkspaceActions(halden, activity, navigation);

    const fork = (target: SessionTarget) => {
      setForkingSessionId(target.sessionId);
      // `finally` clears the marker after a failure as well. Otherwise `onForkSession` would
      // refuse further forks.
      void sessions.fork(target).finally(() => setForkingSessionId(null));
    };
    /**
     * Asks only when the removal ends something: running tasks, scheduled jobs, the access of phones, or the user's way to
     * the sessions.
     */
    const removeWorkspace = async (workspaceId: string) => {
      const [shared, missing, jobs] = await Promise.all([
        askWhetherShared(workspaceId, SILENT),
        workspaces.missingFolder(workspaceId),
        workspaces.countActiveJobs(workspaceId),
      ]);
      // Read after the three answers, so that a task which began during the wait is still counted.
      const atWork = workspaces.isAtWork(workspaceId);
      // With no reason to ask, the workspace is removed at once and no question appears.
      if (!shared && !atWork && !missing && jobs === 0) return workspaces.remove(workspaceId);
      // The first reason that applies gives the title, and running tasks take precedence over it.
      // For a shared workspace whose folder is missing, the title speaks of the folder, while the
      // description has a line for both.
      const reason =
        (missing && 'halden.removeWorkspaceMissing') ||
        (shared && 'halden.shareWorkspace.title') ||
        'halden.removeWorkspace';
      latest.current.confirm({
        danger: true,
        title: i18n.t(atWork ? 'halden.removeWorkspaceAtWork' : reason),
        description: [
          atWork && i18n.t('halden.removeWorkspaceEndsTasks'),
          missing && i18n.t('halden.removeWorkspaceHidesSessions', { folder: missing }),
          jobs > 0 && i18n.t('halden.removeWorkspaceStopsJobs', { count: jobs }),
          shared && i18n.t('halden.shareWorkspace.sharingWarning'),
          i18n.t('halden.shareWorkspace.confirmRemove'),
        ]
          .filter(Boolean)
          .join('\n'),
        confirmText: i18n.t(shared ? 'halden.shareWorkspace.closeShareAndRemove' : 'halden.removeWorkspace'),
        async onConfirm() {
          // Sharing ends before the removal. If `stopSharing` rejects, the workspace is not
          // removed.
          if (shared) await stopSharing(workspaceId);
          await workspaces.remove(workspaceId);
          return true;
        },
      });
    };

    const rowActions: RowActions = {
      onSelectWorkspace: (id) => navigation.switchWorkspace(id),
      onOpenSession: (workspaceId, sessionId) => navigation.openSession(workspaceId, sessionId),
      onCreateTaskInWorkspace: (id) => navigation.newTaskIn(id),
      onWorkspaceSettings: (id) => navigation.openSettings(id),

      onPinSession: (workspaceId, session) => sessions.pin(workspaceId, session),
      onUnpinSession: (workspaceId, sessionId) => sessions.unpin(workspaceId, sessionId),
      onForkSession(workspaceId, sessionId) {
        // One fork at a time: while `forkingSessionId` is set, the request is ignored, and so is
        // one for a running session.
        if (latest.current.forkingSessionId || sessions.isRunning(sessionId)) return;
        setDialog({ kind: 'forkSession', target: { workspaceId, sessionId } });
      },
      onOpenRenameSession(workspaceId, sessionId) {
        const target = { workspaceId, sessionId };
        setDialog({ kind: 'renameSession', target, title: displaySessionTitle(sessions.titleOf(target)) });
      },
      async onOpenDeleteSession(workspaceId, sessionId) {
        const target = { workspaceId, sessionId };
        const title = displaySessionTitle(sessions.titleOf(target));
        // The dialog opens after the check for unsent text, so the warning is there from its first
        // render. The title was read before the wait.
        setDialog({ kind: 'deleteSession', target, title, losesText: await holdsUnsentText({ sessionId }) });
      },
      onClearCronJobSessions: (workspaceId, jobName, sessionIds) =>
        sessions.clearScheduledRuns(workspaceId, jobName, sessionIds),
      async onViewRunHistory(workspaceId, runs) {
        const { data } = await cronClient.listJobs(workspaceId);
        // Without the list of jobs it is unknown whether the job still exists, so no dialog opens.
        if (!data) return;
        // The runs are matched to their job by name. If no job has that name any more, the dialog
        // lists the past runs themselves instead of the job's history.
        const job = data.items.find(({ name }) => name === runs.name);
        setDialog(job ? { kind: 'runHistory', job } : { kind: 'pastRuns', workspaceId, runs });
      },
      onCreateScheduledJob: (workspaceId) => setDialog({ kind: 'createJob', workspaceId }),

      onOpenRenameWorkspace(workspaceId) {
        const workspace = workspaces.editable(workspaceId);
        if (workspace)
          setDialog({ kind: 'renameWorkspace', workspaceId, name: workspace.displayName || workspace.name });
      },
      onCommitRenameWorkspace: (id, name) => workspaces.rename(id, name, 'inline'),
      onRevealWorkspace: (id) => workspaces.reveal(id),
      onForgetWorkspace: removeWorkspace,
      onOpenRemoteConsole: (workspaceId) => setDialog({ kind: 'remoteConsole', workspaceId }),
      onShareWorkspace(workspaceId) {
        if (!latest.current.requireSignIn({ withBenefits: true })) return;
        const server = halden.getState();
        // The names and fields are computed when the dialog is opened. They are a snapshot and do
        // not follow later changes of the store.
        const workspace = server.workspaces.find(({ id }) => id === workspaceId);
        if (!workspace) return;
        setDialog({
          kind: 'shareWorkspace',
          workspaceName: workspace.displayName || workspace.name || workspaceId,
          workspaceDetail: workspace.path ?? '',
          fields: shareFieldsOf(server, workspace, i18n.t),
        });
      },
      onRecoverWorkspace: (id) => workspaces.testConnection(id),
      onTestWorkspaceConnection: (id) => workspaces.testConnection(id),
      onOpenPresetUpgrade: () => setDialog({ kind: 'presetUpgrade' }),
    };
    // The memo depends on the two stores alone, so the rows receive the same `rowActions` object
    // across renders.
    return { navigation, sessions, workspaces, fork, rowActions };
  }, [halden, activity]);

  return {
    ...operations,
    forkingSessionId,
    dialog,
    openCreateProject: () => setDialog({ kind: 'createProject' }),
    // A slow save may end after its dialog was closed. It must not close the next one.
    closeDialog: () => setDialog((open) => (open === dialog ? null : open)),
  };
}
