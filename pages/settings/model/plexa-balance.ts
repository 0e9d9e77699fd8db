import { fieldsOf } from '@velmor/shared/is-record';

export interface PlexaBalance {
  availableBalance: number;
}

const CACHE_KEY = 'velmor:plexa-balance';

export function readCachedBalance(): PlexaBalance | null {
  try {
    const { availableBalance } = fieldsOf(JSON.parse(localStorage.getItem(CACHE_KEY) ?? 'null'));
    return typeof availableBalance === 'number' ? { availableBalance } : null;
  } catch {
    return null;
  }
}

/** Null empties the cache. */
export function cacheBalance(balance: PlexaBalance | null): void {
  try {
    if (balance) localStorage.setItem(CACHE_KEY, JSON.stringify(balance));
    else localStorage.removeItem(CACHE_KEY);
  } catch {
    // Without the cache the balance card only appears a moment later.
  }
}
