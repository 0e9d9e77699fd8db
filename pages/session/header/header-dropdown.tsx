/*
 * Provides a header button that toggles a small panel, together with the row and note styles that
 * panels share. The open state lives here, and the content is a function that receives a close
 * callback, so a chosen row can shut the panel itself. Arrow keys move the focus through the
 * fields and buttons of the panel.
 */
import type { LucideIcon } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { useEscape } from '../../shell/kit/escape.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useClickOutside } from '../../shell/kit/menus/click-outside.ts';

export const DROPDOWN_ROW =
  'flex h-8 w-full items-center gap-2 rounded-6 px-2 text-left text-row -outline-offset-2 transition-colors hover:bg-hover';
export const DROPDOWN_NOTE = 'px-2 py-4 text-center text-ink-3 text-row';

interface HeaderDropdownProps {
  icon: LucideIcon;
  title: string;
  /** Rendered only while the dropdown is open. */
  children(close: () => void): ReactNode;
}

/** A button of the header's right group, and the list that it opens under that group. */
export function HeaderDropdown({ icon: Icon, title, children }: HeaderDropdownProps) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLElement>(null);
  // Puts the focus back on the button, because the focused element inside the panel disappears
  // with it. The click-outside handler below only closes, so it does not pull the focus away from
  // what the user clicked.
  const close = () => {
    setOpen(false);
    button.current?.focus();
  };
  useClickOutside(list, button, () => setOpen(false), open);
  useEscape(open, close);

  return (
    <>
      <IconButton
        ref={button}
        title={title}
        aria-expanded={open}
        className="aria-expanded:bg-selected"
        onClick={() => setOpen(!open)}
      >
        <Icon />
      </IconButton>
      {open && (
        <section
          ref={list}
          aria-label={title}
          className="absolute top-full right-0 z-40 mt-1.5 flex max-h-72 w-72 animate-fade-in flex-col rounded-8 bg-raised shadow-floating"
          onKeyDown={moveFocus}
        >
          {children(close)}
        </section>
      )}
    </>
  );
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  // During text composition the arrow keys belong to the input method, which uses them to choose a
  // candidate.
  if ((event.key !== 'ArrowDown' && event.key !== 'ArrowUp') || event.nativeEvent.isComposing) return;
  event.preventDefault();
  // Read again on each key press, since the content may have filtered its rows in the meantime.
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, button')];
  const current = stops.findIndex((stop) => stop.matches(':focus'));
  // Wraps around at both ends. With three stops, down from the last gives 3 % 3 = 0, the first; up
  // from the first gives -1 % 3 = -1, which at() counts from the end.
  stops.at((current + (event.key === 'ArrowDown' ? 1 : -1)) % stops.length)?.focus();
}
