/*
 * Draws a full-width button with an icon, a title over a description and something at its right
 * end, and leaves the click to the caller.
 */
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';

interface ShareOptionCardProps {
  title: string;
  description: string;
  icon: ReactNode;
  onClick(): void;
  disabled?: boolean;
  /**
   * Left out, it becomes a chevron. The default fills in for undefined alone, so null leaves the
   * end empty.
   */
  endAdornment?: ReactNode;
}

/** A card for one way to share. It opens a view of its own. */
export function ShareOptionCard(props: ShareOptionCardProps) {
  // The hover colour is bound to the enabled state, so a disabled card doesn't react to the
  // pointer.
  const { title, description, icon, onClick, disabled, endAdornment = <ChevronRight size={14} /> } = props;
  return (
    <button
      type="button"
      disabled={disabled}
      className="flex w-full items-center gap-3 rounded-12 border border-line p-4 text-left transition-colors enabled:hover:bg-hover disabled:text-off"
      onClick={onClick}
    >
      <span className="grid size-10 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2">{icon}</span>
      <span className="min-w-0 flex-1">
        <span className="block">{title}</span>
        <span className="block text-ink-3 text-row">{description}</span>
      </span>
      <span className="shrink-0 text-ink-3">{endAdornment}</span>
    </button>
  );
}
