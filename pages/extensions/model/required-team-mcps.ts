import type { RequiredTeamMcp } from '@velmor/shared/actions/agent-team';

/**
 * The MCP servers that an agent team needs and a workspace lacks, for the MCP page to list. Kept until the page reloads.
 * @public
 */
export const requiredTeamMcpsByWorkspace = new Map<string, RequiredTeamMcp[]>();

export function setRequiredTeamMcps(workspaceId: string, mcps: RequiredTeamMcp[]): void {
  requiredTeamMcpsByWorkspace.set(workspaceId, mcps);
}
