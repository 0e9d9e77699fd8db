import { useEffect, useEffectEvent } from 'react';

/** The kit's popups over a page, which it closes itself. */
export const KIT_LAYER = '[role="dialog"], [role="menu"], [aria-haspopup][aria-expanded="true"]';

/** The layers that are open, the topmost last. */
const openLayers: object[] = [];

/** Whether Escape belongs to one of our layers at the moment. */
export function hasOpenLayer(): boolean {
  return openLayers.length > 0;
}

/** Belongs into a dialog of the kit, which closes itself: as long as it is open, Escape closes nothing below it. */
export function DialogLayer(): null {
  useEffect(() => {
    const layer = {};
    openLayers.push(layer);
    // The key that closes the dialog still has to reach the view below, which must not react to it.
    return () => void setTimeout(() => openLayers.splice(openLayers.indexOf(layer), 1));
  }, []);
  return null;
}

/** Closes a view on Escape, but only while nothing covers it. */
export function useEscape(open: boolean, onEscape: () => void): void {
  const close = useEffectEvent(onEscape);

  useEffect(() => {
    if (!open) return;
    const hear = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented || openLayers.at(-1) !== hear) return;
      if (event.target instanceof Element && event.target.closest(KIT_LAYER)) return;
      event.preventDefault();
      close();
    };
    openLayers.push(hear);
    window.addEventListener('keydown', hear);
    return () => {
      openLayers.splice(openLayers.indexOf(hear), 1);
      window.removeEventListener('keydown', hear);
    };
  }, [open]);
}
