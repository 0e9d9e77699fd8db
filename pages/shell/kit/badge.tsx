/*
 * Renders a label as a rounded pill whose colours come from `tone`, a key of `TONES`; text too
 * long for its space is cut with an ellipsis.
 */
import type { ReactNode } from 'react';
import { cn } from '../base/class-names.ts';

const TONES = {
  neutral: 'bg-surface-3 text-ink-2',
  dimmed: 'text-ink-3 line-through',
  accent: 'bg-accent-soft text-accent-ink',
  ok: 'bg-ok-soft text-ok',
  warn: 'bg-warn-soft text-warn',
  bad: 'bg-bad-soft text-bad',
};

export function Badge({ tone, children }: { tone: keyof typeof TONES; children: ReactNode }) {
  return <span className={cn('block truncate rounded-full px-2 py-0.5 text-cap', TONES[tone])}>{children}</span>;
}
