/*
 * Renders tabs whose selection lives in the caller: `current` decides which button is marked and
 * reachable with the Tab key. A key press takes the same path as the mouse, because the row's
 * handler focuses the target button and clicks it.
 */
import type { KeyboardEvent } from 'react';
import { cn } from '../../shell/base/class-names.ts';

interface TabRowProps<Key extends string> {
  tabs: readonly { key: Key; label: string }[];
  current: Key;
  onSelect?(key: Key): void;
  className?: string;
}

/** Text tabs with one stop for the Tab key. The arrow keys, Home and End move between them. */
export function TabRow<Key extends string>({ tabs, current, onSelect, className }: TabRowProps<Key>) {
  function moveByKey(event: KeyboardEvent<HTMLElement>) {
    const index = tabs.findIndex(({ key }) => key === current);
    // An index for `at`, which takes -1 as the last. With three tabs, ArrowLeft on the first gives
    // -1, the third tab, and ArrowRight on the third gives 3 % 3 = 0. Other keys give undefined
    // and keep their normal effect.
    const target = { ArrowLeft: index - 1, ArrowRight: (index + 1) % tabs.length, Home: 0, End: -1 }[event.key];
    if (target === undefined) return;
    // Otherwise the arrow keys, Home and End could also scroll.
    event.preventDefault();
    const tab = [...event.currentTarget.querySelectorAll('button')].at(target);
    tab?.focus();
    tab?.click();
  }

  return (
    <div
      role="tablist"
      onKeyDown={moveByKey}
      className={cn('flex shrink-0 flex-wrap gap-x-7 shadow-[inset_0_-1px_var(--line)]', className)}
    >
      {tabs.map(({ key, label }) => (
        <button
          key={key}
          type="button"
          role="tab"
          aria-selected={key === current}
          tabIndex={key === current ? 0 : -1}
          data-autofocus={key === current || undefined}
          onClick={() => onSelect?.(key)}
          className={cn(
            'group h-11.25 whitespace-nowrap border-b-2 outline-none transition-colors',
            key === current
              ? 'border-settings-tab font-medium text-settings-tab'
              : 'border-transparent text-ink-2 hover:text-ink-1',
          )}
        >
          <span className="rounded-4 outline-accent outline-offset-4 group-focus-visible:outline-2">{label}</span>
        </button>
      ))}
    </div>
  );
}
