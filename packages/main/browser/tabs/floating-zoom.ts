import type { Rectangle } from '@velmor/desktop-shell';

const DESKTOP_PAGE = { width: 1280, height: 720 };
const MIN_ZOOM = 0.25;

/** The factor that shrinks a desktop page into the floating preview. */
export function floatingZoomOf({ width, height }: Rectangle): number {
  const factor = Math.min(width / DESKTOP_PAGE.width, height / DESKTOP_PAGE.height);
  return Number.isFinite(factor) ? Math.max(MIN_ZOOM, Math.min(1, factor)) : 1;
}
