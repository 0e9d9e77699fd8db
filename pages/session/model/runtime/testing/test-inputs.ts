/*
 * Provides the runtime's inputs as a small zustand store, so a test can change the selection from
 * outside and the runtime can change it through the same setters it is given.
 */
import type { PendingPermission, PendingQuestion } from '@velmor/shared/actions/activity';
import { vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { AgentServerClient } from '../../../../shell/agent-server/agent-server-client.ts';
import type { WorkspaceSessionGroup } from '../../../../work-area/model/session-summary.ts';
import type { Workspace } from '../../../../work-area/model/workspace.ts';
import type { RequestsBySession, RuntimeInputs } from '../runtime-inputs.ts';

/**
 * The state behind the setters, which RuntimeInputs is extended with here.
 */
interface TestInputs extends RuntimeInputs {
  workspaceGroups: WorkspaceSessionGroup[];
  questionBySessionId: RequestsBySession<PendingQuestion>;
  permissionBySessionId: RequestsBySession<PendingPermission>;
}

/** The part of the agent-server context that the runtime uses, with one workspace and no selected session. */
export function testInputs(client: AgentServerClient | null, { id, path }: Pick<Workspace, 'id' | 'path'>) {
  return createStore<TestInputs>((set) => ({
    client,
    workspaces: [{ id, path } as Workspace],
    selectedWsId: id,
    selectedSessionId: null,
    workspaceGroups: [],
    questionBySessionId: {},
    permissionBySessionId: {},
    // Really changes the store, so a test can see that the runtime deselected a session.
    setSelectedSessionId: (selectedSessionId) => set({ selectedSessionId }),
    refreshWorkspaceSessions: vi.fn(async () => true),
    // The update is a function of the current requests, so successive updates build on each other.
    setQuestionBySessionId: (update) => set((now) => ({ questionBySessionId: update(now.questionBySessionId) })),
    setPermissionBySessionId: (update) => set((now) => ({ permissionBySessionId: update(now.permissionBySessionId) })),
  }));
}
