import { type RefObject, useEffect, useState } from 'react';
import { dispatchWindowEvent } from '../base/window-events.ts';

/**
 * For a layer that is open while it is mounted: afterwards the focus goes back to where it was. When `leadsOn` is true at
 * the end, the layer has opened a session or a new task, and the composer gets the focus instead.
 */
export function useReturnFocus(leadsOn?: RefObject<boolean>): void {
  const [opener] = useState(document.activeElement);
  useEffect(
    () => () => {
      // A modal takes the focus back until it has been removed completely.
      if (leadsOn?.current) return void requestAnimationFrame(() => dispatchWindowEvent('composer:focus'));
      // Unless the action that closed the layer has put the focus somewhere else. It may also have scrolled to its result.
      if (!(opener instanceof HTMLElement) || document.activeElement !== document.body) return;
      opener.focus({ preventScroll: true });
    },
    [opener, leadsOn],
  );
}
