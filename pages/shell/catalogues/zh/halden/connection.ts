/**
 * Chinese message for a failed connection, found at `zh.halden.connection`.
 */
export const connection = {
  failed: '连接失败',
} as const;
