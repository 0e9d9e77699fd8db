/*
 * Supplies the English texts under `floatingQuestionBar`. `questionN` prints its numbers as given:
 * `n` = 2 and `total` = 5 give "Question 2/5", so a caller that counts from zero must add one.
 */
import type { Translated } from '../translated.ts';
import type { floatingQuestionBar as zh } from '../zh/floating-question-bar.ts';

export const floatingQuestionBar: Translated<typeof zh> = {
  actionFailed: 'Operation failed. Please retry: {{message}}',
  agentQuestion: 'Agent question',
  close: 'Close',
  closeQuestion: 'Close question',
  collapse: 'Collapse',
  customInputPlaceholder: 'Or share your own thoughts...',
  nextQuestion: 'Next',
  nextQuestionNav: 'Next question',
  prevQuestion: 'Previous question',
  questionN: 'Question {{n}}/{{total}}',
  submit: 'Submit',
};
