import type { GlobalEventEnvelope } from '@velmor/shared/agent-server/event';

/** An event with everything that a reader may choose by. */
export interface SentEvent {
  /** Absent on events that concern the whole server. */
  workspaceID?: string;
  envelope: GlobalEventEnvelope;
}

export type EventListener = (event: SentEvent) => void;

/** Hands every event to everyone who listens, in the order in which they were sent. Keeps nothing. */
export class EventHub {
  private readonly listeners = new Set<EventListener>();

  /** The answer ends the subscription. */
  listen(listener: EventListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  send(event: SentEvent): void {
    for (const listener of this.listeners) listener(event);
  }
}
