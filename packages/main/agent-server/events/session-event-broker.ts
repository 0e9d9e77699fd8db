import { EventEmitter } from 'node:events';
import type { ActivityMessages } from '@velmor/shared/actions/activity';
import type { AgentEvent } from '@velmor/shared/agent-server/event';
import type { Logger } from '../../core/host-logger.ts';
import { firstText } from '../../core/json-texts.ts';
import type { EventSource, HostEvent } from './event-dispatcher.ts';

/** Passes on the events of the sessions that some page shows. There is one set of subscriptions for all pages. */
export class SessionEventBroker extends EventEmitter<{ 'session-event': [ActivityMessages['sessionEvent']] }> {
  private readonly subscriptions = new Set<string>();
  private forwarded = 0;
  private dropped = 0;

  constructor(
    private readonly source: EventSource,
    private readonly log: Logger,
  ) {
    super();
  }

  start(): void {
    this.source.on('event', this.forward);
    this.log.info('[SessionEventBroker] start');
  }

  stop(): void {
    this.source.off('event', this.forward);
    const { forwarded, dropped, subscriptions } = this;
    this.log.info(`[SessionEventBroker] stop (forwarded=${forwarded}, dropped=${dropped}, subs=${subscriptions.size})`);
    subscriptions.clear();
    this.forwarded = 0;
    this.dropped = 0;
  }

  subscribe(sessionID: string): void {
    if (!sessionID || this.subscriptions.has(sessionID)) return;
    this.subscriptions.add(sessionID);
    this.log.info(`[SessionEventBroker] subscribe ${sessionID} (total=${this.subscriptions.size})`);
  }

  unsubscribe(sessionID: string): void {
    if (!this.subscriptions.delete(sessionID)) return;
    this.log.info(`[SessionEventBroker] unsubscribe ${sessionID} (total=${this.subscriptions.size})`);
  }

  getSubscriptions(): string[] {
    return [...this.subscriptions];
  }

  private readonly forward = (event: HostEvent): void => {
    const { sessionID, type, envelope } = event;
    if (!sessionID) return;
    if (!this.subscriptions.has(sessionID)) {
      this.dropped += 1;
      return;
    }
    this.forwarded += 1;
    // The host only carries the payload; the pages read it. They get it before the log does.
    this.emit('session-event', { sessionID, payload: envelope.payload as AgentEvent });
    this.log[type === 'message.part.delta' ? 'debug' : 'info']('[SessionEventBroker] forward', traceOf(event));
  };
}

/** Enough to follow an event from the server's log to a page's, and nothing of its content. */
function traceOf({ sessionID, type, properties, envelope: { eventId, payload } }: HostEvent): object {
  const sequence = payload.seq ?? payload.sequence ?? properties.seq ?? properties.sequence;
  return {
    sessionID,
    eventType: type || 'unknown',
    sseEventId: eventId ?? null,
    eventId: firstText(payload.eventId, payload.eventID, properties.eventId, properties.eventID) || null,
    sequence: typeof sequence === 'number' ? sequence : null,
    messageID: firstText(properties.messageID) || null,
    partID: firstText(properties.partID) || null,
  };
}
