import { type ClassValue, clsx } from 'clsx';
import { extendTailwindMerge } from 'tailwind-merge';
import { radii, shadowNames, textSizes } from './theme-tokens.ts';

/** Told by name, since "text-cap" could as well be a colour and would lose against "text-ink-3". */
const merge = extendTailwindMerge({
  extend: {
    theme: { text: Object.keys(textSizes), radius: radii.map(String), shadow: [...shadowNames] },
  },
});

/** Joins class names. Of two that set the same thing, the later one wins. */
export function cn(...names: ClassValue[]): string {
  return merge(clsx(names));
}
