import type { ServiceInfo } from '@velmor/shared/actions/halden';
import type { Logger } from '../../core/base/host-logger.ts';

/** Something that lives as long as the agent server does. The pages hear of a server when its listeners are ready. */
export interface LifecycleListener {
  onStart?(info: ServiceInfo): unknown;
  /** Another process answers now, at the same address and with the same tokens. */
  onReplaced?(): unknown;
  onStop?(): void;
}

/** Calls the listeners in the order in which they were added. One that fails does not keep the others from hearing. */
export class ServiceBus {
  private readonly listeners = new Set<LifecycleListener>();

  constructor(private readonly log: Logger) {}

  add(listener: LifecycleListener): void {
    this.listeners.add(listener);
  }

  emitStart(info: ServiceInfo): Promise<void> {
    return this.emit('onStart', (listener) => listener.onStart?.(info));
  }

  emitReplaced(): Promise<void> {
    return this.emit('onReplaced', (listener) => listener.onReplaced?.());
  }

  emitStop(): void {
    void this.emit('onStop', (listener) => listener.onStop?.());
  }

  private async emit(name: keyof LifecycleListener, call: (listener: LifecycleListener) => unknown): Promise<void> {
    await Promise.all(
      [...this.listeners].map(async (listener) => {
        try {
          await call(listener);
        } catch (error) {
          this.log.warn(`[ServiceBus] lifecycle ${name} failed:`, error);
        }
      }),
    );
  }
}
