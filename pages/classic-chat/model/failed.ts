import { showHudToast } from '../../shell/base/hud-toast.ts';
import { i18n } from '../../shell/base/translation.ts';

/** Returns false. Shows a toast if the bridge has shown none, because the refusal had no message. */
export function failed(shownMessage = ''): false {
  if (shownMessage === '') showHudToast(i18n.t('common.requestFailed'));
  return false;
}
