/*
 * Offers a workspace's sessions, messages, prompts, permissions and questions as functions bound
 * to one ServerConnection. The paths form two families: replies under /workspace are mostly typed
 * with an `item` or `items` wrapper, those under /w/…/zarn as bare values. Most functions are a
 * single request; listSessions also chooses between two routes by the length of its address. The
 * list and search requests go through the request queue, while prompts bypass it, so a full queue
 * does not hold up a prompt.
 */
import type { FileDiff } from '@velmor/shared/agent-server/file-diff';
import type { PermissionResponse } from '@velmor/shared/agent-server/permission';
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import type { QuestionRequest } from '@velmor/shared/agent-server/question';
import type { AgentSession, SessionMessage, SessionSnapshot } from '@velmor/shared/agent-server/session';
import { directoryHeader } from './http-request.ts';
import { type Abortable, query, route, type ServerConnection, SLOW } from './server-connection.ts';

const SEARCH_PAGE_SIZE = 100;
/** Node.js refuses a request whose address and headers are longer than 16 KB. */
const MAX_LIST_PATH_LENGTH = 8000;

/**
 * `includeSessionIds` can make the address long, and listSessions then moves it into a request
 * body.
 */
interface SessionListOptions extends Abortable {
  roots?: boolean;
  start?: number;
  search?: string;
  limit?: number;
  includeSessionIds?: string[];
}

