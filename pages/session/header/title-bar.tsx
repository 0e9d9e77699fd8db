import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isWindowsPlatform } from '../../shell/base/platform.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { useTitleBarInset } from '../../shell/state/title-bar-inset.ts';

/** The bar at the top of the session column, which is also the window's drag area. */
export function TitleBar({ className, children }: { className?: string; children: ReactNode }) {
  const { sideOpen, smallScreen } = useLayout();
  const inset = useTitleBarInset();
  return (
    <header
      className={cn(
        'relative flex h-14 shrink-0 items-center gap-2 px-5',
        !(smallScreen && sideOpen) && 'drag',
        inset,
        isWindowsPlatform && 'pr-29',
        className,
      )}
    >
      {children}
    </header>
  );
}
