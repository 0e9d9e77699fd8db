/**
 * Chinese texts for searching session titles. `incomplete` counts the workspaces whose search
 * failed.
 */
export const sessionSearch = {
  title: '搜索会话',
  placeholder: '搜索会话标题…',
  history: '搜索历史',
  clearHistory: '清空搜索历史',
  loading: '正在搜索工作区…',
  incomplete: '{{count}} 个工作区搜索失败',
  empty: '未找到匹配的会话标题',
  retry: '重试',
  openFailed: '无法打开此会话',
} as const;
