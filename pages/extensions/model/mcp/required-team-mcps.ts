import type { RequiredTeamMcp } from '@velmor/shared/actions/agent-team';

/** By workspace id: the MCP servers that an agent team needs there and lacks. Kept until the page reloads. */
export const requiredTeamMcpRegistry = new Map<string, RequiredTeamMcp[]>();

export function setRequiredTeamMcps(workspaceId: string, mcps: RequiredTeamMcp[]): void {
  requiredTeamMcpRegistry.set(workspaceId, mcps);
}
