import { messageOf } from '../../shell/base/error-message.ts';
import { i18n } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { toast } from '../../shell/kit/toast.ts';

/** Logs a failed operation, and tells the user why nothing has happened. */
export function reportFailure(logLine: string, error: unknown): void {
  rendererLogger.error(logLine, error);
  toast.error(messageOf(error) || i18n.t('common.requestFailed'));
}
