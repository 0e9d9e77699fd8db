/**
 * Chinese names for the four window controls.
 */
export const window = {
  minimize: '最小化',
  maximize: '最大化',
  restore: '还原',
  close: '关闭',
} as const;
