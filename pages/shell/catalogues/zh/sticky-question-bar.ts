/**
 * Chinese text for the control that scrolls to the question.
 */
export const stickyQuestionBar = {
  scrollToQuestion: '滚动到提问',
} as const;
