const MAX_ENTRIES = 10;

const storageKey = (account: string) => `halden:session-search-history:${account}`;

/** The account's last queries, the latest first. Nothing is stored while nobody is signed in. */
export function readSearchHistory(account: string | null): string[] {
  if (!account) return [];
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(storageKey(account)) ?? '[]');
    if (!Array.isArray(stored)) return [];
    return stored.filter((entry) => typeof entry === 'string' && entry.trim() !== '').slice(0, MAX_ENTRIES);
  } catch {
    return [];
  }
}

export function writeSearchHistory(account: string | null, history: string[]): void {
  if (!account) return;
  try {
    if (history.length === 0) localStorage.removeItem(storageKey(account));
    else localStorage.setItem(storageKey(account), JSON.stringify(history));
  } catch {
    // The history is then lost when the dialog closes.
  }
}

/** Puts `query` at the front of the history. An entry that differs only in case is replaced. */
export function withQuery(history: string[], query: string): string[] {
  if (query === '' || query === history[0]) return history;
  return [query, ...history.filter((entry) => entry.toLowerCase() !== query.toLowerCase())].slice(0, MAX_ENTRIES);
}
