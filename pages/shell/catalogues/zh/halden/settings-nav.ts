/**
 * Chinese names of the settings sections, found at `zh.halden.settingsNav`.
 */
export const settingsNav = {
  mcp: 'MCP 工具',
  skills: '技能',
  agents: 'Agent 专家',
  config: '配置',
  digitalEmployee: '数字员工',
  packaging: '构建与发布',
  about: '关于 / 诊断',
} as const;
