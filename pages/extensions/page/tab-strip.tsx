/*
 * Draws a row of tab buttons with a slanted shape behind the active one. The strip holds no state:
 * the parent passes `active` and changes it in answer to `onSelect`. The shape depends on the
 * tab's place in the row, since the outer ends are rounded and the inner edges slant.
 */
import type { LucideIcon } from 'lucide-react';
import { cn } from '../../shell/base/class-names.ts';
import { type MessageKey, useTranslation } from '../../shell/base/translation.ts';

/** The active tab's background in a box of 88 by 28. A slanted edge reaches into the neighbouring tab. */
const extensionTabShapes = {
  first: {
    path: 'M5 0H69C72 0 74 1.5 75 4L82 24C83 26.5 85 28 88 28H5Q0 28 0 22V6Q0 0 5 0Z',
    box: 'left-0 -right-2.5',
  },
  middle: {
    path: 'M19 0H69C72 0 74 1.5 75 4L82 24C83 26.5 85 28 88 28H0C3 28 5 26.5 6 24L13 4C14 1.5 16 0 19 0Z',
    box: '-inset-x-2.5',
  },
  last: {
    path: 'M19 0H83Q88 0 88 6V22Q88 28 83 28H0C3 28 5 26.5 6 24L13 4C14 1.5 16 0 19 0Z',
    box: 'right-0 -left-2.5',
  },
};

/**
 * `Key` ties `active` and the argument of `onSelect` to the keys in `tabs`, so a caller gets its
 * own union back and not a bare string.
 */
interface TabStripProps<Key extends string> {
  tabs: readonly { key: Key; label: MessageKey; icon: LucideIcon }[];
  active: Key;
  onSelect(key: Key): void;
}

export function TabStrip<Key extends string>({ tabs, active, onSelect }: TabStripProps<Key>) {
  const { t } = useTranslation();
  return (
    <div className="no-drag isolate flex rounded-8 bg-surface-3 p-0.5 dark:bg-frame">
      {tabs.map(({ key, label, icon: Icon }, index) => (
        <button
          key={key}
          type="button"
          aria-pressed={key === active}
          onClick={() => onSelect(key)}
          className="relative flex h-7 items-center justify-center gap-1.5 rounded-6 px-3 text-ink-2 text-row whitespace-nowrap transition-colors hover:text-ink-1 aria-pressed:font-medium aria-pressed:text-ink-1 sm:min-w-26"
        >
          {key === active && <TabShape {...shapeAt(index, tabs.length)} />}
          <Icon size={14} aria-hidden className="max-sm:hidden" />
          {t(label)}
        </button>
      ))}
    </div>
  );
}

/**
 * The viewBox is stretched to the button's width, whatever the label's length. The negative
 * z-index puts the shape behind the labels, while `isolate` on the strip keeps it above the
 * strip's background. As the shape overlaps a neighbour, it ignores the pointer and leaves the
 * clicks to the buttons.
 */
function TabShape({ path, box }: { path: string; box: string }) {
  return (
    <span className={cn('pointer-events-none absolute inset-y-0 -z-1', box)}>
      <svg
        aria-hidden="true"
        viewBox="0 0 88 28"
        preserveAspectRatio="none"
        className="size-full fill-surface dark:fill-surface-3"
      >
        <path d={path} />
      </svg>
    </span>
  );
}

/**
 * Of three tabs, 0 is first, 1 middle and 2 last. A single tab counts as first, because that check
 * comes before the other.
 */
function shapeAt(index: number, count: number) {
  if (index === 0) return extensionTabShapes.first;
  return index === count - 1 ? extensionTabShapes.last : extensionTabShapes.middle;
}
