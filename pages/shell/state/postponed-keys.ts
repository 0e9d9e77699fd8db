import { i18n } from '../base/translation.ts';
import { callHost } from '../host/page-bridge.ts';
import { toastWithButton } from '../kit/toast.ts';

/** Says that a changed key waits for the end of the running tasks, and offers to apply it at once. */
export function toastPostponedKey(type: 'info' | 'error', text: string): void {
  toastWithButton(type, text, i18n.t('providerAuth.applyNow'), () => void callHost('halden:applyKeyChange'));
}
