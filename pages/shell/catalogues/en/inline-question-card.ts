/*
 * Labels a question from the agent; n 2 and total 3 give "Question 2/3".
 */
import type { Translated } from '../translated.ts';
import type { inlineQuestionCard as zh } from '../zh/inline-question-card.ts';

export const inlineQuestionCard: Translated<typeof zh> = {
  agentQuestion: 'Agent question',
  questionN: 'Question {{n}}/{{total}}',
};
