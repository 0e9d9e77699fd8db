export const modelPicker = {
  manageApiKey: '管理 API Key',
  noMatch: '无匹配模型',
  notConfigured: '未配置',
  searchPlaceholder: '搜索模型...',
  selectModel: '选择模型',
} as const;
