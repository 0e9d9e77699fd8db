/** In the file of a workspace's default agent, the text between these markers belongs to the app. */
export const APP_MANAGED_BEGIN = '<!-- APP_MANAGED_BEGIN -->';
export const APP_MANAGED_END = '<!-- APP_MANAGED_END -->';

/** Gives null when a marker is missing. */
export function splitAtManagedBlock(text: string): { before: string; block: string; after: string } | null {
  const begin = text.indexOf(APP_MANAGED_BEGIN);
  const endMarker = text.indexOf(APP_MANAGED_END);
  if (begin < 0 || endMarker < 0) return null;
  const end = endMarker + APP_MANAGED_END.length;
  return { before: text.slice(0, begin), block: text.slice(begin, end), after: text.slice(end) };
}
