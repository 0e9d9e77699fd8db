/**
 * Chinese texts for a message and its actions; the delete question warns that deletion is final.
 */
export const messageBubble = {
  agentQuestionAnswer: 'Agent 问答',
  question: '问题',
  answer: '回答',
  copy: '复制',
  delete: '删除',
  deleteConfirmMessage: '确定要删除这条消息吗？删除后无法恢复。',
  deleteMessage: '删除消息',
  resend: '重新发送',
  fork: '从此消息创建分支',
} as const;
