/*
 * Connects the agent team requests of the action channel to the agent team service. Handlers that
 * take ids trim and check them, look up the workspace where its path is needed, and only then ask
 * for the service, so a bad request is refused without it. Refusals are thrown and become answers
 * in a wrapper, whereas the list handler returns the service's own answer and merely logs a
 * failing code.
 */
import type { WorkspaceState } from '../../agent-config/workspaces/workspace-state.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import type { ActionDispatcher } from '../../core/channel/action-dispatcher.ts';
import { Refusal, resultOf } from '../../core/channel/action-results.ts';
import { serving } from '../../core/channel/request-handlers.ts';
import type { AgentTeamService } from './agent-team-service.ts';
import { MissingRequiredMcpsError } from './missing-mcps-error.ts';

const NO_WORKSPACE = '项目工作区不存在';

interface AgentTeamActionNeeds {
  /**
   * Awaited inside each handler, so registering the actions does not wait for the service.
   */
  getAgentTeamService(): Promise<AgentTeamService>;
  workspaces(): Pick<WorkspaceState, 'getWorkspace'>;
  log: Logger;
}

export function registerAgentTeamActions(actions: ActionDispatcher, needs: AgentTeamActionNeeds): void {
  const { getAgentTeamService, workspaces, log } = needs;

  /** As `resultOf`; a refusal for want of MCP servers also names them. */
  async function answering<Data>(operation: string, run: () => Promise<Data>) {
    // Holds the thrown error itself, because its type decides the answer after `resultOf` has
    // returned.
    let failure: unknown;
    const result = await resultOf(run, 'Agent 操作失败', (error) => {
      failure = error;
      log.warn(`[AgentTeam] ${operation} failed:`, error);
    });
    if (!(failure instanceof MissingRequiredMcpsError)) return result;
    // Only code and data are replaced; the message stays the one that `resultOf` made.
    return { code: 409, data: { requiredMcps: failure.requiredMcps }, msg: result.msg };
  }

  actions.on('agentTeam:list', async (filter) => {
    const answer = await (await getAgentTeamService()).list(filter);
    if (answer.code !== 0) log.warn('[AgentTeam] list failed:', answer.msg);
    return answer;
  });

  actions.on('agentTeam:summon', (summons) =>
    answering('summon', async () => {
      const [workspaceId, slug] = [trimmedText(summons.workspaceId), trimmedText(summons.slug)];
      if (!workspaceId || !slug) throw new Refusal('请选择工作区和助手');
      const workspace = workspaces().getWorkspace(workspaceId);
      // A workspace without a path is answered like an unknown one, since the summons needs a
      // folder.
      if (!workspace?.path) throw new Refusal(NO_WORKSPACE, 404);
      if (workspace.workspaceType === 'remote') throw new Refusal('暂只支持本地项目工作区');
      // The trimmed ids and the stored path come after the spread, so they win over fields of the
      // same name in the request.
      return (await getAgentTeamService()).summon({ ...summons, workspaceId, slug, workspacePath: workspace.path });
    }),
  );

  serving(actions, 'AgentTeam', log)('agentTeam:copySessionBinding', 'Agent 操作失败', async (params) => {
    const ids = [params.workspaceId, params.sessionId, params.copyId].map(trimmedText);
    const [workspaceId = '', sessionId = '', copyId = ''] = ids;
    // One blank id among the three is enough for a refusal, `copyId` included.
    if (ids.includes('')) throw new Refusal('workspaceId/sessionId 不能为空');
    (await getAgentTeamService()).copySessionBinding(workspaceId, sessionId, copyId);
  });

  actions.on('agentTeam:getSessionBinding', (params) =>
    answering('getSessionBinding', async () => {
      const [workspaceId, sessionId] = [trimmedText(params.workspaceId), trimmedText(params.sessionId)];
      if (!workspaceId || !sessionId) throw new Refusal('workspaceId/sessionId 不能为空');
      const workspace = workspaces().getWorkspace(workspaceId);
      // Unlike `summon`, this takes a workspace of any type and refuses only an unknown one.
      if (!workspace) throw new Refusal(NO_WORKSPACE, 404);
      return (await getAgentTeamService()).prepareSession(workspaceId, sessionId, workspace.path);
    }),
  );
}
