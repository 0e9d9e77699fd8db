/** Returns the previous list if the new one has the same elements, because views compare lists by identity. */
export function reuseIfSame<Item>(previous: Item[], next: Item[]): Item[] {
  return previous.length === next.length && next.every((item, index) => item === previous[index]) ? previous : next;
}
