import { ChevronRight } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../../shell/base/class-names.ts';

/** Points right while closed and down while open. */
export function Chevron({ open, className }: { open: boolean; className?: string }) {
  return (
    <ChevronRight
      size={14}
      className={cn('shrink-0 text-ink-3 motion-safe:transition-transform', open && 'rotate-90', className)}
    />
  );
}

/** The header row of a box that opens and closes: its content, and a chevron at the far right. */
export function BoxHeader({ open, className, children, ...props }: ComponentProps<'button'> & { open: boolean }) {
  return (
    <button
      type="button"
      aria-expanded={open}
      {...props}
      className={cn(
        'flex h-8.5 w-full shrink-0 items-center gap-2 px-3 text-left text-row -outline-offset-2 transition-colors hover:bg-hover',
        className,
      )}
    >
      {children}
      <Chevron open={open} className="ml-auto" />
    </button>
  );
}
