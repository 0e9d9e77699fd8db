export const partView = {
  thinking: '思考中...',
  thought: '思考过程',
  expandError: '展开详情',
  collapseError: '收起详情',
  copyError: '复制错误',
} as const;
