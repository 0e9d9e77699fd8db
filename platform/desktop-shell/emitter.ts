import type { EventSource, Preventable, Unsubscribe } from './shell.ts';

/** The shell's side of an `EventSource`. */
export class Emitter<Events> implements EventSource<Events> {
  private readonly listeners = new Map<keyof Events, Set<{ listener: (event: never) => void }>>();

  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name]) => void): Unsubscribe {
    const subscriptions = this.listeners.get(name) ?? new Set();
    // Wrapped, so that one function can be added twice and each of its subscriptions ends alone.
    const subscription = { listener };
    this.listeners.set(name, subscriptions.add(subscription));
    return () => void subscriptions.delete(subscription);
  }

  /** Returns whether anybody listens. */
  protected emit<Name extends keyof Events>(
    name: Name,
    ...[event]: Events[Name] extends undefined ? [] : [Events[Name]]
  ): boolean {
    const subscriptions = [...(this.listeners.get(name) ?? [])];
    for (const { listener } of subscriptions) guarded(() => listener(event as never));
    return subscriptions.length > 0;
  }
}

export class PreventableEvent implements Preventable {
  defaultPrevented = false;

  preventDefault(): void {
    this.defaultPrevented = true;
  }
}

/** An exception in a listener is reported, but the listeners after it must still be called. */
export function guarded(call: () => void): void {
  try {
    call();
  } catch (error) {
    process.nextTick(() => {
      throw error;
    });
  }
}
