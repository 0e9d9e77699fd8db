/**
 * Chinese title and description for tools connected through the MCP protocol.
 */
export const extensions = {
  mcpTools: 'MCP 工具',
  mcpToolsDesc: '通过 MCP 协议接入浏览器、终端、自定义工具',
} as const;
