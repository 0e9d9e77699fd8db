/**
 * Chinese failure messages for reading a directory and loading a file list.
 */
export const catalog = {
  readFailed: '读取目录失败',
  loadFailed: '加载文件列表失败',
} as const;
