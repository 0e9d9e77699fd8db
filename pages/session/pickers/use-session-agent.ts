import { fieldsOf } from '@velmor/shared/is-record';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { getAgentTeamSessionBinding } from '../../extensions/model/teams/team-client.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import type { KeptDrafts } from '../editor/kept-drafts.ts';
import { defaultAgent, isEmployeeAgent, type LockedAgent } from '../model/prompt/agent-choice.ts';
import { useSessionChoices } from './use-session-choices.ts';

interface SessionAgentOptions {
  workspaceId: string | null | undefined;
  sessionId: string | null | undefined;
  /** The session's record, once it has loaded. */
  session: { id: string; agent?: string } | null | undefined;
  preset: string | null | undefined;
  /** The digital employee's work item that the session runs. */
  workItem: { id: string; workspaceId?: string; executionAgent?: LockedAgent | null } | null | undefined;
  /** They hold the choice for a session that does not exist yet. */
  drafts: KeptDrafts;
}

/** The agent for a session's prompts: the one it is bound to, else the user's choice, else that of its last prompt. */
export function useSessionAgent({ workspaceId, sessionId, session, preset, workItem, drafts }: SessionAgentOptions) {
  const teamAgent = useTeamAgent(workspaceId, sessionId);
  const lockedAgent = (workItem?.workspaceId === workspaceId && workItem?.executionAgent) || teamAgent;
  const locked = Boolean(lockedAgent);

  const [sessionAgentChoices, recordFor] = useSessionChoices<string>('agents');
  const { agent: forTask } = useStore(drafts.task);
  const taskAgent = forTask?.preset === (preset ?? null) ? forTask.name : undefined;
  const lastUsed = session?.id === sessionId && !isEmployeeAgent(session?.agent ?? '') ? session?.agent : undefined;
  const chosen = sessionId ? (sessionAgentChoices[sessionId] ?? lastUsed) : taskAgent;

  const choose = useCallback(
    (name = '') => {
      if (locked) return;
      if (sessionId) recordFor(sessionId, name);
      else drafts.choose({ agent: { name, preset: preset ?? null } });
    },
    [locked, sessionId, preset, recordFor, drafts],
  );

  useWindowEvent('session:forked', (fork) => {
    const choice = sessionAgentChoices[fork.sessionId];
    if (choice) recordFor(fork.forkId, choice);
  });

  return { agent: lockedAgent?.id ?? (chosen || defaultAgent(preset)), lockedAgent, choose, recordFor };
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