/** Sessions, their prompts and the requests that they wait on. */
export const sessionOperations = (server: ServerConnection) => ({
  listSessions(ws: string, { roots, start, search, limit, includeSessionIds, signal }: SessionListOptions = {}) {
    // Blank ids are dropped here so that both routes below get the same list. Without a list this
    // stays undefined and adds no parameter.
    const includeSessionId = includeSessionIds?.map((id) => id.trim()).filter((id) => id !== '');
    // `query` leaves out undefined, null and "", so a blank search does not filter. `roots: false`
    // and `start: 0` are still sent, as roots=false and start=0.
    const filter = { roots, start, search: search?.trim(), limit };
    // `as const` keeps 'high' a literal type; without it the property would widen to string.
    const options = { ...SLOW, useQueue: true, priority: 'high', signal } as const;
    const path = route`/workspace/${ws}/sessions` + query({ ...filter, includeSessionId });
    // The length is that of the encoded path. Each id costs 18 characters for "&includeSessionId="
    // plus its own, so with ids of 30 characters about 160 fit before the POST route takes over.
    // The limit is half of the 16 KB, which leaves room for the headers.
    if (path.length <= MAX_LIST_PATH_LENGTH) return server.get<{ items: AgentSession[] }>(path, options);
    // The filter stays in the address and only the ids move to the body, where the field is named
    // `includeSessionIds`, in the plural.
    const listPath = route`/workspace/${ws}/sessions/list` + query(filter);
    return server.post<{ items: AgentSession[] }>(listPath, { includeSessionIds: includeSessionId }, options);
  },
  // The first page sends the search with a limit of 100. A later one sends the search and the
  // cursor without a limit. A null or empty cursor counts as none and starts from the first page
  // again.
  searchNativeSessions: (ws: string, search: string, cursor?: string | null, signal?: AbortSignal) =>
    server.get<{ data: AgentSession[]; cursor?: { next?: string } }>(
      route`/workspace/${ws}/zarn2/api/session` +
        query(cursor ? { search, cursor } : { search, limit: SEARCH_PAGE_SIZE }),
      { ...SLOW, useQueue: true, signal },
    ),
  getSession: (ws: string, sid: string) =>
    server.get<{ item: AgentSession }>(route`/workspace/${ws}/sessions/${sid}`, SLOW),
  /** The last messages of the session, or the last ones before the message with the id `before`. */
  getSessionMessages: (
    ws: string,
    sid: string,
    { limit, before, signal }: Abortable & { limit?: number; before?: string } = {},
  ) =>
    server.get<{ items: SessionMessage[] }>(
      route`/workspace/${ws}/sessions/${sid}/messages` + query({ limit, before }),
      { ...SLOW, signal },
    ),
  getSessionMessage: (ws: string, sid: string, mid: string) =>
    server.get<SessionMessage>(route`/w/${ws}/zarn/session/${sid}/message/${mid}`, SLOW),
  // The snapshot may come bare or inside `item`, so a caller has to tell the two apart before
  // reading it.
  getSessionSnapshot: (ws: string, sid: string, { limit, signal }: Abortable & { limit?: number } = {}) =>
    server.get<{ item: SessionSnapshot } | SessionSnapshot>(
      route`/workspace/${ws}/sessions/${sid}/snapshot` + query({ limit }),
      { ...SLOW, signal },
    ),
  getSessionDiff: (
    ws: string,
    sid: string,
    { messageID, directory, signal }: Abortable & { messageID?: string; directory?: string } = {},
  ) => server.get<FileDiff[]>(route`/w/${ws}/zarn/session/${sid}/diff` + query({ messageID, directory }), { signal }),
  /** The user messages in whose turns files were changed, oldest first. */
  getTurnsWithChanges: (ws: string, sid: string, { signal }: Abortable = {}) =>
    server.get<string[]>(route`/w/${ws}/zarn/session/${sid}/diff/turns`, { signal }),

  createZarnSession: (ws: string, body: { title?: string } = {}) =>
    server.post<AgentSession>(route`/w/${ws}/zarn/session`, body),
  // A null or empty message id gives the body {}, not a `messageID` field without a value.
  forkZarnSession: (ws: string, sid: string, messageID?: string | null) =>
    server.post<AgentSession>(route`/w/${ws}/zarn/session/${sid}/fork`, messageID ? { messageID } : {}, SLOW),
  renameZarnSession: (ws: string, sid: string, title: string) =>
    server.send('PATCH', route`/w/${ws}/zarn/session/${sid}`, { title }),
  deleteSession: (ws: string, sid: string) =>
    server.send('DELETE', route`/workspace/${ws}/sessions/${sid}`, undefined, { timeoutMs: 12_000 }),
  /** Stops at the first session that cannot be deleted, and rejects. Those before it are gone. */
  deleteSessions: (ws: string, sessionIds: string[]) =>
    server.post(route`/workspace/${ws}/sessions/delete`, { sessionIds }, SLOW),
  deleteMessage: (ws: string, sid: string, mid: string) =>
    server.send('DELETE', route`/w/${ws}/zarn/session/${sid}/message/${mid}`, undefined, SLOW),

  /** Resolves when the server has accepted the prompt; the answer arrives as session events. */
  sessionPromptAsync(ws: string, sid: string, body: PromptBody, options: { directory?: string | null } = {}) {
    // A blank directory becomes "", which `query` drops, so the address then names none. The same
    // trimmed value goes into the address and the header, so the two cannot disagree.
    const directory = options.directory?.trim();
    const path = route`/w/${ws}/zarn/session/${sid}/prompt_async` + query({ directory });
    return server.post(path, body, { ...SLOW, headers: directoryHeader(directory) });
  },
  sessionRetry: (ws: string, sid: string, body: { attempt?: number } = {}) =>
    server.post<{ result: 'started' | 'nothing_to_retry' }>(route`/w/${ws}/zarn/session/${sid}/retry`, body, SLOW),
  sessionAbort: (ws: string, sid: string) => server.post(route`/w/${ws}/zarn/session/${sid}/abort`, {}),

  permissionReply: (ws: string, sid: string, pid: string, body: { response: PermissionResponse }) =>
    server.post(route`/w/${ws}/zarn/session/${sid}/permissions/${pid}`, body),
  questionList: (ws: string, sid: string, { signal }: Abortable = {}) =>
    server.get<QuestionRequest[]>(route`/w/${ws}/zarn/question?sessionID=${sid}`, { signal }),
  // The path names only the question, so the session travels in the body. It comes after the
  // spread and therefore wins over a field of the same name in `body`.
  questionReply: (ws: string, sid: string, qid: string, body: { answers: string[][] }) =>
    server.post(route`/w/${ws}/zarn/question/${qid}/reply`, { ...body, sessionID: sid }),
  questionReject: (ws: string, sid: string, qid: string) =>
    server.post(route`/w/${ws}/zarn/question/${qid}/reject`, { sessionID: sid }),
});
