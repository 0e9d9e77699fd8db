/*
 * Sends requests to the agent server and turns their outcomes into values or distinct errors. All
 * three request kinds go through `fetchWithTimeout`, which tells a timeout from an abort by the
 * caller. JSON requests can also wait in a queue, and are counted and logged on the way. Forms and
 * downloads skip the queue, the count and the log. Time limits start with the fetch itself, so
 * waiting in the queue does not use them up.
 */
import { messageOf } from '../base/error-message.ts';
import { rendererLogger } from '../host/page-logger.ts';
import { ApiError, isAbortError, TIMED_OUT } from './api-error.ts';
import { requestCounters } from './request-counters.ts';
import { type RequestPriority, RequestQueue } from './request-queue.ts';

const DEFAULT_TIMEOUT_MS = 10_000;
const SLOW_REQUEST_MS = 1000;
/** From this many requests at once, each further start is logged. */
const BUSY_REQUEST_COUNT = 3;

/**
 * One queue for the whole module, so requests to different addresses share its slots.
 */
const requestQueue = new RequestQueue();

export interface RequestOptions {
  method?: string;
  token?: string;
  hostToken?: string;
  /** JSON requests only. */
  headers?: Record<string, string>;
  body?: unknown;
  signal?: AbortSignal;
  /** Bounds the wait for status and headers, not the reading of the body. 0 means no limit. */
  timeoutMs?: number;
  /** JSON requests only. */
  useQueue?: boolean;
  priority?: RequestPriority;
}

/**
 * Given for failing statuses too, unlike the other two request kinds.
 */
export interface RawResponse {
  ok: boolean;
  status: number;
  text: string;
}

export interface BinaryDownload {
  data: ArrayBuffer;
  contentType: string | null;
  filename: string | null;
}

/** Resolves to the parsed body, or null for an empty one. Fails with `ApiError` for a status outside 2xx. */
export function requestJson(baseUrl: string, path: string, options: RequestOptions = {}): Promise<unknown> {
  // Nothing is sent until this runs. It settles after the body is read, so a queued request keeps
  // its slot until then.
  const run = async () => {
    const response = await fetchAndLog(baseUrl, path, options);
    const text = (await response.text()).replaceAll('\uFFFD', '');
    // Parsed before the status check, because the error takes its code and message from the body.
    const body: unknown = text === '' ? null : JSON.parse(text);
    if (!response.ok) throw ApiError.fromResponse(response, body);
    return body;
  };
  return options.useQueue ? requestQueue.enqueue(run, options.priority) : run();
}

/** Sends a form. The caller inspects the status. */
export async function requestRaw(
  baseUrl: string,
  path: string,
  { method = 'POST', token, hostToken, body, signal, timeoutMs }: RequestOptions & { body?: FormData } = {},
): Promise<RawResponse> {
  // No `Content-Type` is set: `fetch` adds the multipart one, with the boundary that the server
  // needs to split the form.
  const init = { method, headers: buildAuthHeaders(token, hostToken), body, signal };
  const response = await fetchWithTimeout(baseUrl + path, init, timeoutMs);
  return { ok: response.ok, status: response.status, text: await response.text() };
}

export async function requestBinary(
  baseUrl: string,
  path: string,
  { method = 'GET', token, hostToken, signal, timeoutMs }: RequestOptions = {},
): Promise<BinaryDownload> {
  const init = { method, headers: buildAuthHeaders(token, hostToken), signal };
  const response = await fetchWithTimeout(baseUrl + path, init, timeoutMs);
  // An error body that is not JSON still gives an `ApiError`, with the status text as its message.
  if (!response.ok) throw ApiError.fromResponse(response, parseJsonOrNull(await response.text()));
  return {
    contentType: response.headers.get('Content-Type'),
    filename: filenameOf(response.headers.get('Content-Disposition') ?? ''),
    data: await response.arrayBuffer(),
  };
}

