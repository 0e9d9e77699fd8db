/*
 * Subscribes to the stores and the stream, and turns what they emit into broadcasts to the pages,
 * task notices, pin cleanup and permission replies. After a connection opens, it also starts the
 * recovery of activity and of subscribed sessions. The listeners are never removed here, so call
 * `wireAgentEvents` once for each AgentEvents; a second call would double each broadcast and
 * reply.
 */
import { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import type { PageAddressing } from '../../core/channel/page-addressing.ts';
import type { TaskNotifier } from '../../core/windows/task-notifier.ts';
import { activeSessions } from '../service/active-sessions.ts';
import type { HaldenService } from '../service/halden-service.ts';
import type { AgentEvents } from './agent-events.ts';

export interface EventConsumers {
  service: Pick<HaldenService, 'postPermissionReply' | 'getServiceInfo'>;
  pages: Pick<PageAddressing, 'broadcastToLiveWindows'>;
  /**
   * A function, so the state is fetched when a session is deleted and needn't exist at wiring
   * time.
   */
  workspaces: () => Pick<WorkspaceState, 'getWorkspaceByPath' | 'removePinnedSession'>;
  taskNotifier: Pick<TaskNotifier, 'onTaskCompleted'>;
  log: Logger;
}

/** Connects the agent's events with their consumers: the pages, the notices, and the host's automatic answers. */
export function wireAgentEvents(events: AgentEvents, consumers: EventConsumers): void {
  const { globalSse, activityStore, sessionEventBroker, pendingQuestionStore, pendingPermissionStore } = events;
  const { service, pages, workspaces, taskNotifier, log } = consumers;
  // Bound, because the method is called below without its object.
  const tell = pages.broadcastToLiveWindows.bind(pages);

  activityStore.on('change', (deltas) => tell('workspaceActivityChanged', { deltas }));
  activityStore.on('sessions-list-changed', (change) => tell('workspaceSessionsListChanged', change));
  sessionEventBroker.on('session-event', (event) => tell('sessionEvent', event));
  pendingQuestionStore.on('change', (change) => tell('workspacePendingQuestionChanged', change));
  pendingPermissionStore.on('change', (change) => tell('workspacePendingPermissionChanged', change));

  globalSse.on('connected', ({ reconnected }) => {
    const server = service.getServiceInfo();
    // Only a reconnect leaves a gap in which activity events may have been missed. The first
    // connection after a start has `reconnected` false and is skipped, as is a server without
    // service info.
    if (!reconnected || !server) return;
    activityStore
      .catchUp(() => activeSessions(server))
      .catch((error) => log.warn('[ActivityStore] active sessions not read after a reconnect:', error));
  });

  // Unlike the listener above, this one also acts on a first connection, for instance after a
  // server restart, if sessions are subscribed by then.
  globalSse.on('connected', ({ reconnected }) => {
    const sessionIDs = sessionEventBroker.getSubscriptions();
    if (sessionIDs.length === 0) return;
    log.info(
      `[GlobalSSE] requesting snapshot recovery for ${sessionIDs.length} subscribed session(s), reconnected=${reconnected}`,
    );
    tell('sessionEventsReconnected', { sessionIDs });
  });

  activityStore.on('session-completed', () => taskNotifier.onTaskCompleted());

  activityStore.on('session-deleted', ({ directory, sessionId }) => {
    try {
      const workspace = workspaces().getWorkspaceByPath(directory);
      // A folder that belongs to no known workspace has no pins to remove. A failure is only
      // logged, so the deletion itself isn't affected.
      if (workspace) workspaces().removePinnedSession(workspace.id, sessionId);
    } catch (error) {
      log.warn('[ActivityStore] session-deleted pin cleanup failed:', error);
    }
  });

  // Not retried: after a failure the request waits for the user.
  events.alwaysAllowStore.on('match', ({ directory, sessionID, requestID }) => {
    // The ID is derived from the folder alone, so no workspace lookup is needed before the reply.
    const workspaceId = WorkspaceState.generateId(directory);
    // The reply runs in the background; its failure is handled here, so it doesn't become an
    // unhandled rejection.
    service.postPermissionReply(workspaceId, sessionID, requestID, 'always').then(
      () => log.info(`[AlwaysAllowStore] auto-replied ${requestID} (ws=${workspaceId})`),
      (error) => log.warn('[AlwaysAllowStore] auto-reply failed:', error),
    );
  });
}
