import { Ellipsis, type LucideIcon } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { cn } from '../../base/class-names.ts';
import { IconButton } from '../icon-button.tsx';
import { useClickOutside } from './click-outside.ts';
import { placeMenu } from './menu-placement.ts';

interface MenuAction {
  icon: LucideIcon;
  label: string;
  /** A second line: what the action does, or why it is disabled. */
  hint?: string;
  danger?: boolean;
  disabled?: boolean;
  /** A second control in the same row, such as a `MenuSwitch`. */
  beside?: ReactNode;
  onSelect(): void;
}

interface ActionMenuProps {
  /** The name of the button and of its menu. */
  title: string;
  /** Entries that are false are left out. */
  actions: (MenuAction | false)[];
  /** The menu grows beyond this for a text that needs more. */
  width?: number;
  gap?: number;
}

/** The "more" button of a list row with its menu. While the menu is open, the button has `aria-expanded`. */
export function ActionMenu(props: ActionMenuProps) {
  const [open, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  return (
    <>
      <IconButton
        ref={button}
        size={24}
        title={props.title}
        aria-haspopup="menu"
        aria-expanded={open}
        className="-outline-offset-2 aria-expanded:bg-selected"
        onClick={() => setOpen(!open)}
      >
        <Ellipsis size={14} />
      </IconButton>
      {open && createPortal(<Menu {...props} anchor={button} onClose={() => setOpen(false)} />, document.body)}
    </>
  );
}

interface MenuProps extends ActionMenuProps {
  anchor: RefObject<HTMLButtonElement | null>;
  onClose(): void;
}

function Menu({ title, actions, width = 192, gap, anchor, onClose }: MenuProps) {
  const menu = useRef<HTMLDivElement>(null);
  const [place, setPlace] = useState<{ top: number; left: number }>();
  useClickOutside(menu, anchor, onClose, true);

  // Measured and placed before the first paint.
  useLayoutEffect(() => {
    if (!anchor.current || !menu.current) return;
    setPlace(placeMenu(anchor.current.getBoundingClientRect(), menu.current.getBoundingClientRect(), { gap }));
    menu.current.focus({ preventScroll: true });
  }, [anchor, gap]);

  const close = () => {
    anchor.current?.focus();
    onClose();
  };

  return (
    <div
      ref={menu}
      role="menu"
      aria-label={title}
      tabIndex={-1}
      className="no-drag fixed z-1000 w-max max-w-72 animate-fade-in rounded-8 bg-raised p-1 shadow-floating outline-none"
      style={{ minWidth: width, top: 0, left: 0, ...place }}
      onKeyDown={(event) => handleMenuKey(event, close)}
    >
      {actions.map((action) => action && <MenuItem key={action.label} action={action} onChosen={close} />)}
    </div>
  );
}

export function MenuItem({ action, onChosen }: { action: MenuAction; onChosen(): void }) {
  const { icon: Icon, label, hint, danger, disabled, beside, onSelect } = action;
  const item = (
    <button
      type="button"
      role="menuitem"
      tabIndex={-1}
      disabled={disabled}
      className={cn(
        'flex w-full gap-2 rounded-6 px-2.5 py-1.5 text-left text-row -outline-offset-2 enabled:hover:bg-hover disabled:text-off',
        danger ? 'text-bad' : 'text-ink-1',
      )}
      onClick={() => {
        onChosen();
        onSelect();
      }}
    >
      <Icon size={14} className={cn('mt-0.75 shrink-0', !danger && !disabled && 'text-ink-2')} />
      <span className="min-w-0">
        {label}
        {hint && <span className="block text-cap text-ink-3">{hint}</span>}
      </span>
    </button>
  );
  if (!beside) return item;
  return (
    <div className="flex items-center">
      {item}
      {beside}
    </div>
  );
}

/** The keys of a menu: Escape and Tab close it, the others move the focus. */
export function handleMenuKey(event: KeyboardEvent<HTMLElement>, close: () => void): void {
  if (event.key === 'Escape' || event.key === 'Tab') {
    event.preventDefault();
    close();
  } else {
    moveFocusInMenu(event);
  }
}

/** The arrow keys, Home and End move the focus among a menu's enabled items. */
export function moveFocusInMenu(event: KeyboardEvent<HTMLElement>): void {
  const items = [...event.currentTarget.querySelectorAll<Element>('[role^="menuitem"]:enabled')];
  const current = document.activeElement ? items.indexOf(document.activeElement) : -1;
  const next = { ArrowDown: (current + 1) % items.length, ArrowUp: Math.max(current, 0) - 1, Home: 0, End: -1 }[
    event.key
  ];
  if (next === undefined) return;
  event.preventDefault();
  const item = items.at(next);
  if (item instanceof HTMLElement) item.focus();
}
