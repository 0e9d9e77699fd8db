/*
 * Shows its children as an alert, which screen readers announce, with line breaks kept and the
 * text open to selection.
 */
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';

/** An error that stays on the page. */
export function ErrorLine({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <p
      role="alert"
      className={cn('select-text whitespace-pre-line bg-bad-soft px-4 py-2 text-bad text-row wrap-anywhere', className)}
    >
      {children}
    </p>
  );
}
