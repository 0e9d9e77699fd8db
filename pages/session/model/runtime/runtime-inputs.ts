/*
 * Types the state and callbacks that the session runtime takes from outside, and looks up a
 * workspace in that state.
 */
import type { PendingPermission, PendingQuestion } from '@velmor/shared/actions/activity';
import type { AgentServerClient } from '../../../shell/agent-server/agent-server-client.ts';
import type { Workspace } from '../../../work-area/model/workspace.ts';

export type RequestsBySession<Request> = Record<string, Request | null>;

/**
 * Takes a function from the current map to the next one, not a finished map.
 */
export type UpdateRequests<Request> = (
  update: (requests: RequestsBySession<Request>) => RequestsBySession<Request>,
) => void;

/** The part of the agent server's context that the runtime uses. */
export interface RuntimeInputs {
  client: AgentServerClient | null;
  workspaces: readonly Workspace[];
  selectedWsId: string;
  selectedSessionId: string | null;
  /**
   * The type admits only null: the runtime can clear the selection but not select another session.
   */
  setSelectedSessionId(id: null): void;
  refreshWorkspaceSessions(workspaceId: string): Promise<unknown>;
  setQuestionBySessionId: UpdateRequests<PendingQuestion>;
  setPermissionBySessionId: UpdateRequests<PendingPermission>;
}

export function workspaceOf({ workspaces }: Pick<RuntimeInputs, 'workspaces'>, id: string): Workspace | null {
  return workspaces.find((each) => each.id === id) ?? null;
}
