/*
 * Carries a GET request to the hub and brings back its answer as parsed JSON or raw bytes. A
 * request passes from the sharing of identical ones through the retry loop to a single exchange
 * over a dispatcher that all requests have in common. Failures are sorted on the way: no whole
 * answer, a status outside 2xx, or an answer that is too large or no JSON. The retry loop decides
 * by that sort whether to try again, so a new kind of failure is final unless secondsUntilRetry
 * knows it.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { HubSource } from '@velmor/shared/hub';
import { proxySettingsOf } from '@velmor/shared/proxy-settings';
import type { Dispatcher } from 'undici';
import type { Installation } from '../../core/base/resource-folders.ts';
import { ostrelApiKey, ostrelBaseUrl } from './hub-access.ts';
import { HubConnectionError, HubStatusError } from './hub-errors.ts';

const DEFAULT_SOURCE = 'velmor';
const DEFAULT_TIMEOUT_MS = 180_000;
/** A large download may take minutes, but a hub that sends nothing at all is not waited for. */
const SILENCE_TIMEOUT_MS = 15_000;
const DEFAULT_LIMIT_BYTES = 256 * 1024 * 1024;
const CONNECTIONS_PER_HOST = 8;
const RETRIED_STATUSES = [429, 502, 503, 504];
const ATTEMPTS_WITH_ANSWER = 3;
const ATTEMPTS_WITHOUT_ANSWER = 2;
const LONGEST_RETRY_AFTER_SECONDS = 30;

export interface OstrelRequest extends HubSource {
  /** The path below the API root, its values percent-encoded. */
  url: string;
  /** A list becomes a repeated key; null and undefined are left out. */
  params?: Record<string, unknown>;
  responseType?: 'json' | 'bytes';
  accept?: string;
  timeout?: number;
  maxContentLength?: number;
  retry?: boolean;
}

export interface OstrelResponse<Data> {
  data: Data;
  /** The keys are lower-case names. */
  headers: Record<string, string | undefined>;
}

interface Target {
  url: URL;
  headers: Record<string, string>;
}

/** Sends GET requests to the hub: shares identical ones, retries what may pass, follows no redirect. */
export class HubTransport {
  /**
   * Holds requests that are still running, not finished answers, so it is no cache.
   */
  private readonly inFlight = new Map<string, Promise<OstrelResponse<unknown>>>();
  /**
   * Made by the first request and then kept, together with the proxy settings of that moment.
   */
  private dispatcher: Promise<Dispatcher> | undefined;

  constructor(
    private readonly installation: Installation,
    private readonly env: NodeJS.ProcessEnv,
    private readonly wait: (ms: number) => Promise<unknown> = sleep,
    private readonly silenceMs = SILENCE_TIMEOUT_MS,
  ) {}

  async request(request: OstrelRequest): Promise<OstrelResponse<unknown>> {
    const target = this.targetOf(request);
    const { url, params, responseType, accept, source } = request;
    // The timeout, the size limit and the retry choice are not part of the identity: a caller who
    // joins a running request gets those of the first caller.
    const identity = JSON.stringify({ url, params, responseType, accept, source });
    // The finally callback runs later than the set below, however fast the request fails, so a
    // settled promise does not stay in the map.
    const answer =
      this.inFlight.get(identity) ?? this.withRetries(target, request).finally(() => this.inFlight.delete(identity));
    this.inFlight.set(identity, answer);
    return answer;
  }

  private targetOf({ url: path, params, source, responseType, accept }: OstrelRequest): Target {
    const key = ostrelApiKey(this.installation, this.env);
    const url = new URL(ostrelBaseUrl(this.env) + path);
    // Written after the params, so it wins over a source among them. Null leaves the source out,
    // while undefined or blank text selects the default.
    const query = { ...params, source: source === null ? null : source?.trim() || DEFAULT_SOURCE };
    for (const [name, values] of Object.entries(query)) {
      // A list such as ['a', null, 'b'] under the name "tag" becomes tag=a&tag=b.
      for (const value of [values].flat()) if (value != null) url.searchParams.append(name, String(value));
    }
    const defaultType = responseType === 'bytes' ? 'application/zip' : 'application/json';
    return { url, headers: { 'X-API-Key': key, Accept: accept ?? defaultType } };
  }

