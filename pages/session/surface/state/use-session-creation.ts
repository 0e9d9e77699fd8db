import type { RequiredTeamMcp } from '@velmor/shared/actions/agent-team';
import type { PromptBody } from '@velmor/shared/agent-server/prompt';
import { useEffect, useEffectEvent, useLayoutEffect, useReducer, useRef, useState } from 'react';
import { setRequiredTeamMcps } from '../../../extensions/model/mcp/required-team-mcps.ts';
import { summonAgentTeam } from '../../../extensions/model/teams/team-client.ts';
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';
import { ApiError } from '../../../shell/agent-server/api-error.ts';
import { newMessageId } from '../../../shell/agent-server/message-id.ts';
import { sendRepaired } from '../../../shell/agent-server/send-repaired.ts';
import { useCompositionEnd } from '../../../shell/base/composition.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import { useWindowEvent } from '../../../shell/base/use-window-event.ts';
import { useHaldenStore } from '../../../shell/state/halden-context.ts';
import { type AgentTeamDraft, useHaldenApp } from '../../../shell/state/work-page-state.tsx';
import { workspaceFolder } from '../../../work-area/model/workspace.ts';
import type { EditorField } from '../../editor/editor-field.ts';
import type { TaskChoices } from '../../editor/kept-drafts.ts';
import type { EditorPart } from '../../model/prompt/editor-parts.ts';
import { sessionTitleFromPrompt } from '../../model/prompt/session-title.ts';
import type { RuntimeOperations, RuntimeState } from '../../model/runtime/runtime-state.ts';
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
  /** The workspace and the prompt's parts, as one text. */
  prompt: string;
  session: NewSession;
}

/** A first prompt on its way into its session. */
interface Creation {
  forTeam: boolean;
  unposted?: UnpostedSession;
  /** Where its draft is once the user has left it for something else. */
  setAside?: EditorField;
  /** What was picked in its view until then. */
  leftWith?: TaskChoices;
}

export type SessionCreation = ReturnType<typeof useSessionCreation>;

