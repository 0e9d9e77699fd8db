import { isMacPlatform } from '../base/platform.ts';
import { useLayout } from './layout-state.tsx';

/**
 * The class for a bar at the top left of the content. While the sidebar is closed, it leaves room for what the frame
 * lays over the bar: the system's window buttons, and the button that opens the sidebar.
 */
export function useTitleBarInset(): string | undefined {
  if (useLayout().sideOpen) return undefined;
  return isMacPlatform ? 'pl-[calc(5.5rem/var(--velmor-zoom-ratio,1)+2.75rem)]' : 'pl-13';
}
