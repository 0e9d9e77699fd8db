/**
 * Chinese texts of the diagnostics page. The two image routing descriptions explain opposite
 * states: a sub-agent handles the picture, or an error text is injected.
 */
export const settingsPage = {
  title: '关于 / 诊断',
  description: '服务状态与能力清单',
  refresh: '刷新',
  imageRouting: '图片智能路由',
  imageRoutingDesc: '当前模型不支持图片时，主 Agent 自动通过 imageAgent 子 Agent 处理',
  imageRoutingDisabledDesc: '禁用后，不支持的模型收到图片时将注入错误提示文本',
  visionModel: '视觉模型',
  loadFailed: '加载失败',
  serviceStatus: '服务状态',
} as const;
