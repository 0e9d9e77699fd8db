/*
 * Answers the local requests with which pages read and correct session activity, add always-allow
 * rules and choose the sessions they follow. The handlers check and trim the request body, then
 * pass the values to the stores or the broker, which hold the state. A missing field gives a
 * bad-request answer before anything is changed.
 */
import type { LocalRequest } from '@velmor/desktop-shell';
import { textsOf, trimmedText } from '../../core/base/json-texts.ts';
import { badRequest, bodyOf, jsonHost, type LocalHandler } from '../../core/channel/local-app-interface.ts';
import type { AgentEvents } from './agent-events.ts';
import type { SessionEventBroker } from './session-event-broker.ts';

const DONE = { ok: true };

/** "app://activity": gives a page that has just loaded the running and waiting sessions. */
export function activityHost(events: AgentEvents): LocalHandler {
  const { activityStore, pendingQuestionStore, pendingPermissionStore, alwaysAllowStore } = events;
  return jsonHost({
    'GET /snapshot': () => ({ activities: activityStore.snapshot() }),
    'GET /pending-questions': (request) => listed(pendingQuestionStore, request),
    'GET /pending-permissions': (request) => listed(pendingPermissionStore, request),

    'POST /mark-read': (request) => {
      const { directory, sessionId } = readSession(request);
      if (!directory || !sessionId) return badRequest('directory and sessionId are required');
      // A folder the store does not know is left alone here, while `reconcileSessionStatus`
      // creates an entry for it.
      activityStore.markSessionRead(directory, sessionId);
      return DONE;
    },
    'POST /reconcile-session': (request) => {
      const { directory, sessionId, running } = readSession(request);
      // `running` is tested by type because false is a valid report: the session has stopped.
      if (!directory || !sessionId || typeof running !== 'boolean') {
        return badRequest('directory, sessionId and running are required');
      }
      activityStore.reconcileSessionStatus(directory, sessionId, running);
      return DONE;
    },
    'POST /always-allow-rules': (request) => {
      const body = bodyOf(request);
      const directory = trimmedText(body.directory);
      const permission = trimmedText(body.permission);
      if (!directory || !permission) return badRequest('directory and permission are required');
      alwaysAllowStore.addRule(directory, permission, textsOf(body.patterns));
      return DONE;
    },
  });
}

/** "app://session-events": the subscriptions of the pages to the events of sessions. */
export function sessionEventsHost(broker: SessionEventBroker): LocalHandler {
  // Makes the handler for one operation. Calling through `broker[operation]` keeps `this` on the
  // broker.
  const change = (operation: 'subscribe' | 'unsubscribe') => (request: LocalRequest) => {
    const sessionID = trimmedText(bodyOf(request).sessionID);
    if (!sessionID) return badRequest('sessionID is required');
    broker[operation](sessionID);
    return DONE;
  };
  return jsonHost({
    'POST /subscribe': change('subscribe'),
    'POST /unsubscribe': change('unsubscribe'),
    'GET /subscriptions': () => ({ sessionIDs: broker.getSubscriptions() }),
  });
}

function listed(
  store: { snapshot(): object[]; listByDirectory(directory: string): object[] },
  { query }: LocalRequest,
) {
  const directory = trimmedText(query.get('directory'));
  // Without a directory in the query, the items of all folders are returned.
  return { items: directory ? store.listByDirectory(directory) : store.snapshot() };
}

function readSession(request: LocalRequest) {
  const { directory, sessionId, running } = bodyOf(request);
  // `running` is passed on as it came, since only the reconcile request needs it and checks it
  // there.
  return { directory: trimmedText(directory), sessionId: trimmedText(sessionId), running };
}
