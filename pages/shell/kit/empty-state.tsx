import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../base/class-names.ts';

interface EmptyStateProps {
  icon: LucideIcon;
  title: string;
  description?: string;
  /** The area is empty because something went wrong. */
  failed?: boolean;
  /** At most one button. */
  children?: ReactNode;
}

/** A message in the middle of an area that has nothing to show. */
export function EmptyState({ icon: Icon, title, description, failed = false, children }: EmptyStateProps) {
  return (
    <div
      role={failed ? 'alert' : undefined}
      className="flex h-full flex-col items-center justify-center-safe overflow-y-auto p-6 text-center"
    >
      <div
        className={cn(
          'grid size-10 shrink-0 place-items-center rounded-full',
          failed ? 'bg-bad-soft text-bad' : 'bg-surface-3 text-ink-3',
        )}
      >
        <Icon size={20} />
      </div>
      <h2 className="mt-3 font-medium text-ui">{title}</h2>
      {description && (
        <p className={cn('mt-1 max-w-md text-ink-3 text-row wrap-anywhere', failed && 'select-text')}>{description}</p>
      )}
      <div className="mt-3 empty:hidden">{children}</div>
    </div>
  );
}
