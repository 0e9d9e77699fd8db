/**
 * Chinese model picker texts; in `replaced`, `{{next}}` takes over from `{{previous}}`.
 */
export const modelPicker = {
  manageApiKey: '管理 API Key',
  noMatch: '无匹配模型',
  notConfigured: '未配置',
  replaced: '模型「{{previous}}」已不可用，之后的消息将改由「{{next}}」处理',
  searchPlaceholder: '搜索模型...',
  selectModel: '选择模型',
} as const;
