import { EventEmitter } from 'node:events';
import type { Logger } from '../../core/base/host-logger.ts';

/** An emitter whose listeners are independent: an error in one is logged, and the others still get the event. */
export class GuardedEmitter<Events extends Record<keyof Events, unknown[]>> extends EventEmitter<Events> {
  constructor(protected readonly log: Logger) {
    super();
    const emit = (name: string, ...values: unknown[]): boolean => {
      const listeners = EventEmitter.prototype.rawListeners.call(this, name);
      for (const listener of listeners) {
        try {
          listener.apply(this, values);
        } catch (error) {
          log.error(`[AgentEvents] a listener of "${name}" failed:`, error);
        }
      }
      return listeners.length > 0;
    };
    this.emit = emit as EventEmitter<Events>['emit'];
  }
}
