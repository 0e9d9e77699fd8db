import type { ComponentProps } from 'react';
import { cn } from '../base/class-names.ts';

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'title'> {
  /** Its name for everybody: as tooltip and for screen readers. */
  title: string;
  /** 32 in headers, 28 in toolbars, 24 in list rows. */
  size?: 32 | 28 | 24;
}

const SIZES = { 32: 'size-8', 28: 'size-7', 24: 'size-6' };

export function IconButton({ title, size = 32, className, ...props }: IconButtonProps) {
  return (
    <button
      type="button"
      title={title}
      aria-label={title}
      {...props}
      className={cn(
        'no-drag grid shrink-0 place-items-center rounded-6 text-ink-2 transition-colors',
        'enabled:hover:bg-hover enabled:hover:text-ink-1 disabled:text-off aria-pressed:bg-selected aria-pressed:text-ink-1',
        SIZES[size],
        className,
      )}
    />
  );
}
