import { useEffect, useEffectEvent } from 'react';
import { onWindowEvent, type WindowEventListener, type WindowEventName } from './window-events.ts';

/** Listens while the view is mounted. The listener always sees the latest render's values. */
export function useWindowEvent<Name extends WindowEventName>(name: Name, listener: WindowEventListener<Name>): void {
  const hear = useEffectEvent(listener);
  useEffect(() => onWindowEvent(name, (detail) => hear(detail)), [name]);
}
