import type { ReactNode } from 'react';
import { cn } from '../base/class-names.ts';

interface ScrollingColumnProps {
  className: string;
  scrollAreaClassName?: string;
  children: ReactNode;
}

/** A centred column that scrolls. The scroll bar lies over its margin, so the content does not move when it appears. */
export function ScrollingColumn({ className, scrollAreaClassName, children }: ScrollingColumnProps) {
  return (
    <div className="@container h-full">
      <div className={cn('h-full overflow-y-auto overflow-x-hidden', scrollAreaClassName)}>
        <div className="flex min-h-full w-[100cqw] flex-col">
          <div className={cn('mx-auto flex w-full flex-1 flex-col', className)}>{children}</div>
        </div>
      </div>
    </div>
  );
}
