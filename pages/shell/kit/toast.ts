import type { MessageInstance } from 'antd/es/message/interface';
import { createElement } from 'react';
import { showHudToast } from '../base/hud-toast.ts';
import { ToastWithButton } from './toast-with-button.tsx';

/** Long enough to read the text and to reach the button. */
const BUTTON_TOAST_SECONDS = 12;

let kitMessages: MessageInstance | undefined;

/** Called by the kit's provider. Returns the function that takes the instance back. */
export function registerKitMessages(messages: MessageInstance): () => void {
  kitMessages = messages;
  return () => {
    kitMessages = undefined;
  };
}

const show =
  (kind: 'success' | 'info' | 'warning' | 'error') => (text: string, seconds?: number, className?: string) => {
    if (kitMessages)
      void kitMessages[kind]({ content: text, ...(seconds !== undefined && { duration: seconds }), className });
    else showHudToast(text);
  };

/** The kit's toasts in the page's theme, for any code. Before the kit is loaded, the plain toast is shown. */
export const toast = { success: show('success'), info: show('info'), warning: show('warning'), error: show('error') };

/** A toast with a button, which also closes it. The same text is shown once at a time. */
export function toastWithButton(type: 'info' | 'error', text: string, label: string, onPress: () => void): void {
  if (!kitMessages) {
    showHudToast(text);
    return;
  }
  const messages = kitMessages;
  const press = () => {
    messages.destroy(text);
    onPress();
  };
  const content = createElement(ToastWithButton, { text, label, onPress: press });
  void messages.open({ key: text, type, content, duration: BUTTON_TOAST_SECONDS });
}

/** A toast that replaces the one shown in the same slot. */
export function toastInSlot(slot: string, type: 'loading' | 'error', text: string, seconds?: number): void {
  if (kitMessages) void kitMessages.open({ key: slot, type, content: text, duration: seconds });
  else showHudToast(text);
}
