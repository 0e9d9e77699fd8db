/**
 * The keys of an MCP entry that have fields of their own, and are left out where the rest is shown as JSON.
 * @public
 */
export const mcpExtraConfigOmitKeys: readonly string[] = ['type', 'url', 'command'];
