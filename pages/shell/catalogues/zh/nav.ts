/**
 * Chinese names of the chat and work modes, long and short.
 */
export const nav = {
  chat: '对话模式',
  chatModeShort: '对话',
  workMode: '工作模式',
  workModeShort: '工作',
  about: '关于',
} as const;
