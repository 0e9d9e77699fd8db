import { useEffect, useState } from 'react';
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';

/** Whether the agent server can delete single messages. False until it has said so. */
export function useDeleteAllowed(client: AgentServerClient | null): boolean {
  const [allowed, setAllowed] = useState(false);
  useEffect(() => {
    let wanted = true;
    client?.capabilities().then(
      ({ session }) => wanted && setAllowed(session?.deleteMessage === true),
      // A server that does not answer is reported by the session's own load.
      () => {},
    );
    return () => {
      wanted = false;
    };
  }, [client]);
  return allowed;
}
