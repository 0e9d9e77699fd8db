/**
 * Chinese navigation names for skills, MCP tools and experts.
 */
export const extensionsNav = {
  skills: 'Skill 技能',
  mcp: 'MCP 工具',
  agents: '专家',
} as const;
