/**
 * Chinese text for the rename action, grouped under `zh.action`.
 */
export const action = {
  rename: '重命名',
} as const;
