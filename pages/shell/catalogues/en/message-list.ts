/*
 * Labels the control that scrolls the message list down.
 */
import type { Translated } from '../translated.ts';
import type { messageList as zh } from '../zh/message-list.ts';

export const messageList: Translated<typeof zh> = {
  scrollToBottom: 'Scroll to bottom',
};
