import type { ServiceInfo } from '@velmor/shared/actions/halden';

export interface ServerAccess extends Pick<ServiceInfo, 'baseUrl' | 'token' | 'hostToken'> {
  /** Set while the process is replaced: another user's program can listen at its address meanwhile. */
  renewal?: Promise<void>;
}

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

/** Sends a request to the agent server. It always reads the body, which frees the connection. */
export async function requestServer(server: ServerAccess, path: string, request?: ServerRequest): Promise<ServerReply> {
  const response = await fetchFromServer(server, path, request);
  return { ok: response.ok, status: response.status, text: await response.text().catch(() => '') };
}

/** Whether the server refuses to work with a workspace because of its configuration. */
export function isConfigInvalid({ ok, text }: ServerReply): boolean {
  return !ok && text.includes('"engine_config_invalid"');
}

/**
 * Sends a request again that was refused for a broken configuration, if `repair` could mend that. For requests that no
 * page can repeat.
 */
export async function sendRepaired(
  send: () => Promise<ServerReply>,
  repair: () => Promise<boolean> | undefined,
): Promise<ServerReply> {
  const reply = await send();
  return isConfigInvalid(reply) && (await repair()) ? send() : reply;
}

/** Sends a request whose answer is a stream. Redirects are refused, because the headers contain both tokens. */
export async function fetchFromServer(
  server: ServerAccess,
  path: string,
  request: ServerRequest = {},
): Promise<Response> {
  await server.renewal;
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

/** The header that names the folder of a request. Headers can only contain ASCII. */
export function directoryHeader(folder: string): Record<string, string> {
  return { 'x-zarn-directory': /\P{ASCII}/u.test(folder) ? encodeURIComponent(folder) : folder };
}

/** A path whose values are percent-encoded: route`/workspaces/${id}/activate`. */
export function route(texts: TemplateStringsArray, ...values: string[]): string {
  return String.raw({ raw: texts }, ...values.map(encodeURIComponent));
}
