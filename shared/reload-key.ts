/** With Shift it is the key for a reload without the cache. */
export function isReloadKey(event: { key: string; ctrlKey: boolean; metaKey: boolean; altKey: boolean }): boolean {
  if (event.altKey) return false;
  return event.ctrlKey || event.metaKey ? event.key.toLowerCase() === 'r' : event.key === 'F5';
}
