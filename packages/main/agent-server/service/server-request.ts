import type { ServiceConnectionInfo } from '@velmor/shared/actions/halden';

export type ServerAccess = Pick<ServiceConnectionInfo, 'baseUrl' | 'token' | 'hostToken'>;

export interface ServerRequest {
  /** GET by default, POST when there is a body. */
  method?: 'POST' | 'PATCH' | 'DELETE';
  body?: object;
  headers?: Record<string, string>;
  signal?: AbortSignal;
}

export interface ServerReply {
  ok: boolean;
  status: number;
  /** "" when the body could not be read. */
  text: string;
}

/** One call to the agent server. The body is always read, which frees the connection. */
export async function requestServer(server: ServerAccess, path: string, request?: ServerRequest): Promise<ServerReply> {
  const response = await fetchFromServer(server, path, request);
  return { ok: response.ok, status: response.status, text: await response.text().catch(() => '') };
}

/** For a stream. Both tokens go along, and must never follow a redirect to somewhere else. */
export function fetchFromServer(server: ServerAccess, path: string, request: ServerRequest = {}): Promise<Response> {
  const { body, method = body ? 'POST' : 'GET', headers, signal } = request;
  return fetch(server.baseUrl + path, {
    method,
    headers: {
      Authorization: `Bearer ${server.token}`,
      'X-Halden-Host-Token': server.hostToken,
      'Content-Type': 'application/json',
      ...headers,
    },
    body: body && JSON.stringify(body),
    redirect: 'error',
    signal,
  });
}

/** Names the folder that a request is about. A header can carry nothing but ASCII. */
export function directoryHeader(folder: string): Record<string, string> {
  return { 'x-zarn-directory': /\P{ASCII}/u.test(folder) ? encodeURIComponent(folder) : folder };
}

/** A path whose values are percent-encoded: route`/workspaces/${id}/activate`. */
export function route(texts: TemplateStringsArray, ...values: string[]): string {
  return String.raw({ raw: texts }, ...values.map(encodeURIComponent));
}
