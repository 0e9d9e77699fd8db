import type { RequiredTeamMcp } from '@velmor/shared/actions/agent-team';
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { setRequiredTeamMcps } from '../../../extensions/model/mcp/required-team-mcps.ts';
import { summonAgentTeam } from '../../../extensions/model/teams/team-client.ts';
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { newMessageId } from '../../../shell/agent-server/message-id.ts';
import { sendRepaired } from '../../../shell/agent-server/send-repaired.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import { useHaldenStore } from '../../../shell/state/halden-context.ts';
import { type AgentTeamDraft, useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { workspaceFolder } from '../../../work-area/model/workspace.ts';
import type { EditorPart } from '../../model/prompt/editor-parts.ts';
import { sessionTitleFromPrompt } from '../../model/prompt/session-title.ts';
import type { RuntimeOperations } from '../../model/runtime/runtime-state.ts';
import { selectionKey } from '../../model/surface/selection-key.ts';
import { showFailure } from './failure-toast.ts';
import type { PromptSetup } from './use-prompt-setup.ts';
import type { Selection } from './use-selection.ts';

/** A session that waits for its first prompt. */
interface NewSession {
  id: string;
  messageId: string;
  /** The agent under which a summoned team runs. */
  agent?: string;
}

/** Kept after a failure, for another try. */
interface UnpostedSession {
  /** The workspace and the editor's parts, as one text. */
  prompt: string;
  session: NewSession;
}

export type SessionCreation = ReturnType<typeof useSessionCreation>;

/** The first send of the new-session view: it creates the session, or has a team summoned into one, and selects it. */
export function useSessionCreation(
  selection: Selection,
  setup: PromptSetup,
  runtime: Pick<RuntimeOperations, 'noteFirstPrompt'>,
) {
  const halden = useHaldenStore();
  const team = useTeamDraft(selection);
  const { draft } = team;
  const { drafts } = setup;
  const [preparing, setPreparing] = useState(false);
  const creating = useRef(false);
  /** How often "new task" was chosen. The user then no longer waits for the last one to open. */
  const newTasks = useRef(0);
  useWindowEvent('composer:clearSlashes', () => {
    newTasks.current += 1;
  });
  const [summoning, setSummoning] = useState(false);
  const stopWaiting = useRef(() => {});
  const cancel = useStableCallback(() => stopWaiting.current());
  const unposted = useRef<UnpostedSession>(null);

  // Opening a session discards the prompt that waited for another try.
  useEffect(() => {
    if (selection.sessionId && !creating.current) unposted.current = null;
  }, [selection.sessionId]);

  /** Another try with the same prompt goes to the session of the first: it may even have arrived there. */
  async function sessionFor(client: AgentServerClient, workspaceId: string, parts: EditorPart[], body: PromptBody) {
    const prompt = JSON.stringify([workspaceId, parts]);
    if (unposted.current?.prompt !== prompt) {
      const title = sessionTitleFromPrompt(body, setup.skills);
      unposted.current = { prompt, session: await createSession(client, workspaceId, title) };
    }
    return unposted.current.session;
  }

  /** Resolves to null when the user no longer wants to wait for the hub, or when MCP servers are missing. */
  async function summon(wanted: AgentTeamDraft): Promise<NewSession | null> {
    const cancelled = new Promise<null>((resolve) => {
      stopWaiting.current = () => resolve(null);
    });
    setSummoning(true);
    try {
      return await Promise.race([team.summon(wanted), cancelled]);
    } finally {
      setSummoning(false);
    }
  }

  async function create(client: AgentServerClient, parts: EditorPart[], workspaceId: string) {
    const { setSelectedWsId, setSelectedSessionId, refreshWorkspaceSessions, refreshSession } = halden.getState();
    const startedAt = newTasks.current;
    const { model } = drafts.choicesOf(null);
    const body = await setup.buildPrompt(parts, { workspaceId });
    if (!body) return false;

    const movesWorkspace = workspaceId !== selection.workspaceId;
    // The user may have selected something else meanwhile.
    if (movesWorkspace && newTasks.current === startedAt && selection.isCurrent()) setSelectedWsId(workspaceId);
    const startKey = selectionKey({ selectedWsId: workspaceId, selectedSessionId: null });
    if (movesWorkspace) await refreshWorkspaceSessions(workspaceId);

    const session = await (draft ? summon(draft) : sessionFor(client, workspaceId, parts, body));
    if (!session) return false;
    const agent = session.agent ?? body.agent;
    const folder = workspaceFolder(halden.getState().workspaces.find(({ id }) => id === workspaceId));
    await sendRepaired(folder, () =>
      client.sessionPromptAsync(workspaceId, session.id, { ...body, agent, messageID: session.messageId }),
    );
    unposted.current = null;
    setup.recordUsedFiles(parts);

    const draftReplaced = draft !== null && !team.finish(draft);
    // The session's view would cut off a word that an input method composes.
    await drafts.fieldOf(null).wordEnd();
    // Do not switch if the user has selected something else meanwhile.
    const isAwaited = newTasks.current === startedAt && selectionKey(halden.getState()) === startKey;
    if (!draftReplaced && isAwaited) {
      drafts.becomeSession(session.id, { agent, model });
      runtime.noteFirstPrompt(session.id);
      setSelectedSessionId(session.id);
    } else drafts.choose(session.id, { agent, model });
    void refreshSession(workspaceId, session.id);
    return true;
  }

  /** Resolves to false when nothing was sent, so that the composer gets the prompt back. */
  const createSessionAndSend = useStableCallback(async (parts: EditorPart[], chosenWorkspaceId?: string) => {
    const workspaceId = draft?.workspaceId || chosenWorkspaceId || selection.workspaceId;
    if (!selection.client || !workspaceId || creating.current) return false;
    creating.current = true;
    setPreparing(true);
    try {
      return await create(selection.client, parts, workspaceId);
    } catch (error) {
      // The user may have deleted the empty session meanwhile.
      if (error instanceof ApiError && error.status === 404) unposted.current = null;
      showFailure(error, 'session.sendFailed');
      return false;
    } finally {
      creating.current = false;
      setPreparing(false);
    }
  });

  const changeDraftWorkspace = (workspaceId: string) => {
    if (!draft || creating.current || workspaceId === draft.workspaceId) return;
    team.replace({ ...draft, workspaceId });
    halden.getState().setSelectedWsId(workspaceId);
  };

  return {
    createSessionAndSend,
    preparing,
    /** Given while a team is summoned. */
    cancel: summoning ? cancel : undefined,
    draft,
    changeDraftWorkspace,
    teamConnectionIssue: team.connectionIssue,
  };
}

async function createSession(client: AgentServerClient, workspaceId: string, title?: string): Promise<NewSession> {
  const session = await client.createZarnSession(workspaceId, title ? { title } : undefined);
  if (!session?.id) throw new Error('创建会话失败');
  return { id: session.id, messageId: newMessageId() };
}

/** The agent team that the user has chosen for the next session, and its summoning. */
function useTeamDraft({ workspaceId, sessionId }: Selection) {
  const halden = useHaldenStore();
  const { agentTeamDraft, setAgentTeamDraft, openExtensionsPage } = useHaldenApp();
  const draft = !sessionId && agentTeamDraft?.workspaceId === workspaceId ? agentTeamDraft : null;
  const latestDraft = useRef(agentTeamDraft);
  useLayoutEffect(() => {
    latestDraft.current = agentTeamDraft;
  });
  // Kept until its prompt is posted, so that a second try does not summon a second session.
  const summoned = useRef<{ draft: AgentTeamDraft; session: Promise<NewSession | null> }>(null);
  const [issue, setIssue] = useState<{ draft: AgentTeamDraft; message: string; mcps: RequiredTeamMcp[] } | null>(null);

  async function summonNow(wanted: AgentTeamDraft): Promise<NewSession | null> {
    setIssue(null);
    const { code, data, msg } = await summonAgentTeam(wanted);
    if (code === 0 && data && 'session' in data) {
      return { id: data.session.id, agent: data.team.runtimeAgentId, messageId: newMessageId() };
    }
    if (!data || !('requiredMcps' in data) || data.requiredMcps.length === 0) throw new Error(msg);
    setIssue({ draft: wanted, message: msg, mcps: data.requiredMcps });
    return null;
  }

  return {
    draft,
    replace: setAgentTeamDraft,

    connectionIssue:
      issue?.draft === draft
        ? {
            message: issue.message,
            onManage() {
              setRequiredTeamMcps(issue.draft.workspaceId, issue.mcps);
              // The page shows the servers of the selected workspace.
              halden.getState().setSelectedWsId(issue.draft.workspaceId);
              openExtensionsPage('mcp');
            },
          }
        : undefined,

    /** Resolves to null when MCP servers are missing, which `connectionIssue` then contains. */
    summon(wanted: AgentTeamDraft): Promise<NewSession | null> {
      if (summoned.current?.draft === wanted) return summoned.current.session;
      const attempt = { draft: wanted, session: summonNow(wanted) };
      summoned.current = attempt;
      const forget = () => {
        if (summoned.current === attempt) summoned.current = null;
      };
      attempt.session.then((session) => session ?? forget(), forget);
      return attempt.session;
    },

    /** Removes the draft whose prompt was posted. Returns false when the user has chosen another team meanwhile. */
    finish(used: AgentTeamDraft): boolean {
      summoned.current = null;
      if (latestDraft.current && latestDraft.current !== used) return false;
      setAgentTeamDraft(null);
      return true;
    },
  };
}
