import type { KeyInput, ShellWindow } from '@velmor/desktop-shell';
import type { ZoomFactors } from '@velmor/shared/actions/window';
import { sendToPage } from '../channel/page-addressing.ts';

export type ZoomCommand = 'in' | 'out' | 'reset';

/** The sizes in which the interface can be shown. */
const zoomSteps: readonly number[] = [0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.65, 1.8, 2, 2.25];

/** Beyond this the shell's zoom leaves the layout too little room, so the page enlarges its own content instead. */
const MAX_PAGE_ZOOM = 1.5;

/** The last step of each window. It cannot be read from the page, whose own zoom ends at `MAX_PAGE_ZOOM`. */
const chosenSteps = new WeakMap<ShellWindow, number>();

/** Between two steps equally near, the lower one. */
export function nearestZoomStep(zoom: number): number {
  if (!Number.isFinite(zoom)) return 1;
  return zoomSteps.reduce((best, step) => (Math.abs(step - zoom) < Math.abs(best - zoom) ? step : best));
}

export function zoomFactorsOf(step: number): ZoomFactors {
  const factor = Math.min(step, MAX_PAGE_ZOOM);
  return { factor, contentFactor: step / factor, effectiveFactor: step };
}

/** Shows a window in the stored zoom; again after every load, since a navigation forgets the page's zoom. */
export function applyStoredZoom(window: ShellWindow, storedZoom: number): void {
  const step = nearestZoomStep(storedZoom);
  chosenSteps.set(window, step);
  window.page.setZoomFactor(zoomFactorsOf(step).factor);
}

/** Changes a window's zoom by one step and informs its page. Returns the new step, or nothing without a window. */
export function stepZoom(
  window: ShellWindow | null,
  command: ZoomCommand,
  persist: (step: number) => void,
): number | undefined {
  if (!window || window.isDestroyed()) return undefined;
  const current = chosenSteps.get(window) ?? nearestZoomStep(window.page.getZoomFactor());
  const target = stepAfter(current, command);
  if (target === current) return current;

  const factors = zoomFactorsOf(target);
  window.page.setZoomFactor(factors.factor);
  chosenSteps.set(window, target);
  sendToPage(window.page, 'window:zoomFactorChanged', factors);
  persist(target);
  return target;
}

/** The zoom command of a key, or nothing when the page should get the key. */
export function zoomCommandOf(
  key: Pick<KeyInput, 'key' | 'control' | 'meta' | 'alt'>,
  platform: NodeJS.Platform,
): ZoomCommand | undefined {
  const held = key.control || (platform === 'darwin' && key.meta);
  if (!held || key.alt) return undefined;
  // The keys of the number pad have the same names.
  if (key.key === '+' || key.key === '=') return 'in';
  if (key.key === '-' || key.key === '_') return 'out';
  return key.key === '0' ? 'reset' : undefined;
}

function stepAfter(current: number, command: ZoomCommand): number {
  if (command === 'reset') return 1;
  const index = zoomSteps.indexOf(current) + (command === 'in' ? 1 : -1);
  return zoomSteps[index] ?? current;
}
