import { type RequestOptions, requestJson } from './http-request.ts';

/** The address and tokens of one server process. `baseUrl` has no trailing slash. */
export class ServerConnection {
  constructor(
    readonly baseUrl: string,
    readonly tokens: { token: string; hostToken?: string },
  ) {}

  get<Reply = unknown>(path: string, options?: RequestOptions): Promise<Reply> {
    return this.send('GET', path, undefined, options);
  }

  post<Reply = unknown>(path: string, body?: unknown, options?: RequestOptions): Promise<Reply> {
    return this.send('POST', path, body, options);
  }

  send<Reply = unknown>(method: string, path: string, body?: unknown, options?: RequestOptions): Promise<Reply> {
    // The server is started by the host and builds its replies from the same shared records.
    return requestJson(this.baseUrl, path, { ...options, ...this.tokens, method, body }) as Promise<Reply>;
  }
}

export interface Abortable {
  signal?: AbortSignal;
}

export const SLOW = { timeoutMs: 30_000 };

/** A template tag that percent-encodes every inserted value. */
export function route(texts: TemplateStringsArray, ...values: (string | number)[]): string {
  return String.raw({ raw: texts }, ...values.map(encodeURIComponent));
}

type QueryValue = string | number | boolean | string[] | null | undefined;

/** "?" and the form-encoded parameters that have a value; "" when none has. A list repeats its parameter. */
export function query(parameters: Record<string, QueryValue>): string {
  const pairs = Object.entries(parameters).flatMap(([name, value]) =>
    [value ?? ''].flat().flatMap((each) => (each === '' ? [] : [[name, String(each)]])),
  );
  return pairs.length > 0 ? `?${new URLSearchParams(pairs)}` : '';
}
