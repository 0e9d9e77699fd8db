/*
 * Asks for a provider's key and, if the provider has models, for the model to use. Saving stores
 * the key first and then selects the model, and each combination of outcomes leads to its own
 * message. The dialog closes only on full success; after a warning or a failure it stays open with
 * the input kept.
 */
import type { ModelProvider } from '@velmor/shared/actions/work';
import { Input, Select } from 'antd';
import { useId, useState } from 'react';
import { Field } from '../../../settings/frame/settings-card.tsx';
import { loggedAttempt } from '../../../settings/model/logged-attempt.ts';
import { selectModel } from '../../../settings/model/provider-entries.ts';
import { workSettingsClient } from '../../../settings/model/work-settings-client.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../../shell/kit/dialog.tsx';
import { toast } from '../../../shell/kit/toast.ts';

interface ConfigureKeyDialogProps {
  provider: ModelProvider;
  onClose(): void;
  onSaved(message: string): Promise<void>;
}

/** Asks for a provider's key and the model to use. */
export function ConfigureKeyDialog({ provider, onClose, onSaved }: ConfigureKeyDialogProps) {
  const { t } = useTranslation();
  const { id, name, models } = provider;
  const [keyId, selectId] = [useId(), useId()];
  const [typed, setTyped] = useState('');
  // Preselects the first recommended model, or else the first in the list. Without models it is
  // undefined, and the field is not shown.
  const [modelId, setModelId] = useState((models.find(({ isRecommended }) => isRecommended) ?? models[0])?.id);
  const [saving, setSaving] = useState(false);
  // Pasted keys often carry blanks: ' abc ' is stored as 'abc'. Input of blanks alone becomes
  // empty and keeps the save button disabled.
  const key = typed.trim();

  /** Stores the key and the model. Returns the message for the user, or none when the key was not stored. */
  async function store(): Promise<{ saved?: string; warning?: string }> {
    // The key has to be stored before the model is selected. If that fails, the empty result leads
    // to the failure message and the selection is left alone.
    if (!(await workSettingsClient.saveApiKey(id, key))) return {};
    const model = models.find((each) => each.id === modelId);
    if (!model) return { saved: t('work.settings.saved') };
    // By now the key is stored, so a failed selection is a warning and not a failure.
    if (!(await selectModel(provider, model))) return { warning: t('work.settings.keySavedWarn') };
    return { saved: t('work.settings.saveAndSwitch', { modelName: model.name }) };
  }

  async function save() {
    setSaving(true);
    // An attempt without a result becomes an empty object and so ends in the same failure message
    // as a key that was not stored.
    const { saved, warning } = (await loggedAttempt('[WorkSettings] save failed:', store())) ?? {};
    setSaving(false);
    if (warning) return toast.warning(warning);
    if (!saved) return toast.error(t('work.settings.saveFailed'));
    // Closes first, because `onSaved` may take a while and the dialog should not wait for it.
    onClose();
    await onSaved(saved);
  }

  return (
    <Dialog title={t('work.settings.configProvider', { providerName: name })} width={440} onDismiss={onClose}>
      {models.length > 0 && (
        <Field label={t('work.settings.modelLabel')} htmlFor={selectId}>
          <Select
            id={selectId}
            className="w-full"
            options={models.map((model) => ({ value: model.id, label: model.name }))}
            value={modelId}
            onChange={setModelId}
          />
        </Field>
      )}
      <Field label="API Key" htmlFor={keyId}>
        <Input.Password
          id={keyId}
          autoComplete="off"
          placeholder={t('work.settings.keyPlaceholder')}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      </Field>
      <DialogActions>
        <Button onClick={onClose}>{t('common.cancel')}</Button>
        <Button look="primary" busy={saving} disabled={key === ''} onClick={() => void save()}>
          {t('common.save')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
