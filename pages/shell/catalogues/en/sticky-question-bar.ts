/*
 * English text for the control that scrolls back to a question.
 */
import type { Translated } from '../translated.ts';
import type { stickyQuestionBar as zh } from '../zh/sticky-question-bar.ts';

export const stickyQuestionBar: Translated<typeof zh> = {
  scrollToQuestion: 'Scroll to question',
};
