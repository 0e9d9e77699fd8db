import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';

const TONES = { bad: 'bg-bad-soft text-bad', warn: 'bg-warn-soft text-warn' };

interface NoticeProps {
  tone: keyof typeof TONES;
  /** Shown at the end of the line, such as a retry button. */
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

/** A message that stays on the page. */
export function Notice({ tone, action, className, children }: NoticeProps) {
  return (
    <div
      role={tone === 'bad' ? 'alert' : 'status'}
      className={cn('flex min-h-9 items-center gap-3 rounded-8 px-3 py-1 text-row', TONES[tone], className)}
    >
      <p className="min-w-0 flex-1 select-text whitespace-pre-line py-1 wrap-anywhere">{children}</p>
      {action}
    </div>
  );
}
