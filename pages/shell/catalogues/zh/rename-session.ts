/**
 * Chinese placeholder for the field that takes a session's new title.
 */
export const renameSession = {
  placeholder: '输入新的会话标题',
} as const;
