/*
 * Labels the actions on a chat message and the question and answer display; deletion is described
 * as final in its confirmation.
 */
import type { Translated } from '../translated.ts';
import type { messageBubble as zh } from '../zh/message-bubble.ts';

export const messageBubble: Translated<typeof zh> = {
  agentQuestionAnswer: 'Agent Q&A',
  question: 'Question',
  answer: 'Answer',
  copy: 'Copy',
  delete: 'Delete',
  deleteConfirmMessage: 'Are you sure you want to delete this message? This cannot be undone.',
  deleteMessage: 'Delete message',
  resend: 'Resend',
  fork: 'Fork from this message',
};
