import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import type { AgentSession } from '@velmor/shared/agent-server/session';
import type { Todo } from '@velmor/shared/agent-server/todo';
import { isFolder } from '@velmor/shared/away-folder';
import * as z from 'zod';
import { Refusal, sessionBusy } from '../refusal.ts';
import type { PagePlace } from '../store/session-store.ts';
import { bodyOf, type Call, countOf, jsonText, type Routes, sessionOf } from './call.ts';
import type { ServerParts } from './server-parts.ts';

const SEARCH_PAGE_SIZE = 100;
const LIST_BODY = z.object({ includeSessionIds: z.array(z.string()) });
const DELETE_BODY = z.object({ sessionIds: z.array(z.string()) });

/** Reading and deleting sessions, for the pages and the host. */
export function addSessionRoutes(routes: Routes, { store, journal, configuration, engine }: ServerParts): void {
  const list = async (call: Call, includeIDs: string[] | undefined) => {
    const { id, path } = call.var.workspace;
    // The list is the first thing a page asks for: its refusal is what has a broken configuration repaired. That of a
    // folder out of reach is not broken, and the conversations must stay readable.
    if (isFolder(path)) await configuration.load({ workspace: path, run: path });
    const items = store.list(id, {
      roots: call.req.query('roots') === 'true',
      search: call.req.query('search'),
      start: countOf(call, 'start'),
      limit: countOf(call, 'limit'),
      includeIDs,
    });
    return call.json({ items });
  };
  routes.get('/workspace/:ws/sessions', (call) => list(call, call.req.queries('includeSessionId')));
  // The same list, for more ids than fit into an address.
  routes.post('/workspace/:ws/sessions/list', async (call) =>
    list(call, (await bodyOf(call, LIST_BODY)).includeSessionIds),
  );

  routes.get('/workspace/:ws/sessions/:sid', (call) => call.json({ item: sessionOf(call, store) }));

  const deleteSession = async (id: string) => {
    const busyOne = () => store.withSubAgents(id).findLast(({ status }) => status?.type === 'busy');
    if (busyOne()) {
      const { runs } = await engine();
      await Promise.all(store.withSubAgents(id).map((session) => runs.abort(session.id)));
    }
    // The next prompt may have been posted meanwhile.
    if (busyOne()) throw sessionBusy();
    journal.deleteSession(id);
  };
  routes.delete('/workspace/:ws/sessions/:sid', async (call) => {
    await deleteSession(sessionOf(call, store).id);
    return call.body(null, 204);
  });
  // Stops at the first refusal. Sessions that somebody else has deleted meanwhile are passed over.
  routes.post('/workspace/:ws/sessions/delete', async (call) => {
    const { sessionIds } = await bodyOf(call, DELETE_BODY);
    for (const id of sessionIds) {
      if (store.addressOf(id)?.workspaceID !== call.var.workspace.id) continue;
      await deleteSession(id);
      // Other requests and streams are served between two deletions.
      await nextTurnOfLoop();
    }
    return call.body(null, 204);
  });

  routes.get('/workspace/:ws/sessions/:sid/messages', (call) => {
    const { id } = sessionOf(call, store);
    const before = call.req.query('before') || undefined;
    if (before && !store.message(id, before)) throw new Refusal('message_not_found', 'The message does not exist');
    const messages = store.messagesText(id, { limit: countOf(call, 'limit'), before });
    return jsonText(call, `{"items":${messages}}`);
  });

  routes.get('/workspace/:ws/sessions/:sid/snapshot', async (call) => {
    // An idle session needs no engine, whose start takes a while. All that follows is read at one moment.
    const runs = store.isBusy(sessionOf(call, store).id) ? (await engine()).runs : undefined;
    const session = sessionOf(call, store);
    const status = { ...(session.status ?? { type: 'idle' }), nextAttempt: runs?.nextAttempt(session.id) };
    const head = JSON.stringify({ session, status, todos: shownTodos(store.todos(session.id), session) });
    const messages = store.messagesText(session.id, { limit: countOf(call, 'limit') });
    return jsonText(call, `{"item":${head.slice(0, -1)},"messages":${messages}}}`);
  });

  routes.get('/workspace/:ws/zarn2/api/session', (call) => {
    const { size, after } = pageOf(call);
    const { page, next } = store.search(call.var.workspace.id, call.req.query('search') ?? '', size, after);
    return call.json({ data: page, cursor: { next: next && `${size}.${next.updated}.${next.id}` } });
  });

  routes.get('/workspace/:ws/zarn2/api/session/active', (call) => {
    const busy = store.busySessions(call.var.workspace.id);
    return call.json({ data: Object.fromEntries(busy.map((id) => [id, { type: 'busy' }])) });
  });

  routes.get('/workspace/:ws/zarn2/api/session/:sid/message', (call) => {
    const messages = store.messages(sessionOf(call, store).id, { limit: countOf(call, 'limit') });
    return call.json({ data: messages.map(({ info }) => ({ id: info.id, type: info.role })).reverse() });
  });
}

/** In an idle session no todo is shown as open, because nothing works on it. The agent keeps the original list. */
function shownTodos(todos: Todo[], session: AgentSession): Todo[] {
  if (session.status?.type === 'busy') return todos;
  const status = session.outcome === 'failed' || session.outcome === 'interrupted' ? 'cancelled' : 'completed';
  return todos.map((todo) => (todo.status === 'pending' || todo.status === 'in_progress' ? { ...todo, status } : todo));
}

/** Only the first request of a search sets the page size, and the cursor then contains it. */
function pageOf(call: Call): { size: number; after?: PagePlace } {
  const cursor = call.req.query('cursor');
  if (!cursor) return { size: countOf(call, 'limit') ?? SEARCH_PAGE_SIZE };
  const [, size, updated, id] = /^(\d{1,15})\.(\d{1,15})\.(\w+)$/.exec(cursor) ?? [];
  if (!id) throw new Refusal('invalid_request', 'The cursor is not one of this server');
  return { size: Number(size), after: { updated: Number(updated), id } };
}
