/*
 * Frames the task pages with a sidebar and a routed page, and links them to the host while
 * mounted. Mounting loads tasks and workspaces through workTaskStore; later host events pass
 * through applyWorkEvent into the same store, and signing out resets it. On a small screen the
 * open sidebar covers the page, which stays inert until the sidebar closes. A change of path also
 * starts a check whether a model can answer, which may lead to the settings.
 */
import type { WorkEvent } from '@velmor/shared/actions/work-task';
import { PanelLeft } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { Outlet, useLocation, useNavigate } from 'react-router';
import { loggedAttempt } from '../../settings/model/logged-attempt.ts';
import { workSettingsClient } from '../../settings/model/work-settings-client.ts';
import { cn } from '../../shell/base/class-names.ts';
import { isMacPlatform } from '../../shell/base/platform.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { useHubEvent, useSignOut } from '../../shell/host/hub-event.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { workTaskStore } from '../model/task-store.ts';
import { followLink } from '../preview-window/follow-link.ts';
import { motionPresets, RISES_IN } from './motion-presets.ts';
import { WorkTaskSidebar } from './sidebar/work-task-sidebar.tsx';

const SETTINGS_PATH = '/work/settings';

/** The frame of the task pages: the list of tasks, and the routed page beside it. */
export function WorkLayout() {
  const { t } = useTranslation();
  // The path is also the key of the page's wrapper below. A new path therefore mounts the routed
  // page afresh: its entry motion plays again, and component state held inside it is lost.
  const { pathname } = useLocation();
  const { smallScreen, sideOpen, setSideOpen } = useLayout();
  const toggle = useRef<HTMLButtonElement>(null);
  // True only while the sidebar lies over the page. The scrim, the inert page and the Escape
  // handler all hang on this one flag, so they come and go together.
  const covered = smallScreen && sideOpen;

  useEffect(() => {
    void workTaskStore.getState().loadTasks();
    void workTaskStore.getState().loadWorkspaces();
  }, []);
  useHubEvent('workEvent', applyWorkEvent);
  useHubEvent('workError', ({ taskId, error }) => {
    rendererLogger.error('[Work] Task error:', taskId, error);
    toast.error(t('work.taskExecError', { error }));
  });
  // Zustand merges this object into the state: the keys of the initial state get their first
  // values back, but a key added later would stay.
  useSignOut(() => workTaskStore.setState(workTaskStore.getInitialState()));
  useWindowEvent('browser:open-url-in-tab', followLink);
  useKeyGuard(pathname);

  // Focus returns to the toggle because the sidebar, which may have held it, is about to be
  // hidden.
  const uncover = () => {
    setSideOpen(false);
    toggle.current?.focus();
  };
  useEscape(covered, uncover);

  return (
    <div className="relative flex h-full">
      <IconButton
        ref={toggle}
        title={t(sideOpen ? 'common.collapse' : 'halden.expandSidebar')}
        aria-expanded={sideOpen}
        className={cn(
          'absolute top-3 z-30',
          isMacPlatform ? 'left-[calc(env(safe-area-inset-left)+5.5rem/var(--velmor-zoom-ratio,1))]' : 'left-2',
        )}
        onClick={() => setSideOpen(!sideOpen)}
      >
        <PanelLeft />
      </IconButton>
      <WorkTaskSidebar hidden={!sideOpen} floating={smallScreen} onOpened={() => smallScreen && setSideOpen(false)} />
      {covered && (
        <div aria-hidden="true" className="absolute inset-0 z-10 animate-fade-in bg-scrim" onClick={uncover} />
      )}
      <div
        key={pathname}
        inert={covered}
        className={cn('relative isolate min-w-0 flex-1', RISES_IN)}
        style={motionPresets.gentle}
      >
        <Outlet />
      </div>
    </div>
  );
}

/** Redirects every page but the settings to the settings while no model can answer. */
function useKeyGuard(pathname: string): void {
  const navigate = useNavigate();
  useEffect(() => {
    // Belongs to one run of the effect. The cleanup sets it when the path changes or the layout
    // unmounts, so a slow answer for an earlier page can't redirect the user away from the present
    // one.
    let left = false;
    void loggedAttempt('[WorkLayout] check api key failed:', canAnswer()).then((ready) => {
      // On the settings page the check still runs, but its result changes nothing; otherwise the
      // guard would navigate to the page that is already open.
      if (!left && !ready && pathname !== SETTINGS_PATH) void navigate(SETTINGS_PATH);
    });
    return () => {
      left = true;
    };
  }, [pathname, navigate]);
}

/** The user's own model server may work without a key. */
async function canAnswer(): Promise<boolean> {
  // A key settles the question without the second call. Without one, a selected model other than
  // null is enough.
  return (await workSettingsClient.hasAnyApiKey()) || (await workSettingsClient.getSelectedModel()) !== null;
}

/**
 * Turns a host event into a call on the store. The store is read anew for every event, so the
 * handler depends on no render and stays the same function throughout.
 */
function applyWorkEvent(event: WorkEvent) {
  const store = workTaskStore.getState();
  switch (event.type) {
    case 'work:taskCreated':
      return store.handleTaskCreated(event.task);
    case 'work:taskUpdated':
      return store.handleTaskUpdated(event.taskId, event.updates);
    case 'work:taskCompleted':
      // The completion time is the page's own clock at the moment the event is handled.
      return store.handleTaskUpdated(event.taskId, { status: 'completed', completedAt: Date.now() });
    case 'work:taskFailed':
      return store.handleTaskUpdated(event.taskId, { status: 'failed', error: event.error });
    case 'work:taskCancelled':
      return store.updateTaskStatus(event.taskId, 'cancelled');
    case 'work:taskDeleted':
      return store.handleTaskDeleted(event.taskId);
    case 'work:messageAdded':
      return store.addMessage(event.taskId, event.message);
    case 'work:messagesAdded':
      return store.handleMessagesAdded(event.taskId, event.messages);
    case 'work:messageUpdated': {
      const { taskId, messageId, content, thinkContent, isError } = event;
      return store.handleMessageUpdated(taskId, messageId, content, thinkContent, isError);
    }
    case 'work:permissionRequested':
      return store.handlePermissionRequested(event.request);
    case 'work:questionRequested':
      return store.handleQuestionRequested(event.question);
    case 'work:progressUpdated':
      return store.handleProgressUpdated(event.taskId, event.progress);
  }
}
