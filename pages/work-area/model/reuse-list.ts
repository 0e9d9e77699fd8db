/** The previous list when the next one holds the very same elements. Views compare lists by identity. */
export function reuseIfSame<Item>(previous: Item[], next: Item[]): Item[] {
  return previous.length === next.length && next.every((item, index) => item === previous[index]) ? previous : next;
}
