/*
 * Keeps a session supplied with events: it subscribes, reads until the stream ends or fails,
 * refreshes the snapshot, pauses and subscribes again. The subscription's own two events trigger
 * refreshes, and the others go to the reader one at a time in their order. Only the abort signal
 * ends the loop.
 */
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { pause } from '../pause.ts';
import type { SessionStore } from '../session-store.ts';
import type { SessionEvent } from './session-event.ts';
import { subscribeSessionEvents } from './session-event-subscription.ts';

/**
 * The pause doubles with each failure in a row: 250, 500, 1000, 2000, 4000 and from then on 5000
 * ms.
 */
const FIRST_PAUSE_MS = 250;
const LONGEST_PAUSE_MS = 5000;
const REFRESH_AFTER_RECONNECT_MS = 500;

interface StreamReader {
  handleSessionEvent(event: SessionEvent): void;
  /**
   * Must deal with its own failures: the loop awaits it outside the try, so a rejection would end
   * the reconnecting.
   */
  refresh(): Promise<void>;
}

/**
 * Follows a session until the signal aborts. The snapshot is loaded once the subscription stands, and again whenever
 * events may have been missed, so that nothing falls between the two.
 */
export async function runSessionEventStream(store: SessionStore, reader: StreamReader, signal: AbortSignal) {
  let attempt = 0;
  let refreshTimer: ReturnType<typeof setTimeout> | undefined;
  // Otherwise a refresh that is already scheduled would still run for a session that is no longer
  // followed.
  signal.addEventListener('abort', () => clearTimeout(refreshTimer));

  function refreshSoon(): void {
    const fields = { ...store.logFields, delayMs: REFRESH_AFTER_RECONNECT_MS };
    log.info('[useSessionRuntime] GlobalSSE reconnected, scheduling snapshot refresh', fields);
    // Starting the timer anew turns several reconnects in quick succession into one refresh.
    clearTimeout(refreshTimer);
    refreshTimer = setTimeout(() => void reader.refresh(), REFRESH_AFTER_RECONNECT_MS);
  }

  // Catches errors for each event, so that a failing handler costs that one event and not the
  // stream.
  function take(event: SessionEvent): void {
    try {
      if (event.type === 'session.subscribed') void reader.refresh();
      else if (event.type === 'server.reconnected') refreshSoon();
      else reader.handleSessionEvent(event);
    } catch (error) {
      log.error('[useSessionRuntime] event handler failed', { eventType: event.type, error: String(error) });
    }
  }

  while (!signal.aborted) {
    try {
      log.info('[useSessionRuntime] Subscribing session events:', store.sessionId);
      const { events } = await subscribeSessionEvents(store.sessionId, signal);
      // A subscription that stood counts as success, so the next pause starts at 250 ms again.
      attempt = 0;
      log.info('[useSessionRuntime] session events subscribed, awaiting events...');
      for await (const event of events) if (!signal.aborted) take(event);
      log.info('[useSessionRuntime] session events stream ended');
    } catch (error) {
      log.error('[useSessionRuntime] session events error:', error);
    }
    if (signal.aborted) return;
    // Without events, the snapshot is all that the user gets to see.
    await reader.refresh();
    const delay = Math.min(FIRST_PAUSE_MS * 2 ** attempt, LONGEST_PAUSE_MS);
    attempt += 1;
    log.info(`[useSessionRuntime] session events reconnecting in ${delay}ms (attempt ${attempt})`);
    await pause(delay, signal);
  }
}
