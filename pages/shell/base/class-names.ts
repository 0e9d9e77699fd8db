import { type ClassValue, clsx } from 'clsx';
import { extendTailwindMerge } from 'tailwind-merge';
import { radii, shadowNames, textSizes } from './theme-tokens.ts';

/** Listed by name, because "text-cap" could also be a colour, and would then be replaced by "text-ink-3". */
const merge = extendTailwindMerge({
  extend: {
    theme: { text: Object.keys(textSizes), radius: radii.map(String), shadow: [...shadowNames] },
  },
});

/** Joins class names. Of two that set the same thing, the later one wins. */
export function cn(...names: ClassValue[]): string {
  return merge(clsx(names));
}
