/*
 * Passes agent team requests to the host: listing and summoning teams, and reading or copying a
 * session's binding. Every call is `SILENT`, so its caller has to report a failure.
 */
import type { TeamSummons } from '@velmor/shared/actions/agent-team';
import type { HubAgentFilter, HubAgentItem, OstrelResult } from '@velmor/shared/hub';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';

export function listAgentTeams(params: HubAgentFilter = {}): Promise<OstrelResult<HubAgentItem[]>> {
  return callHost('agentTeam:list', params, SILENT);
}

export function summonAgentTeam(params: TeamSummons) {
  return callHost('agentTeam:summon', params, SILENT);
}

/**
 * The three ids are plain strings, so the compiler does not notice when two are swapped.
 */
export function copyAgentTeamSessionBinding(workspaceId: string, sessionId: string, copyId: string) {
  return callHost('agentTeam:copySessionBinding', { workspaceId, sessionId, copyId }, SILENT);
}

export function getAgentTeamSessionBinding(workspaceId: string, sessionId: string) {
  return callHost('agentTeam:getSessionBinding', { workspaceId, sessionId }, SILENT);
}
