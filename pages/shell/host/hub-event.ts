import { useEffect, useEffectEvent } from 'react';
import { eventHub, type PageEvents } from './event-hub.ts';

/** Listens on the page's hub for as long as the view lives. */
export function useHubEvent<Name extends keyof PageEvents>(name: Name, listener: (params: PageEvents[Name]) => void) {
  const hear = useEffectEvent(listener);
  useEffect(() => {
    const pass = (params: PageEvents[Name]) => hear(params);
    eventHub.on(name, pass);
    return () => eventHub.off(name, pass);
  }, [name]);
}

/**
 * Called when the user signs out or the cloud ends the session. Use it to clear the user's data, except for what the
 * user was writing.
 */
export function useSignOut(forget: () => void): void {
  useHubEvent('auth:loggedOut', forget);
  useHubEvent('auth:sessionExpired', forget);
}
