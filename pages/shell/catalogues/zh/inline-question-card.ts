/**
 * Chinese heading and position, such as 1/3, for an inline question.
 */
export const inlineQuestionCard = {
  agentQuestion: 'Agent 提问',
  questionN: '问题 {{n}}/{{total}}',
} as const;
