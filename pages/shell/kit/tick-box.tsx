/*
 * Draws a checkbox as a native input without its own look, under an SVG tick that CSS alone shows
 * while the input is checked.
 */
import type { ComponentProps } from 'react';
import { cn } from '../base/class-names.ts';

const TICK = 'M3.5 8.2 6.7 11.4 12.6 5.2';

export function TickBox({ className, ...props }: ComponentProps<'input'>) {
  // The tick must stay after the input, because `peer-checked` only reaches later siblings. It
  // ignores the pointer, so clicks on it still reach the input.
  return (
    <span className={cn('relative inline-block size-4 shrink-0', className)}>
      <input
        type="checkbox"
        {...props}
        className="peer size-4 appearance-none rounded-4 border border-control transition-colors checked:border-accent checked:bg-accent"
      />
      <svg
        aria-hidden="true"
        viewBox="0 0 16 16"
        className="pointer-events-none absolute inset-0 hidden stroke-2 text-white peer-checked:block"
        fill="none"
        stroke="currentColor"
      >
        <path d={TICK} />
      </svg>
    </span>
  );
}
