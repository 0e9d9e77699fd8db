/** With Shift it is the key for a reload without the cache. */
export function isReloadKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (altKey) return false;
  return ctrlKey || metaKey ? key.toLowerCase() === 'r' : key === 'F5';
}
