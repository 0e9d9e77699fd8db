import type { PanelScope } from '../panel-scope.ts';
import { callQuietly } from './quiet-call.ts';

/** Tells the host where in the window the browser is shown. */
export function reportBounds(area: Element | null, scope: PanelScope): void {
  const box = area?.getBoundingClientRect();
  if (!box || box.width <= 0 || box.height <= 0) return;
  const [x, y, width, height] = [box.x, box.y, box.width, box.height].map(Math.round);
  void callQuietly('browser:setBounds', { x, y, width, height, ...scope });
}
