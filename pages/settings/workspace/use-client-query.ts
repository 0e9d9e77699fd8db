import { useEffect, useRef, useState } from 'react';
import type { AgentServerClient } from '../../shell/agent-server/agent-server-client.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useHalden } from '../../shell/state/halden-context.ts';

interface QueryState<Data> {
  data: Data | null;
  loading: boolean;
  error: string | null;
}

const IDLE = { data: null, loading: false, error: null };

/** Asks the agent server again whenever the client, the selected workspace or a dependency changes. The latest run wins. */
export function useClientQuery<Data>(
  fetch: (client: AgentServerClient, workspaceId: string) => Promise<Data>,
  dependencies: readonly unknown[] = [],
) {
  const { client, selectedWsId } = useHalden(({ client, selectedWsId }) => ({ client, selectedWsId }));
  const [state, setState] = useState<QueryState<Data>>(IDLE);
  const latestRun = useRef(0);

  const refresh = useStableCallback(async () => {
    const run = ++latestRun.current;
    if (!client || !selectedWsId) return setState(IDLE);
    setState(({ data }) => ({ data, loading: true, error: null }));
    const outcome = await fetch(client, selectedWsId).then(
      (data) => ({ ...IDLE, data }),
      (error: unknown) => ({ ...IDLE, error: messageOf(error) }),
    );
    if (run === latestRun.current) setState(outcome);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: `refresh` reads them, and keeps its identity when they change.
  useEffect(() => void refresh(), [client, selectedWsId, refresh, ...dependencies]);

  return { ...state, refresh };
}
