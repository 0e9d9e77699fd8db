import { useEffect, useEffectEvent } from 'react';

/** The kit's popups over a page, which it closes itself. */
export const KIT_LAYER = '[role="dialog"], [role="menu"], [aria-haspopup][aria-expanded="true"]';

interface Layer {
  /** False for a panel beside which the user goes on writing. */
  coversPage: boolean;
}

/** The layers that are open, the topmost last. */
const openLayers: Layer[] = [];

/** Whether Escape belongs to one of our layers at the moment. */
export function hasOpenLayer(): boolean {
  return openLayers.length > 0;
}

/** Whether one of our layers keeps the user from the page's composer. */
export function isPageCovered(): boolean {
  return openLayers.some(({ coversPage }) => coversPage);
}

/** Belongs into a dialog of the kit, which closes itself: as long as it is open, Escape closes nothing below it. */
export function DialogLayer(): null {
  useEffect(() => {
    const layer = { coversPage: true };
    openLayers.push(layer);
    // The key that closes the dialog still has to reach the view below, which must not react to it.
    return () => void setTimeout(() => openLayers.splice(openLayers.indexOf(layer), 1));
  }, []);
  return null;
}

/** Closes a view on Escape, but only while nothing covers it. */
export function useEscape(open: boolean, onEscape: () => void, { coversPage }: Layer = { coversPage: true }): void {
  const close = useEffectEvent(onEscape);

  useEffect(() => {
    if (!open) return;
    const layer = { coversPage };
    const hear = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented || openLayers.at(-1) !== layer) return;
      if (event.target instanceof Element && event.target.closest(KIT_LAYER)) return;
      event.preventDefault();
      close();
    };
    openLayers.push(layer);
    window.addEventListener('keydown', hear);
    return () => {
      openLayers.splice(openLayers.indexOf(layer), 1);
      window.removeEventListener('keydown', hear);
    };
  }, [open, coversPage]);
}
