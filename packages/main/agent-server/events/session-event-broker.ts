import type { ActivityMessages } from '@velmor/shared/actions/activity';
import type { AgentEvent } from '@velmor/shared/agent-server/event';
import { firstText } from '../../core/base/json-texts.ts';
import type { HostEvent } from './event-dispatcher.ts';
import { EventReader } from './event-reader.ts';

/** Forwards the events of the sessions that a page shows. All pages share one set of subscriptions. */
export class SessionEventBroker extends EventReader<{ 'session-event': [ActivityMessages['sessionEvent']] }> {
  protected readonly tag = 'SessionEventBroker';
  private readonly subscriptions = new Set<string>();
  private forwarded = 0;
  private dropped = 0;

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

  protected summary(): string {
    return `forwarded=${this.forwarded}, dropped=${this.dropped}, subs=${this.subscriptions.size}`;
  }

  protected override forgetServer(): void {
    this.subscriptions.clear();
    this.forwarded = 0;
    this.dropped = 0;
  }

  protected read(event: HostEvent): void {
    const { sessionID, type, envelope } = event;
    if (!sessionID) return;
    if (!this.subscriptions.has(sessionID)) {
      this.dropped += 1;
      return;
    }
    this.forwarded += 1;
    // The host does not check the payload; the pages do. It is sent to them before it is logged.
    this.emit('session-event', { sessionID, payload: envelope.payload as AgentEvent });
    this.log[type === 'message.part.delta' ? 'debug' : 'info']('[SessionEventBroker] forward', traceOf(event));
  }
}

/** The ids with which an event can be followed from the server's log to a page's log, without its content. */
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