/** The first send of the new-session view: it creates the session, or has a team summoned into one, and selects it. */
export function useSessionCreation(
  selection: Selection,
  setup: PromptSetup,
  runtime: Pick<RuntimeState, 'session' | 'messages'> & Pick<RuntimeOperations, 'noteFirstPrompt'>,
) {
  const halden = useHaldenStore();
  const team = useTeamDraft(setup);
  const { draft } = team;
  const { drafts } = setup.composerProps;
  const [preparing, setPreparing] = useState(false);
  /** The session that was created last, until it or another one is shown. */
  const [createdId, setCreatedId] = useState<string | null>(null);
  if (createdId && (selection.sessionId ?? createdId) !== createdId) setCreatedId(null);
  const opening = createdId !== null && createdId === selection.sessionId;
  const loaded = opening && (runtime.session !== null || runtime.messages.length > 0);
  const compositionEnd = useCompositionEnd();
  useEffect(() => {
    // The session's view has a field of its own. Showing it would cut off a word that an input method composes.
    if (loaded) void compositionEnd().then(() => setCreatedId((id) => (id === createdId ? null : id)));
  }, [loaded, createdId, compositionEnd]);
  /** The one that the view for a new task shows. */
  const creating = useRef<Creation>(null);
  const [taskCount, countTask] = useReducer((count: number) => count + 1, 0);
  const [summoning, setSummoning] = useState(false);
  const stopWaiting = useRef(() => {});
  const cancel = useStableCallback(() => stopWaiting.current());
  const unposted = useRef<UnpostedSession>(null);

  /** Large pictures take seconds, in which the user may begin another task. The prompt is sent without this view then. */
  const leaveCreation = useEffectEvent(() => {
    // The choice of a team lasts until its prompt is posted. The user can stop waiting for it.
    if (!creating.current || creating.current.forTeam) return;
    creating.current.leftWith = drafts.task.getState();
    creating.current.setAside = drafts.setAside();
    creating.current = null;
    setCreatedId(null);
    setPreparing(false);
    countTask();
  });
  // "New task" was chosen.
  useWindowEvent('composer:clearSlashes', () => leaveCreation());
  useEffect(() => {
    if (!selection.sessionId) return;
    leaveCreation();
    // Opening a session discards the prompt that waited for another try.
    unposted.current = null;
  }, [selection.sessionId]);

  /** Another try with the same prompt goes to the session of the first: it may even have arrived there. */
  async function sessionFor(client: AgentServerClient, workspaceId: string, body: PromptBody, creation: Creation) {
    const prompt = JSON.stringify([workspaceId, body.parts]);
    const earlier = unposted.current?.prompt === prompt ? unposted.current.session : null;
    unposted.current = null;
    const title = sessionTitleFromPrompt(body, setup.skills);
    const session = earlier ?? (await createSession(client, workspaceId, title));
    creation.unposted = { prompt, session };
    return session;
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

  async function create(client: AgentServerClient, parts: EditorPart[], workspaceId: string, creation: Creation) {
    const { setSelectedWsId, setSelectedSessionId, refreshWorkspaceSessions, refreshSession } = halden.getState();
    const isAwaited = () => creating.current === creation;
    const sentWith = drafts.task.getState();
    const body = await setup.buildPrompt(parts, { workspaceId });
    if (!body) return false;

    const movesWorkspace = workspaceId !== selection.workspaceId;
    // The user may have selected something else meanwhile.
    if (movesWorkspace && isAwaited() && selection.isCurrent()) setSelectedWsId(workspaceId);
    const startKey = selectionKey({ selectedWsId: workspaceId, selectedSessionId: null });
    if (movesWorkspace) await refreshWorkspaceSessions(workspaceId);

    const session = await (draft ? summon(draft) : sessionFor(client, workspaceId, body, creation));
    if (!session) return false;
    const agent = session.agent ?? body.agent;
    setup.models.carryOverTo(session.id);
    if (agent) setup.agents.recordFor(session.id, agent);
    if (isAwaited()) setCreatedId(session.id);

    const folder = workspaceFolder(halden.getState().workspaces.find(({ id }) => id === workspaceId));
    await sendRepaired(folder, () =>
      client.sessionPromptAsync(workspaceId, session.id, { ...body, agent, messageID: session.messageId }),
    );
    setup.recordUsedFiles(parts);

    // What the user has picked since then is for the next prompts of this session.
    const picked = creation.leftWith ?? drafts.task.getState();
    if (picked.agent && picked.agent !== sentWith.agent && !session.agent) {
      setup.agents.recordFor(session.id, picked.agent.name);
    }
    if (picked.model && picked.model !== sentWith.model) setup.models.recordFor(session.id, picked.model);

    const draftReplaced = draft !== null && !team.finish(draft);
    // Do not switch if the user has selected something else meanwhile.
    if (!draftReplaced && isAwaited() && selectionKey(halden.getState()) === startKey) {
      creating.current = null;
      runtime.noteFirstPrompt(session.id);
      setSelectedSessionId(session.id);
    }
    void refreshSession(workspaceId, session.id);
    return true;
  }

  /** Resolves to false when nothing was sent, so that the composer keeps the prompt. */
  const createSessionAndSend = useStableCallback(async (parts: EditorPart[], chosenWorkspaceId?: string) => {
    const workspaceId = draft?.workspaceId || chosenWorkspaceId || selection.workspaceId;
    if (!selection.client || !workspaceId || creating.current) return false;
    const creation: Creation = { forTeam: draft !== null };
    creating.current = creation;
    setPreparing(true);
    let sent = false;
    try {
      sent = await create(selection.client, parts, workspaceId, creation);
    } catch (error) {
      // The user may have deleted the empty session meanwhile.
      const isDeleted = error instanceof ApiError && error.status === 404;
      if (creation.unposted && !isDeleted) unposted.current = creation.unposted;
      showFailure(error, 'session.sendFailed');
    }
    if (!sent && creation.setAside) drafts.takeBack(creation.setAside);
    if (creating.current === creation) creating.current = null;
    if (!creating.current) setPreparing(false);
    return sent;
  });

  const changeDraftWorkspace = (workspaceId: string) => {
    if (!draft || creating.current || workspaceId === draft.workspaceId) return;
    team.replace({ ...draft, workspaceId });
    drafts.pickWorkspace(workspaceId);
    halden.getState().setSelectedWsId(workspaceId);
  };

  return {
    createSessionAndSend,
    /** Changes when the view needs a new composer. */
    taskCount,
    preparing: preparing || opening,
    /** The new session is selected and being loaded, or the user is still composing a word in the view for a new one. */
    opening,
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
function useTeamDraft({ target: { workspaceId, sessionId }, composerProps: { drafts } }: PromptSetup) {
  const halden = useHaldenStore();
  const { agentTeamDraft, setAgentTeamDraft, openExtensionsPage } = useHaldenApp();
  // The new task may be for another workspace than the selected one, with which a team is chosen. The team goes there: its
  // agents must not run a text with the rights of another workspace. A remote workspace has no teams.
  useEffect(() => {
    const { workspaceId: taskId } = drafts.task.getState();
    const ofTask = halden.getState().workspaces.find(({ id }) => id === taskId);
    if (!agentTeamDraft || !ofTask || taskId === agentTeamDraft.workspaceId) return;
    if (ofTask.workspaceType === 'remote') drafts.chooseWorkspace(agentTeamDraft.workspaceId);
    else setAgentTeamDraft({ ...agentTeamDraft, workspaceId: taskId });
  }, [agentTeamDraft, setAgentTeamDraft, drafts, halden]);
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
