/**
 * Chinese texts of the side panel and its tabs; `{{title}}` names the page to close.
 */
export const workPanel = {
  title: '侧边面板',
  pages: '页面',
  closePage: '关闭 {{title}}',
  resize: '调整面板宽度',
  addPage: '打开页面',
  emptyPage: '点击 + 打开文件、浏览器或会话产物',
  scrollTabsLeft: '向左滚动标签页',
  scrollTabsRight: '向右滚动标签页',
} as const;
