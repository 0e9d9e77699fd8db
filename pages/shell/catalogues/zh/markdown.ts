/**
 * Chinese texts for content inside rendered Markdown: charts, pictures, downloads and files that
 * cannot be found, named by `{{name}}`.
 */
export const markdown = {
  renderingChart: '正在渲染图表…',
  widgetTitle: '可视化说明',
  widgetSubtitle: '结构关系图',
  widgetArranging: '正在整理图形…',
  widgetZoom: '放大查看',
  widgetDownload: '下载 SVG',
  loadPicture: '加载图片',
  savingToDownloads: '正在保存到“下载”文件夹',
  fileNotFound: '找不到文件：{{name}}',
} as const;
