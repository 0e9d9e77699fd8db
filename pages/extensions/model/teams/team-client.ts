import type { HubAgentFilter, HubAgentItem, OstrelResult } from '@velmor/shared/hub';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';

export function listAgentTeams(params: HubAgentFilter = {}): Promise<OstrelResult<HubAgentItem[]>> {
  return callHost('agentTeam:list', params, SILENT);
}