  private async withRetries(target: Target, request: OstrelRequest): Promise<OstrelResponse<unknown>> {
    for (let attempt = 1; ; attempt++) {
      try {
        return await this.send(target, request);
      } catch (failure) {
        const seconds = request.retry === false ? null : secondsUntilRetry(failure, attempt);
        // Compared with null because 0 seconds is a valid answer and means to try again at once.
        if (seconds === null) throw failure;
        await this.wait(seconds * 1000);
      }
    }
  }

  private async send(target: Target, request: OstrelRequest): Promise<OstrelResponse<unknown>> {
    const { timeout = DEFAULT_TIMEOUT_MS, maxContentLength = DEFAULT_LIMIT_BYTES } = request;
    // Only the exchange is wrapped, so the errors thrown further down keep their own type and are
    // not taken for a lost connection.
    const { status, headers, body } = await this.exchange(target, timeout, maxContentLength).catch((cause) => {
      throw new HubConnectionError(cause);
    });
    // The status comes before the size check, so an error answer with an oversized body is still
    // reported, and perhaps retried, by its status.
    if (status < 200 || status > 299) {
      const retryAfter = headers['retry-after'];
      throw new HubStatusError(status, retryAfter ? Number(retryAfter) : undefined, body ?? Buffer.alloc(0));
    }
    if (!body) throw new Error(`技能市场响应超过 ${maxContentLength} 字节的大小限制`);
    return { data: request.responseType === 'bytes' ? body : parseAnswer(body), headers };
  }

  /** The body is null when it is larger than the limit. */
  private async exchange({ url, headers }: Target, timeoutMs: number, limitBytes: number) {
    this.dispatcher ??= createDispatcher(this.env, this.silenceMs);
    // The signal is made anew for each attempt and also covers the reading of the body, so the
    // timeout does not span the retries.
    const response = await (await this.dispatcher).request({
      method: 'GET',
      origin: url.origin,
      path: url.pathname + url.search,
      headers,
      signal: AbortSignal.timeout(timeoutMs),
    });
    // A header that was sent several times arrives as a list and is joined into one text.
    const received = Object.entries(response.headers).map(([name, value]) => [name, [value].flat().join(', ')]);
    return {
      status: response.statusCode,
      headers: Object.fromEntries(received) as OstrelResponse<unknown>['headers'],
      body: await readUpTo(response.body, limitBytes),
    };
  }
}

async function createDispatcher(env: NodeJS.ProcessEnv, silenceMs: number): Promise<Dispatcher> {
  // Imported late: the module is large, and the window does not need it.
  const { EnvHttpProxyAgent } = await import('undici');
  // An unusable proxy address was reported at start-up.
  const proxy = proxySettingsOf(env, () => {});
  const silence = { headersTimeout: silenceMs, bodyTimeout: silenceMs };
  return new EnvHttpProxyAgent({ connections: CONNECTIONS_PER_HOST, ...silence, ...proxy });
}

async function readUpTo(body: AsyncIterable<Buffer>, limitBytes: number): Promise<Buffer | null> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    // Leaving the loop ends the iteration, so the rest of the body is not read. A body of exactly
    // the limit still passes.
    if (size > limitBytes) return null;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function parseAnswer(body: Buffer): unknown {
  try {
    return body.length === 0 ? null : JSON.parse(body.toString());
  } catch (cause) {
    throw new Error('技能市场响应不是有效的 JSON', { cause });
  }
}

/** Null when the failure is final. */
function secondsUntilRetry(failure: unknown, attempt: number): number | null {
  // The first failure waits 1 second and the second is final.
  if (failure instanceof HubConnectionError) return attempt < ATTEMPTS_WITHOUT_ANSWER ? attempt : null;
  if (!(failure instanceof HubStatusError) || !RETRIED_STATUSES.includes(failure.status)) return null;
  const seconds = failure.retryAfterSeconds ?? attempt;
  // Without a Retry-After header, a 503 waits 1 second, then 2, and the third one is final. A wait
  // of 31 seconds is too long and ends the attempts at once, as does NaN, which fails both
  // comparisons.
  return attempt < ATTEMPTS_WITH_ANSWER && seconds >= 0 && seconds <= LONGEST_RETRY_AFTER_SECONDS ? seconds : null;
}
