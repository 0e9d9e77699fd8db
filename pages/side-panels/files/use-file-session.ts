/*
 * Creates a session without write access, renews it on a timer, and closes it when the inputs
 * change or the component unmounts. `refresh` raises `attempt`, which runs the cleanup and then
 * creates a new session; a failed renewal takes the same path.
 */
import { useCallback, useEffect, useState } from 'react';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import { useHalden } from '../../shell/state/halden-context.ts';

/**
 * Three renewal intervals long, so a timer that fires some minutes late still finds the session
 * alive.
 */
const TTL_SECONDS = 1800;
const RENEWAL_MS = 600_000;

const NONE = { sessionId: null as string | null, ready: false, error: null as string | null };

/** Reads the selected workspace's files through the agent server while it is `enabled`. */
export function useFileSession(enabled: boolean) {
  const { client, selectedWsId } = useHalden(({ client, selectedWsId }) => ({ client, selectedWsId }));
  const [session, setSession] = useState(NONE);
  const [attempt, setAttempt] = useState(0);
  const refresh = useCallback(() => setAttempt((count) => count + 1), []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new `attempt` asks for a new session.
  useEffect(() => {
    if (!enabled || !client || !selectedWsId) return;
    let ended = false;
    let renewal: number | undefined;
    const creation = client.createFileSession(selectedWsId, { ttlSeconds: TTL_SECONDS, write: false });
    creation.then(
      ({ session: { id } }) => {
        // If the cleanup came first, neither state nor timer may be set; the cleanup itself closes
        // the session that has just arrived.
        if (ended) return;
        setSession({ sessionId: id, ready: true, error: null });
        renewal = window.setInterval(() => void client.renewFileSession(id, TTL_SECONDS).catch(refresh), RENEWAL_MS);
      },
      (error) => {
        if (!ended) setSession({ ...NONE, error: messageOf(error) || i18n.t('halden.fileSession.createFailed') });
      },
    );
    return () => {
      ended = true;
      // Does nothing if the session was still being created, as `renewal` is then undefined.
      clearInterval(renewal);
      setSession(NONE);
      // A session that cannot be closed expires.
      creation.then(({ session: { id } }) => client.closeFileSession(id)).catch(() => {});
    };
  }, [enabled, client, selectedWsId, attempt, refresh]);

  return { ...session, refresh };
}
