import { useEffect, useEffectEvent, useRef, useState } from 'react';

/** The kit's popups over a page, which it closes itself. */
export const KIT_LAYER = '[role="dialog"], [role="menu"], [aria-haspopup][aria-expanded="true"]';

interface Layer {
  /** False for a panel beside which the user goes on writing. */
  coversPage: boolean;
}

interface OpenLayer extends Layer {
  /** Counts all layers in the order in which they were opened. */
  number: number;
  /** Only a dialog of the kit has it. */
  closeDialog?: () => void;
}

/** The layers that are open, the topmost last. */
const openLayers: OpenLayer[] = [];
let lastNumber = 0;

/**
 * When the program is shown again after a sign-in, React runs the effects of all views once more, those of inner and
 * earlier views first. So the order of these calls does not tell which layer is on top.
 */
function addLayer(layer: OpenLayer): void {
  openLayers.push(layer);
  openLayers.sort((a, b) => a.number - b.number);
}

/** Call when the kit closes a dialog on Escape: after such a sign-in, it takes a lower dialog for the topmost one. */
export function closeTopDialog(): void {
  openLayers.findLast(({ closeDialog }) => closeDialog)?.closeDialog?.();
}

/** Whether Escape belongs to one of our layers at the moment. */
export function hasOpenLayer(): boolean {
  return openLayers.length > 0;
}

/** Whether one of our layers keeps the user from the page's composer. */
export function isPageCovered(): boolean {
  return openLayers.some(({ coversPage }) => coversPage);
}

/**
 * Belongs into a dialog of the kit, which closes itself: as long as it is open, Escape closes nothing below it.
 * @param onEscape Closes the dialog.
 */
export function DialogLayer({ onEscape }: { onEscape?: () => void }): null {
  const [number] = useState(() => ++lastNumber);
  const close = useEffectEvent(() => onEscape?.());
  useEffect(() => {
    const layer = { coversPage: true, number, closeDialog: () => close() };
    addLayer(layer);
    // The key that closes the dialog still has to reach the view below, which must not react to it.
    return () => void setTimeout(() => openLayers.splice(openLayers.indexOf(layer), 1));
  }, [number]);
  return null;
}

/** Closes a view on Escape, but only while nothing covers it. */
export function useEscape(open: boolean, onEscape: () => void, { coversPage }: Layer = { coversPage: true }): void {
  const close = useEffectEvent(onEscape);
  /** 0 while the layer is closed. */
  const number = useRef(0);

  useEffect(() => {
    if (!open) {
      number.current = 0;
      return;
    }
    number.current ||= ++lastNumber;
    const layer = { coversPage, number: number.current };
    const hear = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented || openLayers.at(-1) !== layer) return;
      if (event.target instanceof Element && event.target.closest(KIT_LAYER)) return;
      event.preventDefault();
      close();
    };
    addLayer(layer);
    window.addEventListener('keydown', hear);
    return () => {
      openLayers.splice(openLayers.indexOf(layer), 1);
      window.removeEventListener('keydown', hear);
    };
  }, [open, coversPage]);
}
