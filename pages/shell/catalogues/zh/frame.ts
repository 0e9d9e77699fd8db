/**
 * Chinese texts for the mode label, an unknown page and a failed page.
 */
export const frame = {
  appMode: '模式',
  notFound: '找不到这个页面',
  pageFailed: '页面出错了',
} as const;
