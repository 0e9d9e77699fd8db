/**
 * Chinese message for a file session that could not be created.
 */
export const fileSession = {
  createFailed: '创建文件会话失败',
} as const;
