import type { HubAgentFilter, HubAgentItem, HubSource, OstrelResult } from '../hub.ts';
import type { PlainRequest, Request } from './action.ts';

/** An MCP server that an agent team needs. */
export interface RequiredTeamMcp {
  slug: string;
  version: string;
}

/** The data of a refusal with code 409. */
interface MissingTeamMcps {
  requiredMcps: RequiredTeamMcp[];
}

/** Ties a session to the very version of the team that it was summoned with. */
export interface AgentTeamSessionBinding extends HubSource {
  workspaceId: string;
  sessionId: string;
  teamSlug: string;
  teamDisplayName?: string;
  teamVersion: string;
  fingerprint: string;
  /** The agent that every prompt of the session goes to. */
  runtimeAgentId: string;
  entryAgentId: string;
  createdAt: string;
}

export interface TeamSummons extends HubSource {
  workspaceId: string;
  slug: string;
  /** The latest one by default. */
  version?: string;
  displayName?: string;
  /** Posted as the session's first prompt. */
  prompt?: string;
}

export interface AgentTeamActions {
  'agentTeam:list': PlainRequest<HubAgentFilter | undefined, OstrelResult<HubAgentItem[]>>;
  /** Makes a session for the team. A refusal for want of MCP servers names them in its data. */
  'agentTeam:summon': Request<
    TeamSummons,
    { team: { runtimeAgentId: string }; session: { id: string } } | MissingTeamMcps
  >;
  /** Verifies the session's team and makes it ready for a prompt. The data is null for a session without a team. */
  'agentTeam:getSessionBinding': Request<
    { workspaceId: string; sessionId: string },
    AgentTeamSessionBinding | MissingTeamMcps | null
  >;
  /** Binds the copy of a session to the same team. Does nothing for a session without one. */
  'agentTeam:copySessionBinding': Request<{ workspaceId: string; sessionId: string; copyId: string }>;
}
