/**
 * Chinese texts for connecting and for completed work.
 */
export const status = {
  connecting: '连接中...',
  completed: '已完成',
} as const;
