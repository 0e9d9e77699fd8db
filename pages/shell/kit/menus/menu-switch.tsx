import { cn } from '../../base/class-names.ts';
import { Spinner } from '../spinner.tsx';

interface MenuSwitchProps {
  /** The tooltip, and the name for screen readers. */
  title: string;
  checked: boolean;
  /** Shows that the change runs, and takes no second press. */
  busy: boolean;
  onChange(checked: boolean): void;
}

/** A switch at the end of a menu row. It leaves the menu open. */
export function MenuSwitch({ title, checked, busy, onChange }: MenuSwitchProps) {
  return (
    <button
      type="button"
      role="menuitemcheckbox"
      tabIndex={-1}
      title={title}
      aria-label={title}
      aria-checked={checked}
      aria-busy={busy}
      className="grid h-8 shrink-0 place-items-center rounded-6 px-2 -outline-offset-2 hover:bg-hover"
      onClick={() => !busy && onChange(!checked)}
    >
      <span
        className={cn(
          'flex h-4 w-7 items-center rounded-full p-0.5 transition-colors',
          checked ? 'bg-accent' : 'bg-control',
          busy && 'opacity-65',
        )}
      >
        <span
          className={cn(
            'grid size-3 place-items-center rounded-full bg-white transition-transform',
            checked && 'translate-x-3',
          )}
        >
          {busy && <Spinner size={8} className="text-accent" />}
        </span>
      </span>
    </button>
  );
}
