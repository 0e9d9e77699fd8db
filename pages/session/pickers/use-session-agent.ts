import { fieldsOf } from '@velmor/shared/is-record';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { getAgentTeamSessionBinding } from '../../extensions/model/teams/team-client.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import type { Drafts } from '../editor/drafts.ts';
import { defaultAgent, isEmployeeAgent, type LockedAgent } from '../model/prompt/agent-choice.ts';

interface SessionAgentOptions {
  workspaceId: string | null | undefined;
  sessionId: string | null | undefined;
  /** The session's record, once it has loaded. */
  session: { id: string; agent?: string } | null | undefined;
  preset: string | null | undefined;
  /** The digital employee's work item that the session runs. */
  workItem: { id: string; workspaceId?: string; executionAgent?: LockedAgent | null } | null | undefined;
  /** They hold the user's choices. */
  drafts: Drafts;
}

/** The agent for a session's prompts: the one it is bound to, else the user's choice, else that of its last prompt. */
export function useSessionAgent({ workspaceId, sessionId, session, preset, workItem, drafts }: SessionAgentOptions) {
  const teamAgent = useTeamAgent(workspaceId, sessionId);
  const lockedAgent = (workItem?.workspaceId === workspaceId && workItem?.executionAgent) || teamAgent;
  const locked = Boolean(lockedAgent);

  const picked = useStore(drafts.choices, () => drafts.choicesOf(sessionId ?? null).agent);
  const lastUsed = session?.id === sessionId && !isEmployeeAgent(session?.agent ?? '') ? session?.agent : undefined;
  const chosen = picked ?? (sessionId ? lastUsed : undefined);

  const choose = useCallback(
    (agent = '') => {
      if (!locked) drafts.choose(sessionId ?? null, { agent });
    },
    [locked, sessionId, drafts],
  );

  return { agent: lockedAgent?.id ?? (chosen || defaultAgent(preset)), lockedAgent, choose };
}

/** The agent of the team that the session was summoned for. */
function useTeamAgent(workspaceId: string | null | undefined, sessionId: string | null | undefined) {
  const { t } = useTranslation();
  const [binding, setBinding] = useState<Record<string, unknown> | null>(null);

  useEffect(() => {
    if (!workspaceId || !sessionId) return;
    let current = true;
    getAgentTeamSessionBinding(workspaceId, sessionId).then(
      ({ code, data }) => current && setBinding(code === 0 && data ? fieldsOf(data) : null),
      // Every send asks for the binding again, and reports its failure.
      () => {},
    );
    return () => {
      current = false;
    };
  }, [workspaceId, sessionId]);

  return useMemo((): LockedAgent | null => {
    if (!binding || binding.workspaceId !== workspaceId || binding.sessionId !== sessionId) return null;
    const { runtimeAgentId: id, teamDisplayName: name } = binding;
    if (typeof id !== 'string') return null;
    return { id, name: (typeof name === 'string' && name) || t('halden.agentTeams.sessionNameFallback') };
  }, [binding, workspaceId, sessionId, t]);
}
