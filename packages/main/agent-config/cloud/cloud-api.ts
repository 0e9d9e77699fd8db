import type { CloudResult } from '@velmor/shared/actions/account';
import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';

/** Who is signed in, as far as the requests need to know. */
export interface CloudSession {
  /** Returns the current session token. */
  token(): string | null;
  /** The service no longer knows the token that is current now. */
  expired(): void;
}

export interface CloudRequestOptions {
  params?: Record<string, unknown>;
  /** An `Authorization` header given here is not replaced. */
  headers?: Record<string, string>;
  timeout?: number;
}

type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

const DEFAULT_TIMEOUT_MS = 30_000;
const MAX_ENVELOPE_BYTES = 4096;
/** The sign-in requests, which must not contain the session of another user. */
const LOGIN_CALL = /^\/api\/v1\/account\/(code|msg_login)(\?|$)/;
const NETWORK_FAILURES = new Set([
  'ETIMEDOUT',
  'ECONNABORTED',
  'ENETUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ECONNRESET',
  'ECONNREFUSED',
  'EREFUSED',
]);

/** The one client of the maker's cloud services. No call ever rejects: a failure is a result with the code -1. */
export class CloudApi {
  private session: CloudSession = { token: () => null, expired: () => {} };

  constructor(
    private readonly origin: string,
    private readonly log: Logger,
  ) {}

  /** Set after construction, because the account itself needs this client to sign in. */
  setSession(session: CloudSession): void {
    this.session = session;
  }

  get<Data = unknown>(path: string, options?: CloudRequestOptions): Promise<CloudResult<Data>> {
    return this.request('GET', path, undefined, options);
  }

  /** A form is sent unchanged, any other body as JSON. */
  post<Data = unknown>(path: string, body?: unknown, options?: CloudRequestOptions): Promise<CloudResult<Data>> {
    return this.request('POST', path, body, options);
  }

  put<Data = unknown>(path: string, body?: unknown, options?: CloudRequestOptions): Promise<CloudResult<Data>> {
    return this.request('PUT', path, body, options);
  }

  delete<Data = unknown>(path: string, options?: CloudRequestOptions): Promise<CloudResult<Data>> {
    return this.request('DELETE', path, undefined, options);
  }

  /** Gives the bytes of a file, or the failure. */
  async getBytes(path: string, options?: CloudRequestOptions): Promise<Uint8Array | CloudResult<never>> {
    return this.exchange('GET', path, undefined, options, async (response, authorization) => {
      const bytes = new Uint8Array(await response.arrayBuffer());
      const refusal = refusalIn(response.headers, bytes);
      if (refusal?.code === 401) this.endSessionOf(authorization);
      return refusal ?? bytes;
    });
  }

  private async request<Data>(
    method: Method,
    path: string,
    body: unknown,
    options?: CloudRequestOptions,
  ): Promise<CloudResult<Data>> {
    return this.exchange(method, path, body, options, async (response, authorization) => {
      const answer = asResult<Data>(await response.text());
      if (answer?.code === 401) this.endSessionOf(authorization);
      if (response.status === 200 && answer) return answer;
      return { code: -1, msg: '未知错误', data: null, httpStatus: response.status };
    });
  }

  private async exchange<Reply>(
    method: Method,
    path: string,
    body: unknown,
    options: CloudRequestOptions = {},
    read: (response: Response, authorization: string | null) => Promise<Reply>,
  ): Promise<Reply | CloudResult<never>> {
    const headers = new Headers(options.headers);
    const token = this.session.token();
    if (token && !LOGIN_CALL.test(path) && !headers.has('Authorization')) {
      headers.set('Authorization', `Bearer ${token}`);
    }
    const authorization = headers.get('Authorization');
    let httpStatus: number | undefined;
    try {
      const response = await fetch(this.addressOf(path, options.params), {
        method,
        headers,
        body: bodyOf(body, headers),
        signal: AbortSignal.timeout(options.timeout ?? DEFAULT_TIMEOUT_MS),
      });
      if (response.ok) return await read(response, authorization);
      httpStatus = response.status;
      // An unread answer would hold its connection.
      await response.body?.cancel();
      throw new Error(`HTTP ${response.status} ${response.statusText}`.trimEnd());
    } catch (error) {
      this.logFailure(error, path, httpStatus);
      if (httpStatus === 401) this.endSessionOf(authorization);
      return { code: -1, msg: '', data: null, httpStatus };
    }
  }

  private addressOf(path: string, params: Record<string, unknown> = {}): URL {
    const address = new URL(path, this.origin);
    for (const [name, value] of Object.entries(params)) {
      if (value !== undefined && value !== null) address.searchParams.append(name, String(value));
    }
    return address;
  }

  /** A late answer to an earlier session must not end the session that has started since. */
  private endSessionOf(authorization: string | null): void {
    const token = this.session.token();
    if (token && authorization === `Bearer ${token}`) this.session.expired();
  }

  private logFailure(error: unknown, path: string, httpStatus: number | undefined): void {
    const { code, message } = failureOf(error);
    if (code && NETWORK_FAILURES.has(code)) {
      this.log.warn(`[request] Network error (${code}): ${message}`);
    } else {
      this.log.error(`[request] Request failed (${httpStatus ?? '-'}) ${path.split('?')[0] || '-'}: ${message}`);
    }
  }
}

function bodyOf(body: unknown, headers: Headers): FormData | string | undefined {
  // The form must set this header itself, because it contains the form's boundary.
  if (body === undefined || body instanceof FormData) return body;
  headers.set('Content-Type', 'application/json');
  return JSON.stringify(body);
}

/** The service may refuse a download with HTTP 200 and its JSON envelope. An attachment is always the file itself. */
function refusalIn(headers: Headers, bytes: Uint8Array): CloudResult<never> | null {
  if (headers.has('Content-Disposition') || bytes.length > MAX_ENVELOPE_BYTES) return null;
  const { code, msg } = fieldsOf(asResult(new TextDecoder().decode(bytes)));
  const refused = code === 401 || (typeof code === 'number' && code !== 0 && typeof msg === 'string');
  return refused ? { code, msg: firstText(msg), data: null } : null;
}

/** A captive portal also answers with status 200, so only a JSON object counts as an answer of the service. */
function asResult<Data>(text: string): CloudResult<Data> | null {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' ? (value as CloudResult<Data> | null) : null;
  } catch {
    return null;
  }
}

/** The HTTP client hides the system's reason behind a "fetch failed". */
function failureOf(error: unknown): { code?: string; message: string } {
  if (!(error instanceof Error)) return { message: String(error) };
  if (error.name === 'TimeoutError') return { code: 'ETIMEDOUT', message: error.message };
  const reason = error.cause instanceof Error ? error.cause : error;
  const code = 'code' in reason ? String(reason.code) : undefined;
  return { code: clientCodes[code ?? ''] ?? code, message: reason.message || error.message };
}

/** The HTTP client's own codes for these network failures. */
const clientCodes: Record<string, string> = {
  UND_ERR_CONNECT_TIMEOUT: 'ETIMEDOUT',
  UND_ERR_SOCKET: 'ECONNRESET',
};
