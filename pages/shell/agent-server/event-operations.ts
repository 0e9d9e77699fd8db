/*
 * Opens a server-sent event stream and hands it out as an async sequence with a function to close
 * it. It calls `fetchWithTimeout` directly, so the request bypasses the queue and the in-flight
 * count; open streams have a counter of their own.
 */
import { rendererLogger } from '../host/page-logger.ts';
import { ApiError } from './api-error.ts';
import { parseSseStream } from './event-stream-reader.ts';
import { buildJsonHeaders, fetchWithTimeout, parseJsonOrNull } from './http-request.ts';
import { requestCounters } from './request-counters.ts';
import { type Abortable, query, route, type ServerConnection } from './server-connection.ts';

/**
 * Turns off the default limit of 10 seconds, so only an abort ends the wait for the headers.
 */
const NO_TIMEOUT = 0;

interface EventSubscription {
  events: AsyncGenerator<unknown>;
  close(): void;
}

/**
 * `tokens` is the shared object, read at each subscription, so tokens renewed in place are used by
 * the next stream.
 */
export const eventOperations = ({ baseUrl, tokens }: ServerConnection) => ({
  /** A direct stream of one workspace. The session views get their events from the host instead. */
  async subscribeEvents(ws: string, options: Abortable & { since?: number } = {}): Promise<EventSubscription> {
    const closing = new AbortController();
    const signal = options.signal ? AbortSignal.any([options.signal, closing.signal]) : closing.signal;
    const headers = buildJsonHeaders(tokens.token, tokens.hostToken, { Accept: 'text/event-stream' });
    const url = baseUrl + route`/w/${ws}/zarn/event` + query({ since: options.since });
    const response = await fetchWithTimeout(url, { headers, signal }, NO_TIMEOUT);
    if (!response.ok) throw ApiError.fromResponse(response, parseJsonOrNull(await response.text()), 'subscribe_failed');

    // Counted only after a good status; a refused stream has thrown by now.
    rendererLogger.info(`[hd-sse] OPEN /w/${ws}/zarn/event active=${++requestCounters.openStreamCount}`);
    return {
      events: parseSseStream(response, signal),
      close() {
        // A second call must not lower the count again. An abort by `options.signal` ends the
        // events but leaves the count to this function, so `close` is still due.
        if (closing.signal.aborted) return;
        closing.abort();
        rendererLogger.info(`[hd-sse] CLOSE /w/${ws}/zarn/event active=${--requestCounters.openStreamCount}`);
      },
    };
  },
});
