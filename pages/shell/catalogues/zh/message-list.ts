/**
 * Chinese text for the control that scrolls to the newest end.
 */
export const messageList = {
  scrollToBottom: '滚动到底部',
} as const;
