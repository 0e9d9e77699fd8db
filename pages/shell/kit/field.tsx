/*
 * Stacks a label, a control and an optional hint, and ties the label to the control through a
 * generated id, which the caller's function must put on the control it draws.
 */
import { type ReactNode, useId } from 'react';
import { cn } from '../base/class-names.ts';

interface FieldProps {
  label: string;
  hint?: string;
  className?: string;
  /** Draws the control, which takes this id. */
  children(id: string): ReactNode;
}

/** A control under its label. */
export function Field({ label, hint, className, children }: FieldProps) {
  const id = useId();
  return (
    <div className={cn('min-w-0', className)}>
      <label htmlFor={id} className="mb-1.5 block text-ink-2 text-row wrap-anywhere">
        {label}
      </label>
      {children(id)}
      {hint && <p className="mt-1 text-cap text-ink-3">{hint}</p>}
    </div>
  );
}
