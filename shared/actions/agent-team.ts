import type { Request, UntypedRequests } from './action.ts';

/** An MCP server that an agent team needs. */
export interface RequiredTeamMcp {
  slug: string;
  version: string;
}

export type AgentTeamActions = {
  /** Makes a session for the team. A refusal for want of MCP servers names them in its data. */
  'agentTeam:summon': Request<
    { workspaceId: string; slug: string; version: string; displayName: string },
    { team: { runtimeAgentId: string }; session: { id: string } } | { requiredMcps: RequiredTeamMcp[] }
  >;
} & UntypedRequests<'agentTeam:list' | 'agentTeam:getSessionBinding'>;
