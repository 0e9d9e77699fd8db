import type { Logger } from '../../core/base/host-logger.ts';
import type { EventDispatcher, HostEvent } from './event-dispatcher.ts';
import { GuardedEmitter } from './guarded-emitter.ts';

/** The base of the stores: listens to the agent's events while a server runs, and emits events of its own. */
export abstract class EventReader<Events extends Record<keyof Events, unknown[]>> extends GuardedEmitter<Events> {
  /** Its name in the log. */
  protected abstract readonly tag: string;
  private readonly listener = (event: HostEvent) => this.read(event);

  constructor(
    private readonly source: EventDispatcher,
    log: Logger,
  ) {
    super(log);
  }

  start(): void {
    this.source.on('event', this.listener);
    this.log.info(`[${this.tag}] start`);
  }

  stop(): void {
    this.source.off('event', this.listener);
    this.log.info(`[${this.tag}] stop (${this.summary()})`);
    this.forgetServer();
  }

  protected abstract read(event: HostEvent): void;

  /** The size of its content, for the log. */
  protected abstract summary(): string;

  /** Removes what ended with the server. */
  protected forgetServer(): void {}
}
