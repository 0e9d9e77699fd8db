import type { ReactNode } from 'react';

/** A line at the foot of a preview that says what it leaves out, or sums it up. */
export function PreviewNotice({ children }: { children: ReactNode }) {
  return <p className="shrink-0 border-line border-t bg-surface-2 px-4 py-1.5 text-cap text-ink-3">{children}</p>;
}
