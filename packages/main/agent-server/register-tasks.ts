/*
 * Creates the task objects in the order of their needs: the history and the server first, the
 * workspaces on top of both, then the tasks, which use all three. Requests come in through the
 * actions registered last, while events and failures go out as broadcasts to the live windows.
 */
import type { AgentConfigServices } from '../agent-config/register.ts';
import type { CoreServices } from '../core/register.ts';
import type { AgentEvents } from './events/agent-events.ts';
import type { HaldenService } from './service/halden-service.ts';
import { SessionApiClient } from './sessions/session-api-client.ts';
import { registerTaskActions } from './tasks/task-actions.ts';
import { TaskHistory } from './tasks/task-history.ts';
import { TaskServer } from './tasks/task-server.ts';
import { TaskWorkspaces } from './tasks/task-workspaces.ts';
import { WorkTasks } from './tasks/work-tasks.ts';
import type { WorkspaceRegistration } from './workspaces/workspace-registration.ts';

interface TaskParts {
  service: HaldenService;
  events: AgentEvents;
  registration: WorkspaceRegistration;
}

/** Builds the host side of the task pages. */
export function registerTasks(
  { shell, actions, localInterface, pages, settings, log }: CoreServices,
  { workspaces: workspaceState }: AgentConfigServices,
  { service, events, registration }: TaskParts,
): void {
  const history = new TaskHistory(shell.paths.userData, log);
  const server = new TaskServer({ service, registration });
  const workspaces = new TaskWorkspaces({
    workspaces: workspaceState,
    localInterface,
    history,
    server,
    home: shell.paths.home,
  });
  const tasks = new WorkTasks({
    history,
    workspaces,
    server,
    sessions: new SessionApiClient(service, settings),
    service,
    events,
    // Both callbacks reach the live windows as a broadcast and not as an answer to one caller, so
    // a failure carries its task id to show where it belongs.
    tell: (event) => pages.broadcastToLiveWindows('workEvent', event),
    onFailed: (taskId, error) => pages.broadcastToLiveWindows('workError', { taskId, error }),
    log,
  });
  registerTaskActions(actions, { tasks, workspaces, log });
}
