export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Bounds {
  left: number;
  top: number;
  right: number;
  bottom: number;
  width: number;
  height: number;
}

export const TITLE_BAR_HEIGHT = 32;
export const INITIAL_FLOATING_RECT: Rect = { x: 0, y: 0, width: 480, height: 360 };
const ASPECT_RATIO = 4 / 3;

/** Moves a rectangle into the bounds and gives it the ratio. It may shrink, but never grows. */
export function clampFloatingRect(rect: Rect, bounds: Bounds, ratio = ASPECT_RATIO): Rect {
  const shape = Number.isFinite(ratio) && ratio > 0 ? ratio : ASPECT_RATIO;
  const limited = (wanted: number, available: number) => Math.max(1, Math.min(wanted, available));
  const width = Math.min(
    limited(finiteOr(rect.width, INITIAL_FLOATING_RECT.width), bounds.width),
    limited(finiteOr(rect.height, INITIAL_FLOATING_RECT.height), bounds.height) * shape,
  );
  const height = width / shape;
  return {
    x: between(finiteOr(rect.x, bounds.left), bounds.left, bounds.right - width),
    y: between(finiteOr(rect.y, bounds.top), bounds.top, bounds.bottom - height),
    width,
    height,
  };
}

/** In the bottom right corner. */
export function defaultFloatingRect(bounds: Bounds, margin = 16): Rect {
  const width = between(bounds.width, 1, INITIAL_FLOATING_RECT.width);
  const height = between(bounds.height, 1, INITIAL_FLOATING_RECT.height);
  const corner = { x: bounds.right - width - margin, y: bounds.bottom - height - margin };
  return clampFloatingRect({ ...corner, width, height }, bounds);
}

/** The part of the floating window that shows the page. */
export function belowTitleBar(rect: Rect): Rect {
  return { ...rect, y: rect.y + TITLE_BAR_HEIGHT, height: Math.max(1, rect.height - TITLE_BAR_HEIGHT) };
}

/** Where the floating window may lie, relative to `outer`: in the session area, below its header. */
export function floatingBounds(area: Element, outer: Element): Bounds {
  const box = area.getBoundingClientRect();
  const origin = outer.getBoundingClientRect();
  const headerBottom = area.firstElementChild?.getBoundingClientRect().bottom ?? box.top;
  const [left, right] = [box.left - origin.left, box.right - origin.left];
  const [top, bottom] = [Math.max(box.top, headerBottom) - origin.top, box.bottom - origin.top];
  return { left, top, right, bottom, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
}

/** The part of `slot` that lies in `outer`, relative to it. Null when it has no area. */
export function slotRect(slot: Element, outer: Element): Rect | null {
  const box = slot.getBoundingClientRect();
  const origin = outer.getBoundingClientRect();
  const x = between(box.left - origin.left, 0, origin.width);
  const y = between(box.top - origin.top, 0, origin.height);
  const width = Math.min(box.width, origin.width - x);
  const height = Math.min(box.height, origin.height - y);
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

/** Keeps the old object for an equal rectangle, so that views are not drawn again. */
export function keepIfEqual(old: Rect | null, next: Rect): Rect {
  return old?.x === next.x && old.y === next.y && old.width === next.width && old.height === next.height ? old : next;
}

export function positionOf({ x, y, width, height }: Rect) {
  return { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` };
}

function finiteOr(value: number, fallback: number): number {
  return Number.isFinite(value) ? value : fallback;
}

function between(value: number, least: number, most: number): number {
  return Math.max(least, Math.min(value, most));
}
