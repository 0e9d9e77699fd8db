import type { ComponentProps, ReactNode } from 'react';
import { cn } from '../../base/class-names.ts';

/** The scrolling part of the sidebar. Its scroll bar is its right margin, so that the rows never move for it. */
export const ROW_SCROLLER = cn(
  'min-h-0 flex-1 overflow-y-scroll pb-2 pl-2 [scrollbar-color:auto] [scrollbar-width:auto] [&::-webkit-scrollbar]:w-2',
  '[&::-webkit-scrollbar-thumb]:rounded-full [&::-webkit-scrollbar-thumb]:border-2 [&::-webkit-scrollbar-thumb]:border-transparent',
  '[&::-webkit-scrollbar-thumb]:bg-clip-padding [&:hover::-webkit-scrollbar-thumb]:bg-line-2',
);

/** A row of the sidebar. Its parts lie side by side, so that no button contains another. */
export function ListRow({ selected = false, className, ...props }: ComponentProps<'div'> & { selected?: boolean }) {
  return (
    <div
      {...props}
      className={cn(
        'group/row relative flex min-h-7.5 items-center rounded-6 pr-1 text-row transition-colors',
        selected ? 'bg-selected text-ink-1' : 'text-ink-2 hover:bg-hover',
        className,
      )}
    />
  );
}

/** The row's own action. It takes the clicks of the whole row, and its focus ring surrounds the whole row. */
export function RowButton({ className, ...props }: ComponentProps<'button'>) {
  return <button type="button" {...props} className={cn(ROW_TARGET, className)} />;
}

export const ROW_TARGET = cn(
  'flex min-w-0 flex-1 items-center self-stretch pr-1 text-left outline-none',
  'before:absolute before:inset-0 before:rounded-6 before:-outline-offset-2 before:outline-accent focus-visible:before:outline-2',
);

/** The space before the title, for a light, a pin, a clock or a chevron. */
export function RowGutter({ className, ...props }: ComponentProps<'span'>) {
  return <span {...props} className={cn('relative grid w-8.5 shrink-0 place-items-center pl-0.5', className)} />;
}

export function RowTitle({ className, ...props }: ComponentProps<'span'>) {
  return <span {...props} className={cn('relative truncate', className)} />;
}

/** Buttons that take no space until the row is hovered or has the keyboard's focus, or their menu is open. */
export function RowControls({ alwaysShown = false, children }: { alwaysShown?: boolean; children: ReactNode }) {
  return (
    <div
      className={cn(
        'relative flex shrink-0 overflow-hidden *:-outline-offset-2',
        !alwaysShown && 'w-0 group-hover/row:w-auto group-has-focus-visible/row:w-auto has-aria-expanded:w-auto',
      )}
    >
      {children}
    </div>
  );
}

/** An entry at the top of the sidebar. */
export function NavigationRow(props: { icon: ReactNode; label: string; current?: boolean; onClick(): void }) {
  const { icon, label, current = false, onClick } = props;
  return (
    <ListRow selected={current} className="h-8 shrink-0 text-ink-1">
      <RowButton aria-current={current && 'page'} onClick={onClick}>
        <RowGutter className={cn(!current && 'text-ink-2')}>{icon}</RowGutter>
        <RowTitle>{label}</RowTitle>
      </RowButton>
    </ListRow>
  );
}
