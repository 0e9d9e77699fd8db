/*
 * Builds a collapsible section on the browser's own `details` element, which holds the open state
 * itself, so React does not track it.
 */
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';

interface DisclosureProps {
  title: ReactNode;
  className?: string;
  /** The class of the title's line. */
  titleClassName?: string;
  children: ReactNode;
}

/** A collapsible section, closed at first. */
export function Disclosure({ title, className, titleClassName, children }: DisclosureProps) {
  // The children stay mounted while the section is closed, so fields inside keep their state.
  return (
    <details className={cn('group/disclosure', className)}>
      <summary className={cn('flex list-none items-center gap-2 rounded-6 text-row outline-offset-2', titleClassName)}>
        <ChevronRight size={14} className="shrink-0 text-ink-3 transition-transform group-open/disclosure:rotate-90" />
        <span className="min-w-0">{title}</span>
      </summary>
      {children}
    </details>
  );
}
