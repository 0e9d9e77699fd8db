import { fieldsOf } from '@velmor/shared/is-record';
import { ApiError, isServerUnavailable } from '../../../shell/agent-server/api-error.ts';
import { messageOf } from '../../../shell/base/error-message.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { toast } from '../../../shell/kit/toast.ts';

/** Shows why an action of the user failed: the failure's own message, or ours if that would not help. */
export function showFailure(
  error: unknown,
  fallback: 'session.sendFailed' | 'session.stopFailed' | 'session.engineRestartFailed',
): void {
  toast.error(ownWordsFor(error) ?? (messageOf(error) || i18n.t(fallback)));
}

function ownWordsFor(error: unknown): string | null {
  if (isServerUnavailable(error)) return i18n.t('session.serverUnavailable');
  if (!(error instanceof ApiError)) return null;
  const { agent, folder, provider } = fieldsOf(error.details);
  if (error.code === 'folder_missing') return i18n.t('session.folderMissing', { folder: String(folder) });
  if (error.code === 'agent_not_found') return i18n.t('session.agentMissing', { agent: String(agent) });
  if (error.code === 'engine_config_invalid') return i18n.t('session.configInvalid');
  // The server gets a new key by a restart, which waits for the running tasks.
  if (error.code === 'no_model' && provider) return i18n.t('session.providerNotReady', { provider: String(provider) });
  return null;
}
