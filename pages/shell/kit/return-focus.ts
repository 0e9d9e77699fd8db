import { type RefObject, useEffect, useState } from 'react';

/**
 * For a layer that is open while it is mounted: afterwards the focus goes back to where it was. `leadsOn` tells at the end
 * whether the layer has opened a view that takes the focus itself.
 */
export function useReturnFocus(leadsOn?: RefObject<boolean>): void {
  const [opener] = useState(document.activeElement);
  useEffect(
    () => () => {
      if (leadsOn?.current) return;
      // Unless the action that closed the layer has put the focus somewhere else. It may also have scrolled to its result.
      if (!(opener instanceof HTMLElement) || document.activeElement !== document.body) return;
      opener.focus({ preventScroll: true });
    },
    [opener, leadsOn],
  );
}
