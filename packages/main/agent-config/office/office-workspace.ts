/*
 * Talks to the agent server over HTTP to match a local folder with a registered workspace and to
 * find the newest user message of a session. The workspace that the first lookup returns carries
 * the server's address and tokens, so later calls need only that object. Both lookups throw on an
 * HTTP error, while a folder without a match gives undefined.
 */
import { realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { ServiceConnectionInfo } from '@velmor/shared/actions/halden';
import { fieldsOf } from '@velmor/shared/is-record';
import { firstText, jsonOf } from '../../core/base/json-texts.ts';
import { withTimeout } from './office-apps.ts';

const QUERY_LIMIT_MS = 10_000;

type ServerAccess = Pick<ServiceConnectionInfo, 'baseUrl' | 'token' | 'hostToken'>;

/** A workspace of the agent server. `directory` is a real path. */
export type OfficeWorkspace = ServerAccess & { id: string; directory: string };

/** The local workspace that the server has registered for a folder. */
export async function findOfficeWorkspace(
  server: ServerAccess,
  folder: string,
  signal: AbortSignal,
): Promise<OfficeWorkspace | undefined> {
  // Resolves symbolic links, so two spellings of one folder compare equal. A relative or missing
  // path gives "", which cannot match because an empty `directory` returns early.
  const realPathOf = (path: string) => (isAbsolute(path) ? realpath(path).catch(() => '') : '');
  const directory = await realPathOf(folder);
  if (!directory) return undefined;
  const { ok, status, json } = await request(server, '/workspaces', withTimeout(signal, QUERY_LIMIT_MS));
  if (!ok) throw new Error(`Could not read the Halden workspace registry (HTTP ${status})`);
  for (const item of recordsOf(fieldsOf(json).items)) {
    const path = firstText(fieldsOf(item.zarn).directory, item.directory, item.path);
    // The type is tested first, which spares other workspaces the file system lookup. The first
    // match in the server's order wins.
    if (item.workspaceType !== 'local' || (await realPathOf(path)) !== directory) continue;
    const { baseUrl, token, hostToken } = server;
    return { id: firstText(item.id), directory, baseUrl, token, hostToken };
  }
  return undefined;
}

/** The id of the prompt that the session is working on. */
export async function findCurrentUserMessageId(
  workspace: OfficeWorkspace,
  sessionId: string,
  signal: AbortSignal,
): Promise<string> {
  // Descending order puts the newest message first, so `find` stops at the latest user message. If
  // none is among the 200 requested, the lookup throws.
  const path = `/zarn2/api/session/${encodeURIComponent(sessionId)}/message?order=desc&limit=200`;
  const { ok, status, json } = await requestWorkspace(workspace, path, withTimeout(signal, QUERY_LIMIT_MS));
  if (!ok) throw new Error(`Could not verify the current chat turn (HTTP ${status})`);
  const id = firstText(recordsOf(fieldsOf(json).data).find(({ type }) => type === 'user')?.id);
  if (!id) throw new Error('Could not identify the current user message for Office setup');
  return id;
}

/** A GET, or a POST when there is a body. */
export function requestWorkspace(workspace: OfficeWorkspace, path: string, signal: AbortSignal, body?: object) {
  // A path with any non-ASCII character is encoded whole, slashes included: "/home/zoë" becomes
  // "%2Fhome%2Fzo%C3%AB". A pure ASCII path is sent as it is.
  const { id, directory } = workspace;
  // Headers can only contain ASCII.
  const headers = { 'x-zarn-directory': /\P{ASCII}/u.test(directory) ? encodeURIComponent(directory) : directory };
  return request(workspace, `/workspace/${encodeURIComponent(id)}${path}`, signal, { headers, body });
}

/**
 * Anything but an array counts as an empty list, so a malformed reply leads to "not found" in the
 * callers.
 */
export function recordsOf(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.map(fieldsOf) : [];
}

async function request(
  { baseUrl, token, hostToken }: ServerAccess,
  path: string,
  signal: AbortSignal,
  { headers, body }: { headers?: Record<string, string>; body?: object } = {},
) {
  // A redirect rejects instead of being followed, so the tokens go only to `baseUrl`. HTTP error
  // codes do not reject; callers must check `ok`.
  const response = await fetch(baseUrl + path, {
    method: body ? 'POST' : 'GET',
    headers: {
      Authorization: `Bearer ${token}`,
      'X-Halden-Host-Token': hostToken,
      'Content-Type': 'application/json',
      ...headers,
    },
    body: body && JSON.stringify(body),
    redirect: 'error',
    signal,
  });
  return { ok: response.ok, status: response.status, json: jsonOf(await response.text()) };
}
