/*
 * Offers the server's own routes, its workspace list and the shared bundles as functions bound to
 * one ServerConnection. Each function starts one request and keeps no state. They differ mainly in
 * their time limits: short ones for the status reads, longer ones where the server has more work
 * to do.
 */
import { type Abortable, query, route, type ServerConnection, SLOW } from './server-connection.ts';
import type { ServerCapabilities, ServerStatus, ServerWorkspace } from './server-replies.ts';

const STATUS = { timeoutMs: 6000 };
const BUNDLE_TIMEOUT_MS = 20_000;

/** The server itself and its list of workspaces. */
export const serverOperations = (server: ServerConnection) => ({
  health: () => server.get('/health', { timeoutMs: 3000 }),
  runtimeVersions: () => server.get('/runtime/versions', STATUS),
  status: () => server.get<ServerStatus>('/status', STATUS),
  capabilities: () => server.get<ServerCapabilities>('/capabilities', STATUS),

  // Goes through the request queue but names no priority, whereas listSessions asks for 'high'.
  listWorkspaces: ({ signal }: Abortable = {}) =>
    server.get<{ items?: ServerWorkspace[]; workspaces?: ServerWorkspace[] }>('/workspaces', {
      timeoutMs: 8000,
      useQueue: true,
      signal,
    }),
  createLocalWorkspace: (body: { folderPath: string; name: string; preset: string }) =>
    server.post<{ workspace?: ServerWorkspace; workspaces?: ServerWorkspace[] }>('/workspaces/local', body),
  updateWorkspaceDisplayName: (ws: string, displayName: string | null) =>
    server.send('PATCH', route`/workspaces/${ws}/display-name`, { displayName }),
  activateWorkspace: (ws: string) => server.post(route`/workspaces/${ws}/activate`),
  /** Waits for the end of the workspace's runs and MCP servers. */
  deleteWorkspace: (ws: string) => server.send('DELETE', route`/workspaces/${ws}`, undefined, SLOW),

  // Without a mode `query` returns "", so the path ends in /export with no question mark.
  exportWorkspace: (ws: string, { sensitiveMode }: { sensitiveMode?: string } = {}) =>
    server.get(route`/workspace/${ws}/export` + query({ sensitive: sensitiveMode }), SLOW),
  importWorkspace: (ws: string, body: unknown) => server.post(route`/workspace/${ws}/import`, body, SLOW),
  materializeBlueprintSessions: (ws: string) =>
    server.post(route`/workspace/${ws}/blueprint/sessions/materialize`, undefined, SLOW),
  // The caller's `timeoutMs` is used twice: the body passes it to the server, and the request
  // itself obeys it. When it is left out, the request waits 20 s and the body's field is
  // undefined.
  publishBundle: (
    payload: unknown,
    bundleType: string,
    { name, timeoutMs }: { name?: string; timeoutMs?: number } = {},
  ) =>
    server.post(
      '/share/bundles/publish',
      { payload, bundleType, name, timeoutMs },
      { timeoutMs: timeoutMs ?? BUNDLE_TIMEOUT_MS },
    ),
  fetchBundle: (bundleUrl: string, { timeoutMs }: { timeoutMs?: number } = {}) =>
    server.post('/share/bundles/fetch', { bundleUrl, timeoutMs }, { timeoutMs: timeoutMs ?? BUNDLE_TIMEOUT_MS }),
});
