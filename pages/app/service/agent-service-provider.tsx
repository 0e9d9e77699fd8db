import { createContext, type ReactNode, useEffect, useState } from 'react';
import { useLocation } from 'react-router';
import { arrangementOf } from '../../shell/base/route-arrangement.ts';
import { HaldenContext } from '../../shell/state/halden-context.ts';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { useProvided } from '../../shell/state/provided.ts';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { AgentService } from './agent-service.ts';

const AgentServiceContext = createContext<AgentService | null>(null);

/** Starts the agent server once per sign-in, and shares it with every view through `useHalden`. */
export function HaldenProvider({ children }: { children: ReactNode }) {
  const [service] = useState(() => new AgentService());
  const { isVisitor } = useLoginOpen();
  const inWorkMode = useLayout().appMode === 'work';
  // The update and preview windows leave the server and its prompts to the main window.
  const bare = arrangementOf(useLocation().pathname) === 'bare';

  useEffect(() => service.listen(), [service]);
  useEffect(
    () => service.follow({ signedIn: !isVisitor && !bare, inWorkMode }),
    [service, isVisitor, bare, inWorkMode],
  );

  return (
    <AgentServiceContext value={service}>
      <HaldenContext value={service.store}>{children}</HaldenContext>
    </AgentServiceContext>
  );
}

/** For the provider's own dialogs, which need the kit and are therefore loaded with it. */
export function useAgentService(): AgentService {
  return useProvided(AgentServiceContext, 'useAgentService must be used within an HaldenProvider');
}
