import { fieldsOf, isRecord } from '@velmor/shared/is-record';
import { postToHost } from '../../../../shell/host/local-post.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import type { SessionEvent } from './session-event.ts';

export interface SessionEventSubscription {
  /**
   * The session's events in their order, with two that the subscription makes itself: "session.subscribed", after which
   * no event is missing, and "server.reconnected", before which some may be.
   */
  events: AsyncIterable<SessionEvent>;
  close(): void;
}

/** The last open request of each session. The host keeps a plain set, so a late unsubscribe would end a newer subscription. */
const openRequests = new Map<string, Promise<unknown>>();

/** Has the host forward a session's events. `signal` closes the subscription, also while it is still being made. */
export async function subscribeSessionEvents(
  sessionID: string,
  signal: AbortSignal,
): Promise<SessionEventSubscription> {
  if (!window.rawChannels) throw new Error('The host-to-page channel is unavailable');
  const queue: SessionEvent[] = [];
  let closed = false;
  let wake = () => {};

  const detach = window.rawChannels.on('sendToWeb', (message) => {
    const event = eventOf(message, sessionID);
    if (!event) return;
    queue.push(event);
    wake();
  });

  function close(): void {
    if (closed) return;
    closed = true;
    signal.removeEventListener('abort', close);
    detach();
    wake();
    postInOrder('unsubscribe', sessionID).catch((error) => log.warn('[session-events] unsubscribe failed:', error));
    log.info('[session-events] closed', { sessionID });
  }

  async function* read(): AsyncGenerator<SessionEvent> {
    try {
      while (!closed) {
        const event = queue.shift();
        if (event) yield event;
        else await new Promise<void>((resolve) => (wake = resolve));
      }
    } finally {
      close();
    }
  }

  signal.addEventListener('abort', close);
  try {
    const response = await postInOrder('subscribe', sessionID);
    if (!response.ok) throw new Error(`subscribe failed: ${response.status} ${await response.text().catch(() => '')}`);
  } catch (error) {
    close();
    throw error;
  }
  log.info('[session-events] subscribed', { sessionID });
  queue.push({ type: 'session.subscribed', properties: { sessionID } });
  return { events: read(), close };
}

function eventOf(message: unknown, sessionID: string): SessionEvent | null {
  const { action, params } = fieldsOf(message);
  const { sessionIDs, sessionID: addressee, payload } = fieldsOf(params);
  if (action === 'sessionEventsReconnected' && Array.isArray(sessionIDs) && sessionIDs.includes(sessionID)) {
    return { type: 'server.reconnected', properties: { sessionID } };
  }
  if (action !== 'sessionEvent' || addressee !== sessionID || !isRecord(payload)) return null;
  return { type: String(payload.type), properties: fieldsOf(payload.properties) };
}

function postInOrder(operation: 'subscribe' | 'unsubscribe', sessionID: string): Promise<Response> {
  const post = () => postToHost(`app://session-events/${operation}`, { sessionID });
  const response = openRequests.get(sessionID)?.then(post) ?? post();
  const settled: Promise<unknown> = Promise.allSettled([response]).then(
    () => openRequests.get(sessionID) === settled && openRequests.delete(sessionID),
  );
  openRequests.set(sessionID, settled);
  return response;
}
