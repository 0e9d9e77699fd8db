/**
 * Chinese diagram texts; a timeout has its own message, which suggests simplifying the diagram.
 */
export const mermaid = {
  title: '流程图',
  interactionHint: '可拖拽、缩放查看',
  renderFailed: '图表渲染失败',
  timedOut: '图表过于复杂，绘制超时。可以让助手简化或拆分后重画。',
  viewSource: '查看源码',
  copySource: '复制源码',
  download: '下载',
} as const;
