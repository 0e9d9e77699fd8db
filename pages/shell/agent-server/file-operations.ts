/*
 * Maps file operations to requests, in two ways. JSON operations go through the connection's own
 * methods. Uploads and downloads run inside `whenRunning`, which hands them the tokens, and use
 * the form and binary requests with a longer limit. File sessions are created under a workspace,
 * but afterwards addressed by their own id alone. Replies of uploads and file searches come in
 * several shapes and are brought into one here.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { isAbsolutePath } from '../base/local-paths.ts';
import { ApiError } from './api-error.ts';
import { parseJsonOrNull, requestBinary, requestRaw } from './http-request.ts';
import { query, route, type ServerConnection } from './server-connection.ts';
import type { BatchFile } from './server-replies.ts';

/**
 * Replaces the default of 10 seconds for the wait until status and headers arrive.
 */
const TRANSFER = { timeoutMs: 60_000 };

interface CatalogOptions {
  prefix?: string;
  after?: string;
  limit?: number;
  includeDirs?: boolean;
}

/** A workspace's files: inbox, contents, artifacts and file sessions. */
export const fileOperations = (server: ServerConnection) => ({
  // A blank workspace id or a missing file fails before anything is sent.
  async uploadInbox(ws: string, file: File | null, options: { path?: string } = {}) {
    const workspaceId = ws.trim();
    if (!workspaceId) throw new Error('workspaceId is required');
    if (!file) throw new Error('file is required');
    const wantedPath = options.path?.trim();
    const body = new FormData();
    body.append('file', file);
    // A blank path is not sent; the result then falls back to the file's own name.
    if (wantedPath) body.append('path', wantedPath);

    const { ok, status, text } = await server.whenRunning((tokens) =>
      requestRaw(server.baseUrl, route`/workspace/${workspaceId}/inbox`, { ...tokens, ...TRANSFER, body }),
    );
    // A plain-text answer parses to null and so has no fields, which the fallbacks below cover.
    const reply = fieldsOf(parseJsonOrNull(text));
    if (!ok) {
      // The message is the server's JSON message, else the raw text, else the fixed sentence,
      // which also replaces an empty JSON message.
      const message = typeof reply.message === 'string' ? reply.message : text.trim();
      throw new ApiError(status, 'request_failed', message || 'Shared folder upload failed');
    }
    const path = typeof reply.path === 'string' ? reply.path.trim() : '';
    // For the answer "ok" to a file `a.txt` of 3 bytes, the result is `{ ok: true, path: 'a.txt',
    // bytes: 3 }`.
    if (!path) return { ok: true, path: wantedPath || file.name, bytes: file.size };
    // A missing `ok` counts as true, but `ok: false` is passed on even with a 2xx status, so
    // callers must look at it.
    return { ok: Boolean(reply.ok ?? true), path, bytes: typeof reply.bytes === 'number' ? reply.bytes : file.size };
  },
  listInbox: (ws: string) => server.get(route`/workspace/${ws}/inbox`),
  downloadInboxItem: (ws: string, item: string) => download(server, route`/workspace/${ws}/inbox/${item}`),

  readWorkspaceFile: (ws: string, path: string) => server.get(route`/workspace/${ws}/files/content?path=${path}`),
  writeWorkspaceFile: (ws: string, body: unknown) => server.post(route`/workspace/${ws}/files/content`, body),
  writeWorkspaceFileRaw: (ws: string, body: unknown) => server.post(route`/workspace/${ws}/files/raw`, body),
  /** The server searches from the workspace's root unless `directory` is a relative path. */
  async searchWorkspaceFiles(ws: string, text: string, directory?: string): Promise<string[]> {
    // The leading "&" relies on the query that the path below already has. An absolute folder such
    // as `C:\x` is ignored.
    const within = directory && !isAbsolutePath(directory) ? route`&directory=${directory}` : '';
    const reply = await server.get(route`/w/${ws}/zarn/find/file?query=${text}&dirs=true&limit=50` + within);
    // Entries without a usable path are dropped: `['a', { path: 'b' }, {}]` under `data` gives
    // `['a', 'b']`.
    return pathsOf(reply).filter((path) => typeof path === 'string');
  },

  listArtifacts: (ws: string) => server.get(route`/workspace/${ws}/artifacts`),
  downloadArtifact: (ws: string, id: string) => download(server, route`/workspace/${ws}/artifacts/${id}`),

  createFileSession: (ws: string, body: { ttlSeconds?: number; write?: boolean } = {}) =>
    server.post<{ session: { id: string } }>(route`/workspace/${ws}/files/sessions`, body),
  // Zero and undefined both send `{}`, so no lifetime is named.
  renewFileSession: (fs: string, ttlSeconds?: number) =>
    server.post(route`/files/sessions/${fs}/renew`, ttlSeconds ? { ttlSeconds } : {}),
  closeFileSession: (fs: string) => server.send('DELETE', route`/files/sessions/${fs}`),
  // A limit of 0 means no limit parameter, and `includeDirs` is sent only when it is false.
  getCatalogSnapshot: (fs: string, { prefix, after, limit, includeDirs }: CatalogOptions = {}) =>
    server.get(
      route`/files/sessions/${fs}/catalog/snapshot` +
        query({ prefix, after, limit: limit || undefined, includeDirs: includeDirs === false ? false : undefined }),
    ),
  getCatalogEvents: (fs: string, since?: number) =>
    server.get(route`/files/sessions/${fs}/catalog/events` + query({ since })),
  readFileBatch: (fs: string, paths: string[]) =>
    server.post<{ items: BatchFile[] }>(route`/files/sessions/${fs}/read-batch`, { paths }),
});

function download(server: ServerConnection, path: string) {
  return server.whenRunning((tokens) => requestBinary(server.baseUrl, path, { ...tokens, ...TRANSFER }));
}

/**
 * Accepts a bare array or one under `data`; other replies give an empty list. Objects are reduced
 * to their `path` only under `data`.
 */
function pathsOf(reply: unknown): unknown[] {
  if (Array.isArray(reply)) return reply;
  const { data } = fieldsOf(reply);
  return Array.isArray(data) ? data.map((each) => (typeof each === 'string' ? each : fieldsOf(each).path)) : [];
}
