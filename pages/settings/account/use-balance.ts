/*
 * Gives a balance to show at once from the cache, then replaces it with the fetched one and
 * updates the cache.
 */
import { useEffect, useState } from 'react';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { plexaAccountClient } from '../model/plexa-account-client.ts';
import { cacheBalance, type PlexaBalance, readCachedBalance } from '../model/plexa-balance.ts';

/** Loads the router account's balance whenever `wanted` becomes true. Until then it returns the cached record. */
export function useBalance(wanted: boolean) {
  const [balance, setBalance] = useState<PlexaBalance | null>(null);
  const [loading, setLoading] = useState(false);

  useEffect(() => {
    if (!wanted) return;
    let current = true;
    // With an empty cache, the balance already on display stays until the reply.
    setBalance((shown) => readCachedBalance() ?? shown);
    setLoading(true);
    void loggedAttempt('[AccountPopover] balance failed:', plexaAccountClient.balance()).then((reply) => {
      // The effect was cleaned up in the meantime, so a late reply must change neither the state
      // nor the cache.
      if (!current) return;
      setLoading(false);
      if (!reply) return;
      // A reply with another code, or without data, clears both the display and the cache. No
      // reply at all has returned above and keeps them.
      const fresh = (reply.code === 0 && reply.data) || null;
      setBalance(fresh);
      cacheBalance(fresh);
    });
    return () => {
      current = false;
    };
  }, [wanted]);

  return { balance, loading };
}
