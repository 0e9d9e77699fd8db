import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';

/** A centred column that scrolls. The scroll bar lies over its margin, so the content does not move when it appears. */
export function ScrollingColumn({ className, children }: { className: string; children: ReactNode }) {
  return (
    <div className="@container h-full">
      <div className="h-full overflow-y-auto overflow-x-hidden">
        <div className="flex min-h-full w-[100cqw] flex-col">
          <div className={cn('mx-auto flex w-full flex-1 flex-col', className)}>{children}</div>
        </div>
      </div>
    </div>
  );
}
