/*
 * Ties a label to the control that `children` renders, through a generated id.
 */
import { type ReactNode, useId } from 'react';

interface FieldProps {
  label: string;
  hint?: string;
  /**
   * Must put `id` on the control, or the label will not name it.
   */
  children(id: string): ReactNode;
}

/** A control under its label. */
export function Field({ label, hint, children }: FieldProps) {
  const id = useId();
  return (
    <div className="min-w-0">
      <label htmlFor={id} className="mb-1.5 block text-ink-2 text-row">
        {label}
      </label>
      {children(id)}
      {hint && <p className="mt-1 text-cap text-ink-3">{hint}</p>}
    </div>
  );
}
