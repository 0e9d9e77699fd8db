export const frame = {
  appMode: '模式',
  notBuiltYet: '此页面将在后续版本中提供',
  notFound: '找不到这个页面',
  pageFailed: '页面出错了',
} as const;
