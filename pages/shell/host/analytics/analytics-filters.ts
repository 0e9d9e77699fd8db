/**
 * Reduces what analytics reports to routes without ids and to short, flat property values. A route
 * is normalized first, and isUntrackedRoute compares that result with two paths, so a query cannot
 * hide such a page. Properties pass a cap on their number, then a test of their keys, then
 * cleanValue, whose undefined tells the last filter to drop the entry.
 */
export type AnalyticsProperties = Record<string, unknown>;

const MAX_PROPERTIES = 45;
const MAX_TEXT_LENGTH = 500;
/**
 * A word counts only between underscores or the ends of the key, in upper or lower case:
 * user_phone matches, telephone does not.
 */
const PRIVATE_KEY =
  /(^|_)(token|password|phone|email|username|avatar|prompt|question|answer|content|file_path|workspace_path|error_message|error_stack)(_|$)/i;

/** The route without its query and its ids. */
export function normalizeAnalyticsRoute(route = currentRoute()): string {
  // The order matters, as the last pattern needs the leading slash: "chat/42?q=secret" becomes
  // "chat/42", "/chat/42" and then "/chat/:id".
  return route
    .replace(/[?#].*/s, '')
    .replace(/^\/?/, '/')
    .replace(/^(\/chat|\/work\/task)\/[^/]+/, '$1/:id');
}

export function isUntrackedRoute(route?: string): boolean {
  return ['/update', '/file-preview'].includes(normalizeAnalyticsRoute(route));
}

/** Drops what may be personal, and makes the rest flat and short. */
export function filterAnalyticsProperties(record: AnalyticsProperties): AnalyticsProperties {
  return Object.fromEntries(
    Object.entries(record)
      .slice(0, MAX_PROPERTIES)
      .filter(([key]) => !PRIVATE_KEY.test(key))
      .map(([key, value]) => [key, cleanValue(value)])
      .filter(([, value]) => value !== undefined),
  );
}

function cleanValue(value: unknown): unknown {
  if (value === null || typeof value === 'boolean' || typeof value === 'number') return value;
  if (typeof value === 'string') return value.slice(0, MAX_TEXT_LENGTH);
  if (typeof value !== 'object') return undefined;
  try {
    return value instanceof Date ? value.toISOString() : JSON.stringify(value).slice(0, MAX_TEXT_LENGTH);
  } catch {
    // A cycle or an invalid date costs only this property.
    return undefined;
  }
}

function currentRoute(): string {
  return location.hash.startsWith('#/') ? location.hash.slice(1) : location.pathname;
}
