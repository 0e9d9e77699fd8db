/*
 * Draws the navigation rows and the workspace list, plus a dialog and the session search on
 * demand. A row's target opens only after the navigation object has agreed to close the current
 * session; skills, automations and employees are then requested through window events. The
 * highlight lives in useNavigationItem, which listens to some of these events and to the store, so
 * it also follows changes that began elsewhere. While an entry is highlighted, the workspace list
 * is told not to mark a workspace as active.
 */
import { CalendarClock, Sparkles, SquarePen, Users } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { useHubEvent } from '../../shell/host/hub-event.ts';
import { NavigationRow } from '../../shell/kit/rows/list-row.tsx';
import { leaveTypedForms } from '../../shell/kit/typed-input.ts';
import { useHalden, useHaldenStore } from '../../shell/state/halden-context.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import type { RowActions } from '../rows/row-actions.ts';
import { SessionSearchDialog } from '../search/session-search-dialog.tsx';
import { SharingProvider } from '../sharing/sharing-provider.tsx';
import { useSidebarController } from './sidebar-controller.ts';
import { SidebarDialog } from './sidebar-dialog.tsx';
import { WorkspaceGroups } from './workspace-groups.tsx';

type NavigationItem = 'newTask' | 'skills' | 'automations' | 'employees';

interface WorkSidebarProps {
  sessionSearchOpen: boolean;
  onCloseSessionSearch(): void;
  /**
   * Called before the user leaves a session. Resolves to false when the user keeps a voice recording running instead.
   */
  confirmLeaveWhileRecording?(): Promise<boolean>;
}

/** The sidebar's body in work mode: navigation, workspaces with their sessions, and the dialogs that act on them. */
export function WorkSidebar({ sessionSearchOpen, onCloseSessionSearch, confirmLeaveWhileRecording }: WorkSidebarProps) {
  const { t } = useTranslation();
  const controller = useSidebarController(confirmLeaveWhileRecording);
  const { navigation, rowActions, dialog } = controller;
  const [item, setItem] = useNavigationItem();

  const newTask = async () => {
    const workspaceId = navigation.workspaceForNewTask();
    // Without a workspace, creating a project comes first. While loading, a missing id proves
    // nothing yet, so the call goes on and hands the undefined id to navigation.newTask.
    if (!workspaceId && !navigation.isLoading()) return controller.openCreateProject();
    // A refusal ends the call before the highlight moves, so the marked entry still matches what
    // the user sees.
    if (!(await navigation.closeSession())) return;
    setItem('newTask');
    navigation.newTask(workspaceId);
  };
  const { appMode, setAppMode } = useLayout();
  const openNewChat = async () => {
    // In the chat mode, this sidebar is only hidden.
    if (appMode !== 'work') {
      // Asked before anything changes: if the user keeps the recording, the mode, the search and
      // an open dialog all stay as they are.
      if (confirmLeaveWhileRecording && !(await confirmLeaveWhileRecording())) return;
      setAppMode('work');
    }
    // A dialog would stay in front of the new task.
    onCloseSessionSearch();
    controller.closeDialog();
    // Comes after closeDialog because newTask may call openCreateProject, and closing afterwards
    // could dismiss the dialog it has just requested.
    await newTask();
  };
  useHubEvent('window:newChat', () => leaveTypedForms(() => void openNewChat()));
  // Sets no highlight itself: the listener in useNavigationItem does so when the event arrives,
  // whoever sent it. The same holds for openAutomations.
  const openSkills = async () => {
    if (await navigation.closeSession()) dispatchWindowEvent('halden:openExtensions', { subTab: 'skills' });
  };
  const openAutomations = async () => {
    if (await navigation.closeSession()) dispatchWindowEvent('halden:openAutomations');
  };
  const openEmployees = async () => {
    if (!(await navigation.closeSession())) return;
    // Set by hand, as useNavigationItem has no listener for the settings event.
    setItem('employees');
    dispatchWindowEvent('halden:openSettings', { tab: 'digitalEmployee' });
  };

  return (
    <>
      <nav className="p-2">
        <NavigationRow
          icon={<SquarePen />}
          label={t('work.newTask')}
          current={item === 'newTask'}
          onClick={() => void newTask()}
        />
        <NavigationRow
          icon={<Sparkles />}
          label={t('sidebar.skills')}
          current={item === 'skills'}
          onClick={() => void openSkills()}
        />
        <NavigationRow
          icon={<CalendarClock />}
          label={t('sidebar.automations')}
          current={item === 'automations'}
          onClick={() => void openAutomations()}
        />
        <NavigationRow
          icon={<Users />}
          label={t('halden.settingsNav.digitalEmployee')}
          current={item === 'employees'}
          onClick={() => void openEmployees()}
        />
      </nav>
      <SharingProvider>
        <WorkspaceGroups
          suppressWorkspaceActive={item !== null}
          forkingSessionId={controller.forkingSessionId}
          actions={rowActions}
          onOpenCreateWorkspace={controller.openCreateProject}
        />
      </SharingProvider>
      {dialog && (
        <SidebarDialog
          request={dialog}
          navigation={navigation}
          sessions={controller.sessions}
          workspaces={controller.workspaces}
          onFork={controller.fork}
          onClose={controller.closeDialog}
        />
      )}
      {sessionSearchOpen && <SessionSearch onOpenSession={rowActions.onOpenSession} onClose={onCloseSessionSearch} />}
    </>
  );
}

/** The highlighted navigation entry. Opening a session or another workspace removes the highlight. */
function useNavigationItem() {
  // The store itself is needed here, so that the handlers read the selected session at the moment
  // an event arrives, not as of the last render.
  const halden = useHaldenStore();
  const [item, setItem] = useState<NavigationItem | null>(halden.getState().selectedSessionId ? null : 'newTask');
  useWindowEvent('halden:openExtensions', () => setItem('skills'));
  useWindowEvent('halden:openAutomations', () => setItem('automations'));
  // After a page was closed by a key, the view for a new task is shown, unless a session is open.
  useWindowEvent('halden:pagesClosed', () =>
    setItem((shown) => shown && (halden.getState().selectedSessionId ? null : 'newTask')),
  );
  // The effect returns the result of subscribe, which React calls as the cleanup on unmount.
  useEffect(
    () =>
      halden.subscribe((now, before) => {
        // Closing a session sets the id to null and does not count, so the highlight set by a
        // navigation entry survives it.
        const opened = now.selectedSessionId && now.selectedSessionId !== before.selectedSessionId;
        // Both ids must be set, so the first selection after the start is no move: from none to
        // "a" keeps the highlight, from "a" to "b" removes it.
        const moved = before.selectedWsId && now.selectedWsId && now.selectedWsId !== before.selectedWsId;
        if (opened || moved) setItem(null);
      }),
    [halden],
  );
  return [item, setItem] as const;
}

/**
 * Renders nothing until the store has a client. The phone number serves as the key, so a change of
 * account mounts a fresh dialog and no state of the previous account's search carries over.
 */
function SessionSearch(props: Pick<RowActions, 'onOpenSession'> & { onClose(): void }) {
  const { client, workspaces } = useHalden(({ client, workspaces }) => ({ client, workspaces }));
  const { phone } = useLoginOpen().userInfo;
  return (
    client && (
      <SessionSearchDialog key={phone} client={client} workspaces={workspaces} historyAccount={phone} {...props} />
    )
  );
}
