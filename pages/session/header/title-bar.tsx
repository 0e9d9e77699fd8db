import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isMacPlatform, isWindowsPlatform } from '../../shell/base/platform.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';

/**
 * The bar at the top of the session column, which is also the window's drag area. It leaves room for what the frame
 * lays over it: the system's window buttons, and the button that opens the closed sidebar.
 */
export function TitleBar({ className, children }: { className?: string; children: ReactNode }) {
  const { sideOpen, smallScreen } = useLayout();
  const sideClosedInset = isMacPlatform ? 'pl-[calc(5.5rem/var(--velmor-zoom-ratio,1)+2.75rem)]' : 'pl-13';
  return (
    <header
      className={cn(
        'relative flex h-14 shrink-0 items-center gap-2 px-5',
        !(smallScreen && sideOpen) && 'drag',
        !sideOpen && sideClosedInset,
        isWindowsPlatform && 'pr-29',
        className,
      )}
    >
      {children}
    </header>
  );
}
