import type { LucideIcon } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { isKeyNotice } from './notice-time.ts';

/**
 * A card that covers the composer. Both are in the same cell of the grid of `RequestDock`, but when the composer contains
 * a draft, the card is above it, so that the user sees what they write.
 */
export const REQUEST_CARD =
  'col-start-1 row-start-2 group-has-data-draft/dock:row-start-1 group-has-data-draft/dock:mb-2 flex min-w-0 flex-col gap-2 self-end rounded-16 bg-raised p-4 shadow-floating outline-none ease-out';

/** Takes a text that is typed while no field has the focus. */
export const ANSWER_FIELD = 'textarea[data-takes-typing]';

/** Marks a question that Escape closes. */
const ESCAPE_TAKER = '[data-takes-escape]';

/** Whether Escape belongs to a request, also while the user writes a prompt beside it. It then stops no run. */
export function isEscapeForRequest(): boolean {
  return isKeyNotice() || document.querySelector(ESCAPE_TAKER) !== null;
}

interface RequestCaptionProps {
  icon: LucideIcon;
  text: string;
  /** The colours of the icon's tile. */
  className: string;
}

export function RequestCaption({ icon: Icon, text, className }: RequestCaptionProps) {
  return (
    <span className="flex min-w-0 items-center gap-2 text-ink-2 text-row">
      <span className={cn('grid size-6 shrink-0 place-items-center rounded-6', className)}>
        <Icon size={14} />
      </span>
      <span className="truncate">{text}</span>
    </span>
  );
}
