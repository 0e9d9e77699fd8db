/**
 * Chinese title of the open platform, grouped under `zh.openPlatform`.
 */
export const openPlatform = {
  title: '开放平台',
} as const;
