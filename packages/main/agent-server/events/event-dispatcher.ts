import { fieldsOf } from '@velmor/shared/is-record';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import type { GlobalSSE, StreamEnvelope } from './global-sse.ts';
import { GuardedEmitter } from './guarded-emitter.ts';

/** An event with the fields that every store needs. A missing text is "". */
export interface HostEvent {
  type: string;
  sessionID: string;
  /** The session that the user sees: for a sub-agent, the one at the top of its parents. */
  rootSessionID: string;
  /** The workspace folder. */
  directory: string;
  requestID: string;
  properties: Record<string, unknown>;
  envelope: StreamEnvelope;
}

const KEEP_ALIVE = new Set(['server.heartbeat', 'server.connected']);

/**
 * Passes each event to the stores. It remembers folder and parent of each session, because not every event names them.
 */
export class EventDispatcher extends GuardedEmitter<{ event: [HostEvent] }> {
  private readonly folders = new Map<string, string>();
  private readonly parents = new Map<string, string>();
  private passed = 0;
  private dropped = 0;

  constructor(
    private readonly stream: Pick<GlobalSSE, 'on' | 'off'>,
    log: Logger,
  ) {
    super(log);
  }

  start(): void {
    this.stream.on('event', this.dispatch);
    this.log.info('[EventDispatcher] start');
  }

  stop(): void {
    this.stream.off('event', this.dispatch);
    this.log.info(`[EventDispatcher] stop (passed=${this.passed}, dropped=${this.dropped})`);
    this.passed = 0;
    this.dropped = 0;
    this.folders.clear();
    this.parents.clear();
  }

  private readonly dispatch = (envelope: StreamEnvelope): void => {
    const type = firstText(envelope.payload.type);
    if (KEEP_ALIVE.has(type)) {
      this.dropped += 1;
      return;
    }
    this.passed += 1;
    const event = this.read(type, envelope);
    this.emit('event', event);
    if (type === 'session.deleted') {
      this.folders.delete(event.sessionID);
      this.parents.delete(event.sessionID);
    }
  };

  private read(type: string, envelope: StreamEnvelope): HostEvent {
    const properties = fieldsOf(envelope.payload.properties);
    const info = fieldsOf(properties.info);
    // In other events "id" and "parentID" name a request or a message.
    const session = type.startsWith('session.') ? { ...info, ...properties } : {};
    const sessionID = firstText(properties.sessionID, info.sessionID, fieldsOf(properties.part).sessionID, session.id);
    const directory = firstText(properties.directory, info.directory, envelope.directory, this.folders.get(sessionID));
    const parentID = firstText(session.parentID);
    if (sessionID && directory) this.folders.set(sessionID, directory);
    if (sessionID && parentID) this.parents.set(sessionID, parentID);

    const requestID = firstText(properties.requestID, properties.id);
    return { type, sessionID, rootSessionID: this.rootOf(sessionID), directory, requestID, properties, envelope };
  }

  private rootOf(sessionID: string): string {
    const seen = new Set<string>();
    let current = sessionID;
    while (!seen.has(current)) {
      seen.add(current);
      current = this.parents.get(current) ?? current;
    }
    return current;
  }
}
