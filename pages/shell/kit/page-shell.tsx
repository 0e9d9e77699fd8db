/*
 * Lays out a full-height page as a bar of fixed height, with the description and the caller's
 * actions, above a ScrollingColumn that takes the remaining height.
 */
import type { ReactNode } from 'react';
import { cn } from '../base/class-names.ts';
import { ScrollingColumn } from './scrolling-column.tsx';

interface PageShellProps {
  description?: string;
  actions?: ReactNode;
  className?: string;
  /**
   * Goes to the element that scrolls, while `className` goes to the outermost frame.
   */
  scrollAreaClassName?: string;
  children: ReactNode;
}

/**
 * Shared by the bar and the scrolled content, so that their edges line up at every width.
 */
const COLUMN = 'mx-auto w-full max-w-4xl px-4 sm:px-6.5';

/** The frame of a settings or extensions page: a description and buttons above a scrolling column. */
export function PageShell({ description, actions, className, scrollAreaClassName, children }: PageShellProps) {
  return (
    <div className={cn('flex h-full flex-col', className)}>
      <div className={cn(COLUMN, 'flex h-15 shrink-0 items-center gap-2')}>
        <p title={description} className="min-w-0 flex-1 truncate text-ink-3 text-row">
          {description}
        </p>
        {actions}
      </div>
      <div className="min-h-0 flex-1">
        <ScrollingColumn className={cn(COLUMN, 'grid grid-cols-1 pb-6')} scrollAreaClassName={scrollAreaClassName}>
          {children}
        </ScrollingColumn>
      </div>
    </div>
  );
}
