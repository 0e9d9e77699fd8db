import type { ServiceInfo } from '@velmor/shared/actions/halden';
import type { Logger } from '../../core/base/host-logger.ts';

/** Listens to starts and stops of the agent server. A returned promise is not awaited. */
export interface LifecycleListener {
  onStart?(info: ServiceInfo): unknown;
  /** The server's process is about to be replaced. Until `onReplaced`, another program may answer at its address. */
  onReplacing?(): unknown;
  /** The new process runs at the same address. The `ServiceInfo` of `onStart` now has its tokens. */
  onReplaced?(): unknown;
  onStop?(): unknown;
}

/** Calls the listeners in the order in which they were added. A failure is logged and does not affect the others. */
export class ServiceBus {
  private readonly listeners = new Set<LifecycleListener>();

  constructor(private readonly log: Logger) {}

  /** @param running The running server, if any. The listener gets its start at once. */
  addListener(listener: LifecycleListener, running: ServiceInfo | null): void {
    this.listeners.add(listener);
    if (running) void this.call('onStart', () => listener.onStart?.(running));
  }

  removeListener(listener: LifecycleListener): void {
    this.listeners.delete(listener);
  }

  emitStart(info: ServiceInfo): void {
    for (const listener of [...this.listeners]) void this.call('onStart', () => listener.onStart?.(info));
  }

  emitReplacing(): void {
    for (const listener of [...this.listeners]) void this.call('onReplacing', () => listener.onReplacing?.());
  }

  emitReplaced(): void {
    for (const listener of [...this.listeners]) void this.call('onReplaced', () => listener.onReplaced?.());
  }

  emitStop(): void {
    for (const listener of [...this.listeners]) void this.call('onStop', () => listener.onStop?.());
  }

  private async call(name: keyof LifecycleListener, run: () => unknown): Promise<void> {
    try {
      await run();
    } catch (error) {
      this.log.warn(`[ServiceBus] lifecycle ${name} failed:`, error);
    }
  }
}
