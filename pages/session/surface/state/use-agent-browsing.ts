import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { AgentBrowsing } from '../../../side-panels/model/browser/agent-browsing.ts';
import { activeTabOf } from '../../../side-panels/model/browser/panel-tabs.ts';
import { callQuietly } from '../../../side-panels/model/browser/quiet-call.ts';
import type { SidePanelState } from '../../../side-panels/model/side-panel-store.ts';
import { isRunningStatus } from '../../model/runtime/message-model.ts';
import type { RuntimeState } from '../../model/runtime/runtime-state.ts';

export type Browsing = ReturnType<typeof useAgentBrowsing>;

/** Whether the agent is driving the open session's tab. It keeps the host informed of the session's browser task. */
export function useAgentBrowsing(panel: SidePanelState, { messages, status }: RuntimeState) {
  const { scope } = panel;
  const [tracker] = useState(() => new AgentBrowsing());
  // A run that waits for a retry has not ended, and must keep its page handles.
  const busy = isRunningStatus(status);
  const agentControlled = activeTabOf(panel)?.agentControlled ?? false;
  // Before the end of a turn is reported, which ends the agent's hold only on a tab of the session.
  useEffect(() => tracker.bindPageHandles(scope, messages), [tracker, scope, messages]);
  useEffect(
    () => tracker.follow({ scope, messages, busy, agentControlled }),
    [tracker, scope, messages, busy, agentControlled],
  );

  const active = useStore(tracker.values, ({ browsingSessionId: id }) => id !== null && id === scope.sessionId);
  const dismissed = useStore(tracker.values, (values) => values.dismissed.includes(scope.sessionId ?? ''));
  useEffect(() => void callQuietly('browser:ghostCursor', { active, ...scope }), [active, scope]);
  return { tracker, active, dismissed };
}
