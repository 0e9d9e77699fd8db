import { messageOf } from '../../../shell/base/error-message.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { toast } from '../../../shell/kit/toast.ts';

/** Reports a failed action of the user in the failure's own words, or in ours when it has none. */
export function showFailure(
  error: unknown,
  fallback: 'session.sendFailed' | 'session.stopFailed' | 'session.engineRestartFailed',
): void {
  toast.error(messageOf(error) || i18n.t(fallback));
}
