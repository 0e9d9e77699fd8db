/**
 * Chinese texts for answering the agent's questions one by one. `{{n}}` of `{{total}}` gives the
 * position, as in 2/5.
 */
export const floatingQuestionBar = {
  actionFailed: '操作失败，请重试：{{message}}',
  agentQuestion: 'Agent 提问',
  close: '关闭',
  closeQuestion: '关闭提问',
  collapse: '收起',
  customInputPlaceholder: '你或许有其他想法...',
  nextQuestion: '下一题',
  nextQuestionNav: '下一题',
  prevQuestion: '上一题',
  questionN: '问题 {{n}}/{{total}}',
  submit: '提交',
} as const;
