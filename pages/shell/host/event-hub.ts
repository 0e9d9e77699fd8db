import type { PageMessages } from '@velmor/shared/actions/host-actions';

type Listener<Params> = (params: Params) => unknown;

/**
 * Tells the page's views what happens: every message of the host arrives here under its action's name. A message may
 * have any number of listeners, which run one after another and may answer.
 */
export class EventHub<Events> {
  #listeners = new Map<string, Listener<never>[]>();

  on<Name extends keyof Events & string>(name: Name, listener: Listener<Events[Name]>): void {
    const listeners = this.#listeners.get(name);
    if (listeners) listeners.push(listener);
    else this.#listeners.set(name, [listener]);
  }

  off<Name extends keyof Events & string>(name: Name, listener: Listener<Events[Name]>): void {
    // A new list, because an `emit` that is still running iterates over the old one.
    const left = (this.#listeners.get(name) ?? []).filter((registered) => registered !== listener);
    if (left.length > 0) this.#listeners.set(name, left);
    else this.#listeners.delete(name);
  }

  once<Name extends keyof Events & string>(name: Name, listener: Listener<Events[Name]>): void {
    const wrapper: Listener<Events[Name]> = (params) => {
      this.off(name, wrapper);
      void listener(params);
    };
    this.on(name, wrapper);
  }

  /** Resolves to the listeners' answers in order, or to undefined without listeners. Rejects with the first failure. */
  async emit<Name extends keyof Events & string>(name: Name, params: Events[Name]): Promise<unknown[] | undefined> {
    const listeners = this.#listeners.get(name) as Listener<Events[Name]>[] | undefined;
    if (!listeners) return undefined;
    const answers: unknown[] = [];
    for (const listener of listeners) answers.push(await listener(params));
    return answers;
  }
}

/** What travels over the page's hub: the host's messages, the page-wide spinner, and a change of the user. */
export interface PageEvents extends PageMessages {
  /** Another user has signed in than the last one. What that one was writing has to go. */
  otherUserSignedIn: undefined;
  showLoading: { msg: string };
  hideLoading: undefined;
}

export const eventHub = new EventHub<PageEvents>();

/** The same hub for the two ends of the channel, which pass a message on without knowing its name. */
export const untypedHub = eventHub as EventHub<object> as EventHub<Record<string, unknown>>;
