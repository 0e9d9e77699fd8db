/*
 * Draws a bordered list and its rows, each with an icon, a name, optional texts and an optional
 * action at the right end. With `onDetail`, the part left of the action becomes clickable.
 */
import type { ReactNode } from 'react';
import { cn } from '../../shell/base/class-names.ts';

interface ExtensionListRowProps {
  icon: ReactNode;
  name: string;
  description?: string;
  metadata?: string;
  action?: ReactNode;
  /** Makes the left block a button. */
  onDetail?: () => void;
}

/** One bordered box whose children are `ExtensionListRow`s. */
export function ExtensionList({ children }: { children: ReactNode }) {
  return <ul className="divide-y divide-line overflow-hidden rounded-12 border border-line">{children}</ul>;
}

export function ExtensionListRow({ icon, name, description, metadata, action, onDetail }: ExtensionListRowProps) {
  // The action stays outside this block, because a button must not contain another one, and a
  // click on the action should not open the details.
  const Block = onDetail ? 'button' : 'div';
  // `min-w-0` on the block and its text column lets long texts be cut off instead of pushing the
  // action out of the row. The description carries its full text as `title`.
  return (
    <li className={cn('flex min-h-15 items-center gap-3 pr-4', onDetail && 'transition-colors hover:bg-hover')}>
      <Block
        type={onDetail && 'button'}
        onClick={onDetail}
        className="flex min-w-0 flex-1 items-center gap-3 self-stretch py-2 pl-4 text-left -outline-offset-2"
      >
        <span
          aria-hidden
          className="grid size-9 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2 *:size-5"
        >
          {icon}
        </span>
        <span className="grid min-w-0 *:truncate">
          <span className="font-medium text-ui">{name}</span>
          {description && (
            <span title={description} className="text-ink-2 text-row">
              {description}
            </span>
          )}
          {metadata && <span className="text-cap text-ink-3">{metadata}</span>}
        </span>
      </Block>
      {action && <div className="flex shrink-0 items-center gap-2">{action}</div>}
    </li>
  );
}
