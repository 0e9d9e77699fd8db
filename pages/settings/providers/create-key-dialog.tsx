/*
 * Works in two stages inside one dialog, and newKey decides which one shows. First comes the form,
 * whose create asks the account for a key. Then comes the key itself, which can be copied or
 * stored as the local key of this machine. A click beside the dialog closes it only in the first
 * stage.
 */
import { Input } from 'antd';
import { useId, useState } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { Field } from '../frame/settings-card.tsx';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { PLEXA_PROVIDER, plexaAccountClient } from '../model/plexa-account-client.ts';
import { workSettingsClient } from '../model/work-settings-client.ts';

interface CreateKeyDialogProps {
  /**
   * Called while the dialog still shows the key, so the owner must keep it mounted: the full key
   * is held only in this component's state.
   */
  onCreated(): void;
  /** The new key has become the local key of the router. */
  onSavedAsConfig(): Promise<void>;
  onClose(): void;
}

/** Creates a key of the router account and shows it in full, this once. */
export function CreateKeyDialog({ onCreated, onSavedAsConfig, onClose }: CreateKeyDialogProps) {
  const { t } = useTranslation();
  const nameId = useId();
  const [name, setName] = useState('');
  const [newKey, setNewKey] = useState('');
  // Shared by create and saveAsConfig. They belong to different stages, so one flag is enough.
  const [busy, setBusy] = useState(false);

  async function create() {
    // Enter does not go through the busy button. Without this line a second press during the
    // request would create a second key.
    if (busy) return;
    if (name.trim() === '') return toast.warning(t('apiKeys.keyNamePlaceholder'));
    setBusy(true);
    const request = plexaAccountClient.createKey({ name: name.trim() });
    const reply = await loggedAttempt('[PlexaKeysPanel] create failed:', request);
    setBusy(false);
    // An attempt that gave no reply has no code and lands here too. The general text then replaces
    // the missing message, as it does for an empty one.
    if (reply?.code !== 0) return toast.error(reply?.msg || t('apiKeys.createFailed'));
    // A success without a key leaves nothing to show, so it is reported as a failure and the form
    // stays.
    if (!reply.data?.apiKey) return toast.error(t('apiKeys.createFailed'));
    setNewKey(reply.data.apiKey);
    onCreated();
  }

  // The button stays busy until the owner has finished its own refresh, not only until the key is
  // stored.
  async function saveAsConfig() {
    setBusy(true);
    const request = workSettingsClient.saveApiKey(PLEXA_PROVIDER, newKey);
    const saved = await loggedAttempt('[PlexaKeysPanel] save failed:', request);
    if (saved) {
      toast.success(t('apiKeys.savedAsConfig'));
      await onSavedAsConfig();
    } else {
      // False is the host's refusal. Any other falsy result means that the attempt itself brought
      // no answer, and it gets the shorter text.
      toast.error(t(saved === false ? 'apiKeys.saveConfigFailed' : 'apiKeys.saveConfigFailedShort'));
    }
    setBusy(false);
  }

  // The browser can refuse access to the clipboard. The rejection is handled here because the
  // click handler drops the promise; the key can still be selected by hand.
  const copy = () =>
    navigator.clipboard.writeText(newKey).then(
      () => toast.success(t('common.copied')),
      (error: unknown) => rendererLogger.error('[PlexaKeysPanel] copy failed:', error),
    );

  return (
    // Nobody can read the new key again.
    <Dialog title={t('apiKeys.createKey')} width={480} maskCloses={newKey === ''} onDismiss={onClose}>
      {newKey ? (
        <>
          <p className="text-ink-2">{t('apiKeys.copyKeyHint')}</p>
          <code className="wrap-anywhere my-3 block select-all rounded-8 border border-line bg-code p-3 text-row">
            {newKey}
          </code>
          <p className="text-cap text-ink-3">{t('apiKeys.saveConfigHint')}</p>
          <DialogActions>
            <Button onClick={onClose}>{t('common.close')}</Button>
            <Button busy={busy} onClick={() => void saveAsConfig()}>
              {t('apiKeys.saveAsConfig')}
            </Button>
            <Button key="copy" autoFocus look="primary" onClick={() => void copy()}>
              {t('common.copy')}
            </Button>
          </DialogActions>
        </>
      ) : (
        <>
          <Field label={t('apiKeys.keyName')} htmlFor={nameId}>
            <Input
              data-autofocus
              id={nameId}
              placeholder={t('apiKeys.keyNamePlaceholder')}
              value={name}
              onChange={(event) => setName(event.target.value)}
              onPressEnter={(event) => !isComposing(event) && void create()}
            />
          </Field>
          <DialogActions>
            <Button onClick={onClose}>{t('common.cancel')}</Button>
            <Button look="primary" busy={busy} onClick={() => void create()}>
              {t('common.create')}
            </Button>
          </DialogActions>
        </>
      )}
    </Dialog>
  );
}
