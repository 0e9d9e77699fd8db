import { useEffect, useState } from 'react';
import { AgentServiceKeeper, type ServiceFailure } from '../agent-server/agent-service-keeper.ts';

export interface AgentService {
  /** Set once the server has failed so often that only the user can have it tried again. */
  failure: ServiceFailure | null;
  retry(): void;
}

/** Keeps the agent server running for as long as the view lives. For one view, behind the sign-in. */
export function useAgentService(): AgentService {
  const [failure, setFailure] = useState<ServiceFailure | null>(null);
  const [keeper] = useState(() => new AgentServiceKeeper(setFailure));
  useEffect(() => {
    keeper.start();
    return () => keeper.stop();
  }, [keeper]);
  return { failure, retry: () => keeper.retry() };
}