/** Fails with "Request timed out." after `timeoutMs`, and with an `AbortError` when the caller aborts. */
export async function fetchWithTimeout(
  url: string,
  init: RequestInit,
  timeoutMs = DEFAULT_TIMEOUT_MS,
): Promise<Response> {
  // Separate from the caller's signal, so that the catch below can tell which of the two fired.
  const timeout = new AbortController();
  // Zero, negative, infinite and NaN limits set no timer; undefined has already become 10 seconds.
  const timer = Number.isFinite(timeoutMs) && timeoutMs > 0 ? setTimeout(() => timeout.abort(), timeoutMs) : undefined;
  const signal = init.signal ? AbortSignal.any([init.signal, timeout.signal]) : timeout.signal;
  try {
    // The `await` matters: without it the `finally` would clear the timer at once and the `catch`
    // would miss the rejection.
    return await fetch(url, { ...init, signal });
  } catch (error) {
    // Must come first, since a timeout aborts the combined signal as well and would otherwise look
    // like the caller's abort.
    if (timeout.signal.aborted) throw new Error(TIMED_OUT);
    // The caller may abort with any reason, so an error with the name that `isAbortError` looks
    // for replaces it.
    if (signal.aborted) throw Object.assign(new Error('Aborted'), { name: 'AbortError' });
    throw error;
  } finally {
    // Ends the limit once the headers are there. The caller's signal still applies while the body
    // is read.
    clearTimeout(timer);
  }
}

export function buildJsonHeaders(
  token?: string,
  hostToken?: string,
  extra?: Record<string, string>,
): Record<string, string> {
  // `extra` comes last and so can replace the other headers.
  return { 'Content-Type': 'application/json', ...buildAuthHeaders(token, hostToken), ...extra };
}

function buildAuthHeaders(token?: string, hostToken?: string): Record<string, string> {
  // A missing or empty token spreads to nothing, so its header is absent, not empty.
  return {
    ...(token && { Authorization: `Bearer ${token}` }),
    ...(hostToken && { 'X-Halden-Host-Token': hostToken }),
  };
}

/** Names the agent's working folder. Header values are ASCII, so other folders are percent-encoded. */
export function directoryHeader(directory: string | undefined): Record<string, string> {
  if (!directory) return {};
  // "/a b" stays as it is, while "/项 目" becomes "%2F%E9%A1%B9%20%E7%9B%AE", slash included.
  return { 'x-zarn-directory': /\P{ASCII}/u.test(directory) ? encodeURIComponent(directory) : directory };
}

export function parseJsonOrNull(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

async function fetchAndLog(baseUrl: string, path: string, options: RequestOptions): Promise<Response> {
  const { method = 'GET', token, hostToken, headers, body, signal, timeoutMs } = options;
  // An undefined body stays undefined and sends none, but null is sent as the text "null".
  const init = { method, headers: buildJsonHeaders(token, hostToken, headers), body: JSON.stringify(body), signal };
  // The text of a search must not be logged.
  const request = `${method} ${/[?&]search=/.test(path) ? path.split('?')[0] : path}`;
  const startedAt = performance.now();
  const elapsedMs = () => Math.round(performance.now() - startedAt);

  // Each way out of this function must lower the count exactly once: the catch after a failure,
  // the line behind it after an answer.
  const count = ++requestCounters.restInFlightCount;
  if (count >= BUSY_REQUEST_COUNT) rendererLogger.info(`[hd-rest] +1 in-flight=${count} (${request})`);

  let response: Response;
  try {
    response = await fetchWithTimeout(baseUrl + path, init, timeoutMs);
  } catch (error) {
    // Lowered first, so the logged number is that of the other requests.
    const facts = `${elapsedMs()}ms in-flight=${--requestCounters.restInFlightCount}`;
    if (isAbortError(error)) rendererLogger.info(`[hd-rest] ${request} ABORTED ${facts}`);
    else rendererLogger.warn(`[hd-rest] ${request} FAIL ${facts}`, messageOf(error));
    throw error;
  }
  // The headers have arrived; reading the body is no longer counted.
  requestCounters.restInFlightCount--;
  const durationMs = elapsedMs();
  // Failing statuses are logged however fast they came; a good answer only after more than 1000
  // ms.
  if (durationMs > SLOW_REQUEST_MS || !response.ok) {
    rendererLogger.info(`[hd-rest] ${request} ${response.status} ${durationMs}ms`);
  }
  return response;
}

function filenameOf(disposition: string): string | null {
  // Group 1 is the encoded form, group 2 the plain one with or without quotes. The leftmost match
  // in the header decides, and either is percent-decoded: `UTF-8''%E6%8A%A5.txt` gives "报.txt".
  const match = /filename\*=UTF-8''([^;]+)|filename="?([^";]+)/i.exec(disposition);
  const name = match?.[1] ?? match?.[2];
  return name === undefined ? null : decodeURIComponent(name);
}
