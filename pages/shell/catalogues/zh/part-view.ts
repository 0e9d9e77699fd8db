/**
 * Chinese texts for the parts of a message: thoughts, errors and drawn widgets. Show and hide
 * texts come in pairs, so change both together.
 */
export const partView = {
  thinking: '思考中...',
  thought: '思考过程',
  expandError: '展开详情',
  collapseError: '收起详情',
  copyError: '复制错误',
  widgetFailed: '图形内容暂时无法渲染',
  viewRawContent: '查看原始内容',
  widgetGenerating: '正在生成',
  viewSource: '查看源码',
  hideSource: '收起源码',
  copySvg: '复制 SVG',
  closePreview: '关闭预览',
} as const;
