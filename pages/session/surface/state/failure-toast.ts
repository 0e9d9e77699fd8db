import { isServerUnavailable } from '../../../shell/agent-server/api-error.ts';
import { messageOf } from '../../../shell/base/error-message.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { toast } from '../../../shell/kit/toast.ts';

/** Reports a failed action of the user in the failure's own words, or in ours when those would not help. */
export function showFailure(
  error: unknown,
  fallback: 'session.sendFailed' | 'session.stopFailed' | 'session.engineRestartFailed',
): void {
  toast.error(isServerUnavailable(error) ? i18n.t('session.serverUnavailable') : messageOf(error) || i18n.t(fallback));
}
