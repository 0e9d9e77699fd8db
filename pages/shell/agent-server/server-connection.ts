import { type RequestOptions, requestJson } from './http-request.ts';

export interface ServerTokens {
  token: string;
  hostToken?: string;
  /**
   * Set while no server runs at the address, where another user's program can listen meanwhile. Resolves when these are the
   * tokens of the next process there.
   */
  renewal?: Promise<void>;
}

/** The address and tokens of the server. `baseUrl` has no trailing slash. */
export class ServerConnection {
  constructor(
    readonly baseUrl: string,
    readonly tokens: ServerTokens,
  ) {}

  get<Reply = unknown>(path: string, options?: RequestOptions): Promise<Reply> {
    return this.send('GET', path, undefined, options);
  }

  post<Reply = unknown>(path: string, body?: unknown, options?: RequestOptions): Promise<Reply> {
    return this.send('POST', path, body, options);
  }

  send<Reply = unknown>(method: string, path: string, body?: unknown, options?: RequestOptions): Promise<Reply> {
    return this.whenRunning(
      // The server is started by the host and builds its replies from the same shared records.
      (tokens) => requestJson(this.baseUrl, path, { ...options, ...tokens, method, body }) as Promise<Reply>,
    );
  }

  whenRunning<Reply>(send: (tokens: ServerTokens) => Promise<Reply>): Promise<Reply> {
    const { renewal } = this.tokens;
    return renewal === undefined ? send(this.tokens) : renewal.then(() => this.whenRunning(send));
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
