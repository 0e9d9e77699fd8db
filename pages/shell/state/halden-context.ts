import type { PendingPermission, PendingQuestion } from '@velmor/shared/actions/activity';
import type { PresetUpgradeChoice, PresetUpgradeRequest, PresetUpgradeResult } from '@velmor/shared/actions/halden';
import { createContext, type SetStateAction } from 'react';
import { type StoreApi, useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { RefreshOptions, SessionListPhase, WorkspaceSessionGroup } from '../../work-area/model/session-summary.ts';
import type { Workspace, WorkspaceConnectionState } from '../../work-area/model/workspace.ts';
import type { AgentServerClient } from '../agent-server/agent-server-client.ts';
import { useProvided } from './provided.ts';

export type AgentServiceStatus = 'idle' | 'loading' | 'no-workspace' | 'ready' | 'error';

/** Null and a missing entry both mean that nothing is pending. */
export type PendingBySession<Request> = Record<string, Request | null>;

export interface HaldenState {
  status: AgentServiceStatus;
  /** Why the last start failed; "" otherwise. */
  errorMsg: string;
  /** A new object whenever the address or a token changes. While the server restarts, the old client stays. */
  client: AgentServerClient | null;
  baseUrl: string | null;
  token: string | null;
  hostToken: string | null;

  /** In the order in which they were first listed. A workspace that a reload leaves unchanged keeps its object. */
  workspaces: Workspace[];
  /** "" when none is selected. */
  selectedWsId: string;
  selectedSessionId: string | null;
  connectionStateById: Record<string, WorkspaceConnectionState>;

  workspaceGroups: WorkspaceSessionGroup[];
  phaseByWorkspaceId: Record<string, SessionListPhase>;
  /** Whether the selected workspace's session list has loaded once. */
  initialSessionsLoaded: boolean;

  /** The keys are the ids of the sessions that have asked. */
  questionBySessionId: PendingBySession<PendingQuestion>;
  /** By the session whose view shows the request: the root session, when a sub-agent asked. */
  permissionBySessionId: PendingBySession<PendingPermission>;

  presetUpgradeRequest: PresetUpgradeRequest | null;
  presetUpgradeResult: PresetUpgradeResult | null;
}

/** Whether the session's agent has asked something and waits for the user's answer. */
export function waitsForUser(
  state: Pick<HaldenState, 'permissionBySessionId' | 'questionBySessionId' | 'workspaceGroups'>,
  sessionId: string,
): boolean {
  return Boolean(state.permissionBySessionId[sessionId] ?? questionIn(state, sessionId));
}

/** The question that the session's agent waits on, or one of its sub-agents, whose sessions the user may never open. */
export function questionIn(
  { questionBySessionId, workspaceGroups }: Pick<HaldenState, 'questionBySessionId' | 'workspaceGroups'>,
  sessionId: string,
): PendingQuestion | null {
  const own = questionBySessionId[sessionId];
  if (own) return own;
  for (const [askingId, question] of Object.entries(questionBySessionId)) {
    if (!question) continue;
    for (const id of callersOf(askingId, workspaceGroups)) if (id === sessionId) return question;
  }
  return null;
}

/**
 * The permission request that the session's agent waits on. The host keeps the requests of all sub-agents in one queue
 * and sends the first: a sub-agent's own request is that one or waits behind it.
 */
export function permissionIn(
  { permissionBySessionId, workspaceGroups }: Pick<HaldenState, 'permissionBySessionId' | 'workspaceGroups'>,
  sessionId: string,
): PendingPermission | null {
  for (const id of [sessionId, ...callersOf(sessionId, workspaceGroups)]) {
    const request = permissionBySessionId[id];
    if (request) return request;
  }
  return null;
}

/** The sessions whose agents wait for this sub-agent, nearest first. A fork has none. */
function callersOf(sessionId: string, groups: WorkspaceSessionGroup[]): string[] {
  const session = groups.flatMap(({ sessions }) => sessions).find(({ id }) => id === sessionId);
  const callerId = session?.isFork ? undefined : session?.parentID?.trim();
  return callerId ? [callerId, ...callersOf(callerId, groups)] : [];
}

type Setter<Key extends keyof HaldenState> = (update: SetStateAction<HaldenState[Key]>) => void;

/** Every operation keeps its identity for the life of the page. */
export interface HaldenOperations {
  startService(): Promise<void>;
  /** Resolves to true when it published a list. Never rejects. */
  loadWorkspaces(): Promise<boolean>;
  /** The user's own choice, which later loads and the host keep. Leaves the selected session alone. */
  setSelectedWsId(id: string): void;
  setSelectedSessionId: Setter<'selectedSessionId'>;
  setConnectionStateById: Setter<'connectionStateById'>;

  /** Resolves to true when it stored a list. Never rejects. */
  refreshWorkspaceSessions(workspaceId: string, options?: RefreshOptions): Promise<boolean>;
  /** Updates one session in its list, or adds it. Never rejects. */
  refreshSession(workspaceId: string, sessionId: string): Promise<void>;
  expandToFull(workspaceId: string): Promise<void>;
  collapseToPreview(workspaceId: string): void;

  setQuestionBySessionId: Setter<'questionBySessionId'>;
  setPermissionBySessionId: Setter<'permissionBySessionId'>;

  resolvePresetUpgrade(requestId: string, choice: PresetUpgradeChoice): void;
  dismissPresetUpgrade(): void;
}

export type HaldenValue = HaldenState & HaldenOperations;
export type HaldenStore = Pick<StoreApi<HaldenValue>, 'getState' | 'getInitialState' | 'subscribe'>;

export const HaldenContext = createContext<HaldenStore | null>(null);

/**
 * The agent server, its workspaces and the selection. Pass a selector, so that the view renders only when its slice
 * changes. Slices are compared shallowly: `useHalden(({ client, status }) => ({ client, status }))` is fine.
 */
export function useHalden(): HaldenValue;
export function useHalden<Slice>(select: (value: HaldenValue) => Slice): Slice;
export function useHalden(select = (value: HaldenValue): unknown => value): unknown {
  return useStore(useHaldenStore(), useShallow(select));
}

/** For callbacks and long-lived objects that need the value of the moment, without rendering at each change. */
export function useHaldenStore(): HaldenStore {
  return useProvided(HaldenContext, 'useHalden must be used within an HaldenProvider');
}

/** @public The session lists of all workspaces. */
export function useWorkspaceSessions() {
  return useHalden(
    ({ workspaceGroups, refreshWorkspaceSessions, expandToFull, collapseToPreview, phaseByWorkspaceId }) => ({
      workspaceGroups,
      refreshWorkspaceSessions,
      expandToFull,
      collapseToPreview,
      phaseByWorkspaceId,
    }),
  );
}
