import type { ReactNode } from 'react';
import { cn } from '../base/class-names.ts';
import { isWindowsPlatform } from '../base/platform.ts';
import { useLayout } from './layout-state.tsx';
import { useTitleBarInset } from './title-bar-inset.ts';

/** The bar at the top of a column or a full page, which is also the window's drag area. */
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
