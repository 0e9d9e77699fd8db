export const workPanel = {
  addPage: '打开页面',
  emptyPage: '点击 + 打开文件、浏览器或会话产物',
  scrollTabsLeft: '向左滚动标签页',
  scrollTabsRight: '向右滚动标签页',
} as const;
