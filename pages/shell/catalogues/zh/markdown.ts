export const markdown = {
  renderingChart: '正在渲染图表…',
} as const;
