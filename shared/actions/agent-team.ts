import type { UntypedRequests } from './action.ts';

export type AgentTeamActions = UntypedRequests<'agentTeam:list' | 'agentTeam:summon' | 'agentTeam:getSessionBinding'>;
