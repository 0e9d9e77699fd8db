/**
 * Chinese labels for the agent's current activity; each key here is required in a translation.
 */
export const statusLabel = {
  delegating: '委派中',
  gatheringContext: '收集上下文',
  planning: '规划中',
  replying: '回复中',
  runningCommand: '执行命令',
  searchingCodebase: '搜索代码库',
  searchingWeb: '搜索网络',
  thinking: '思考中',
  working: '工作中',
  writingFiles: '写入文件',
  aborting: '正在停止',
} as const;
