import type { ComponentProps, ReactNode } from 'react';
import { cn } from '../base/class-names.ts';
import { Spinner } from './spinner.tsx';

const LOOKS = {
  /** The one thing to do next: at most one in a view or dialog. */
  primary: 'bg-accent-solid font-medium text-white enabled:hover:bg-accent-solid-hover',
  plain:
    'border border-line-2 bg-surface text-ink-1 enabled:hover:bg-surface-2 dark:bg-surface-2 dark:enabled:hover:bg-surface-3',
  text: 'text-ink-1 enabled:hover:bg-hover',
};

const SIZES = { small: 'h-7 px-2.5 text-row', normal: 'h-8 px-3.5 text-ui', large: 'h-10 px-4 text-ui' };

interface ButtonProps extends ComponentProps<'button'> {
  look?: keyof typeof LOOKS;
  size?: keyof typeof SIZES;
  /** Shows that the action runs, and takes no second press. */
  busy?: boolean;
  icon?: ReactNode;
}

/** Needs nothing of the kit, so that the login view can have it before the kit is read. */
export function Button({ look = 'plain', size = 'normal', busy = false, icon, children, ...props }: ButtonProps) {
  return (
    <button
      type="button"
      {...props}
      // Not disabled, because the button would lose the keyboard focus.
      onClick={busy ? undefined : props.onClick}
      aria-busy={busy}
      className={cn(
        'inline-flex shrink-0 items-center justify-center gap-1.5 rounded-6 whitespace-nowrap transition-colors',
        LOOKS[look],
        SIZES[size],
        busy ? 'opacity-65' : 'disabled:border disabled:border-line-2 disabled:bg-surface-2 disabled:text-off',
        props.className,
      )}
    >
      {busy ? <Spinner size={14} className="text-current" /> : icon}
      {children}
    </button>
  );
}
