/**
 * Chinese title and description of the page that manages API keys.
 */
export const developer = {
  title: 'API开发平台',
  description: '管理你的API Keys，用于访问不同的AI服务提供商',
} as const;
