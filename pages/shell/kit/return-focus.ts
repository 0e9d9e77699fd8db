import { useEffect, useState } from 'react';

/** For a layer that is open while it is mounted: afterwards the focus goes back to where it was. */
export function useReturnFocus(): void {
  const [opener] = useState(document.activeElement);
  useEffect(
    () => () => {
      // Unless the action that closed the layer has put the focus somewhere else. It may also have scrolled to its result.
      if (!(opener instanceof HTMLElement) || document.activeElement !== document.body) return;
      opener.focus({ preventScroll: true });
    },
    [opener],
  );
}
