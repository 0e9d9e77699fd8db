/*
 * Labelled fields that each edit one value owned by the parent. The select and colour fields hand
 * on a change as soon as the browser reports it. The number field keeps a draft instead and hands
 * it on after a pause in typing, on Enter or when it loses the focus, while Escape drops it. All
 * three share the same frame classes.
 */
import { ChevronDown, type LucideIcon } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { type Choice, hexColourOf } from '../model/editing/typography.ts';

/**
 * Every change starts the wait anew: typing 1 and then 8 within it hands on 18, without applying 1
 * first.
 */
const TYPING_PAUSE_MS = 300;
const FIELD =
  'flex h-8 w-full min-w-0 items-center gap-2 rounded-6 border border-line-2 bg-surface px-2.5 text-row transition-colors';
/**
 * For elements that take the focus themselves. The number field's frame only contains its input,
 * and so uses focus-within instead.
 */
const FOCUSED = 'outline-none focus-visible:border-accent focus-visible:ring-3 focus-visible:ring-accent/22';
const LABEL = 'flex min-w-0 flex-col gap-1 text-cap text-ink-3';

interface EditPanelSectionProps {
  label: string;
  /**
   * The label still names the section for screen readers.
   */
  hideLabel?: boolean;
  bordered?: boolean;
  children: ReactNode;
}

export function EditPanelSection({ label, hideLabel, bordered, children }: EditPanelSectionProps) {
  return (
    <section aria-label={label} className={cn('flex flex-col gap-2 p-3', bordered && 'border-line border-t')}>
      {!hideLabel && <h3 className="text-cap text-ink-3">{label}</h3>}
      {children}
    </section>
  );
}

interface EditSelectFieldProps {
  label: string;
  /** "" for no choice. */
  value: string;
  /**
   * Must include `value` unless that is "", since a select can show only an option that it has.
   */
  choices: readonly Choice[];
  disabled: boolean;
  onChange(value: string): void;
}

/** Uses the browser's own list: a click in the kit's list would count as outside the panel and hide it. */
export function EditSelectField({ label, value, choices, disabled, onChange }: EditSelectFieldProps) {
  // A disabled field shows the dash whatever its value. The dash exists only while nothing is
  // chosen, and is itself disabled, so the user cannot go back to it.
  return (
    <div className="relative min-w-0">
      <select
        aria-label={label}
        value={disabled ? '' : value}
        disabled={disabled}
        className={cn(FIELD, FOCUSED, 'appearance-none truncate pr-7 text-ink-1 disabled:text-off')}
        onChange={(event) => onChange(event.target.value)}
      >
        {(disabled || value === '') && (
          <option value="" disabled>
            –
          </option>
        )}
        {choices.map((choice) => (
          <option key={choice.value} value={choice.value}>
            {choice.label}
          </option>
        ))}
      </select>
      <ChevronDown size={12} className="pointer-events-none absolute top-2.5 right-2.5 text-ink-3" />
    </div>
  );
}

interface EditNumberFieldProps {
  label: string;
  icon?: LucideIcon;
  value: number;
  min: number;
  max: number;
  /**
   * 1 if left out: the input's default stands before the spread props, which replace it.
   */
  step?: number;
  suffix?: string;
  disabled: boolean;
  onChange(value: number): void;
}

export function EditNumberField({ label, icon: Icon, suffix, value, onChange, ...input }: EditNumberFieldProps) {
  /** Null until the user types; up to then the field follows `value`. */
  const [typed, setTyped] = useState<string | null>(null);
  // A ref, because blur() runs onBlur at once, before a state change would be rendered.
  const isEscaping = useRef(false);
  const handOn = useStableCallback((text: string | null) => {
    // Number('') is 0, so an emptied field must be caught first; it becomes NaN, like null, and is
    // not handed on.
    const number = text?.trim() ? Number(text) : Number.NaN;
    // The comparison keeps a blur from repeating what the timer has already handed on and the
    // parent has taken over.
    if (Number.isFinite(number) && number !== value) onChange(number);
  });

  // Also runs on mount and after a reset, where `typed` is null and handOn does nothing.
  useEffect(() => {
    const timer = setTimeout(() => handOn(typed), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed, handOn]);

  function onKeyDown({ key, currentTarget }: KeyboardEvent<HTMLInputElement>): void {
    // Must be set before blur(), which reads it through onBlur. Enter leaves it false, so its
    // draft is handed on without waiting.
    isEscaping.current = key === 'Escape';
    if (key === 'Enter' || key === 'Escape') currentTarget.blur();
  }
  function onBlur(): void {
    if (!isEscaping.current) handOn(typed);
    // Otherwise the next ordinary blur would drop its draft too.
    isEscaping.current = false;
    // Makes the field follow `value` again, and the effect's cleanup stops a timer still waiting
    // with the old draft. Escape thus undoes only what has not been handed on.
    setTyped(null);
  }

  return (
    <label className={LABEL}>
      {label}
      <span className={cn(FIELD, 'focus-within:border-accent focus-within:ring-3 focus-within:ring-accent/22')}>
        {Icon && <Icon size={14} className="shrink-0" />}
        <input
          step={1}
          {...input}
          type="number"
          aria-label={label}
          value={typed ?? value}
          className="w-full min-w-0 text-ink-1 tabular-nums outline-none disabled:text-off [&::-webkit-inner-spin-button]:appearance-none"
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={onKeyDown}
          onBlur={onBlur}
        />
        {suffix}
      </span>
    </label>
  );
}

interface EditColorFieldProps {
  label: string;
  value: string;
  /** Shown when `value` is no colour that the picker knows. */
  fallback: string;
  disabled: boolean;
  onChange(colour: string): void;
}

export function EditColorField({ label, value, fallback, disabled, onChange }: EditColorFieldProps) {
  // The colour input is transparent and ignores the pointer; the button opens its picker from
  // here.
  const picker = useRef<HTMLInputElement>(null);
  // One text serves as swatch, caption and value of the colour input, which expects the form
  // #111111.
  const colour = hexColourOf(value, fallback);
  return (
    <div className={cn(LABEL, 'relative')}>
      {label}
      <button
        type="button"
        aria-label={`${label} color`}
        disabled={disabled}
        className={cn(FIELD, FOCUSED, 'text-ink-1 tabular-nums disabled:text-off')}
        onClick={() => picker.current?.showPicker()}
      >
        <span className="size-4 shrink-0 rounded-4 border border-line-2" style={{ background: colour }} />
        {colour}
      </button>
      <input
        ref={picker}
        type="color"
        aria-hidden
        tabIndex={-1}
        value={colour}
        disabled={disabled}
        className="pointer-events-none absolute bottom-0 size-8 opacity-0"
        onChange={(event) => onChange(event.target.value.toLowerCase())}
      />
    </div>
  );
}
