import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';

/** One bordered box. Its children are its rows. */
export function SettingsCard({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div className={cn('divide-y divide-line rounded-12 border border-line dark:bg-surface-2', className)}>
      {children}
    </div>
  );
}

/** A label and, at the right end, its control. In a narrow window the control moves below the label. */
export function SettingsRow({ label, children }: { label: ReactNode; children?: ReactNode }) {
  return (
    <div className="flex min-h-13 flex-wrap items-center justify-between gap-x-4 gap-y-2 px-4 py-3">
      <div className="min-w-0">{label}</div>
      {children}
    </div>
  );
}

interface FieldProps {
  label: string;
  htmlFor: string;
  /** Marks the label with an asterisk. */
  required?: boolean;
  children: ReactNode;
}

/** A form's field under its label. */
export function Field({ label, htmlFor, required = false, children }: FieldProps) {
  return (
    <div className="mt-4">
      <label htmlFor={htmlFor} className="mb-1.5 block text-ink-2 text-row">
        {label}
        {required && (
          <span aria-hidden="true" className="ml-0.5 text-bad">
            *
          </span>
        )}
      </label>
      {children}
    </div>
  );
}
