/*
 * Draws a message box whose border, background and text colours follow its tone.
 */
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';

const TONES = {
  ok: 'border-ok-line bg-ok-soft text-ok',
  warn: 'border-warn-line bg-warn-soft text-warn',
  bad: 'border-bad-line bg-bad-soft text-bad',
};

/** A message in a box. Renders nothing for a blank message. */
export function Notice({ tone, children }: { tone: keyof typeof TONES; children: ReactNode }) {
  // Trimming applies to strings alone, so an element passed as children gets a box even if it
  // renders nothing.
  if (!children || (typeof children === 'string' && children.trim() === '')) return null;
  return <div className={cn('rounded-8 border px-3 py-2 text-row wrap-anywhere', TONES[tone])}>{children}</div>;
}
