interface Size {
  width: number;
  height: number;
}

interface PlacementOptions {
  /** Between the anchor and the menu. */
  gap?: number;
  /** Between the menu and the window's edges. */
  margin?: number;
  viewport?: Size;
}

/**
 * Where a menu goes, in the window's coordinates: below its anchor with the right edges aligned, above it when there is
 * no room below, and always inside the window.
 */
export function placeMenu(
  anchor: { top: number; bottom: number; right: number },
  menu: Size,
  { gap = 6, margin = 8, viewport = { width: window.innerWidth, height: window.innerHeight } }: PlacementOptions = {},
): { top: number; left: number } {
  const left = Math.max(margin, Math.min(anchor.right, viewport.width - margin) - menu.width);
  const lowest = viewport.height - margin - menu.height;
  const below = anchor.bottom + gap;
  if (below <= lowest) return { top: below, left };
  const above = anchor.top - gap - menu.height;
  return { top: above >= margin ? above : Math.max(margin, lowest), left };
}
