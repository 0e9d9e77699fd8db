/*
 * Turns a caught error into one toast. An `ApiError` with the code `no_model` and a provider name
 * takes a path of its own, which asks the host a question before it picks the text. Other errors
 * are shown at once, with the first text that exists: a translation for a known cause, the error's
 * own message, then the caller's fallback.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { ApiError, isServerUnavailable } from '../../../shell/agent-server/api-error.ts';
import { messageOf } from '../../../shell/base/error-message.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { callHost, SILENT } from '../../../shell/host/page-bridge.ts';
import { toast } from '../../../shell/kit/toast.ts';
import { toastPostponedKey } from '../../../shell/state/postponed-keys.ts';

/** Shows why an action of the user failed: the failure's own message, or ours if that would not help. */
export function showFailure(
  error: unknown,
  fallback: 'session.sendFailed' | 'session.stopFailed' | 'session.engineRestartFailed',
): void {
  const provider = providerWithoutModels(error);
  if (provider) void showProviderFailure(provider);
  else toast.error(ownWordsFor(error) ?? (messageOf(error) || i18n.t(fallback)));
}

function providerWithoutModels(error: unknown): string | null {
  // For other errors `fieldsOf` receives `false`, so this relies on it accepting values that are
  // no record.
  const { provider } = fieldsOf(error instanceof ApiError && error.code === 'no_model' && error.details);
  // An empty name counts as none, and the error then takes the ordinary path.
  return typeof provider === 'string' && provider ? provider : null;
}

/** The server gets a new key by a restart, which waits for the running tasks. */
async function showProviderFailure(provider: string): Promise<void> {
  const { data } = await callHost('halden:isKeyChangePostponed', {}, SILENT);
  // A reply without data counts as not postponed.
  if (data?.postponed) toastPostponedKey('error', i18n.t('session.providerNotReady', { provider }));
  else toast.error(i18n.t('session.providerUnavailable', { provider }));
}

function ownWordsFor(error: unknown): string | null {
  // Comes first, so that an unavailable server wins over whatever code the error carries. A null
  // from this function hands the choice back to `showFailure`.
  if (isServerUnavailable(error)) return i18n.t('session.serverUnavailable');
  if (!(error instanceof ApiError)) return null;
  const { agent, folder } = fieldsOf(error.details);
  if (error.code === 'folder_missing') return i18n.t('session.folderMissing', { folder: String(folder) });
  if (error.code === 'agent_not_found') return i18n.t('session.agentMissing', { agent: String(agent) });
  if (error.code === 'engine_config_invalid') return i18n.t('session.configInvalid');
  return null;
}
