/*
 * Puts a checkbox and its texts into one label, so that a click on the texts toggles it too. The
 * parent owns `checked` and learns the new value through `onChange`.
 */
import { type ReactNode, useId } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { TickBox } from '../../shell/kit/tick-box.tsx';

interface TickFieldProps {
  label: string;
  /**
   * Lies inside the label, so its text becomes part of the checkbox's accessible name.
   */
  description?: ReactNode;
  checked: boolean;
  disabled?: boolean;
  onChange(checked: boolean): void;
}

/** A checkbox whose whole line can be clicked. */
export function TickField({ label, description, checked, disabled = false, onChange }: TickFieldProps) {
  const id = useId();
  return (
    <label htmlFor={id} className={cn('flex min-w-0 gap-2 text-row', disabled && 'text-off')}>
      <TickBox
        id={id}
        className="mt-0.5"
        checked={checked}
        disabled={disabled}
        onChange={({ target }) => onChange(target.checked)}
      />
      <span className="min-w-0 wrap-anywhere">
        {label}
        {description && <span className={cn('block text-cap', !disabled && 'text-ink-3')}>{description}</span>}
      </span>
    </label>
  );
}
