/*
 * Asks for one provider's key and an optional model, and stores both through the host. save guards
 * against empty and repeated input and reports failure, while store does the writes. After a
 * failure the dialog stays open with the typed key, so that the user can try again.
 */
import { Input, Select } from 'antd';
import { Check } from 'lucide-react';
import { useId, useState } from 'react';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog, DialogActions } from '../../shell/kit/dialog.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { Field } from '../frame/settings-card.tsx';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { type ProviderAuthEntry, selectModel } from '../model/provider-entries.ts';
import { workSettingsClient } from '../model/work-settings-client.ts';

interface ApiKeyDialogProps {
  entry: ProviderAuthEntry;
  /**
   * Called on cancel and also after a successful save, just before onSaved.
   */
  onClose(): void;
  onSaved(): void;
}

/** Takes a provider's key and, with it, the model to use. */
export function ApiKeyDialog({ entry, onClose, onSaved }: ApiKeyDialogProps) {
  const { t } = useTranslation();
  const { models } = entry;
  const [keyId, selectId] = [useId(), useId()];
  const [typed, setTyped] = useState('');
  // Starts with the recommended model, or else the first. With models a and b, where b is
  // recommended, it is b; with an empty list it is undefined.
  const [modelId, setModelId] = useState((models.find(({ isRecommended }) => isRecommended) ?? models[0])?.id);
  const [saving, setSaving] = useState(false);
  // Spaces around a pasted key are dropped, and a key of spaces alone counts as empty.
  const key = typed.trim();

  // The key goes first. If it is refused, the model in use is left alone, so that no model is
  // selected on the strength of a key that was not stored.
  async function store() {
    if (!(await workSettingsClient.saveApiKey(entry.id, key))) return false;
    // After the select was cleared no model matches, and the present choice stays as it is.
    const model = models.find(({ id }) => id === modelId);
    if (model) await selectModel(entry, model);
    return true;
  }

  async function save() {
    // Enter in the field calls save directly, past the disabled button, so the same conditions are
    // needed here.
    if (key === '' || saving) return;
    setSaving(true);
    const saved = await loggedAttempt('[ProviderAuthPanel] save failed:', store());
    setSaving(false);
    if (!saved) return toast.error(t('providerAuth.saveFailed'));
    onClose();
    onSaved();
  }

  return (
    <Dialog title={`${t('providerAuth.configure')} ${entry.name}`} width={440} onDismiss={onClose}>
      <Field label="API Key" htmlFor={keyId}>
        <Input.Password
          data-autofocus
          id={keyId}
          autoComplete="off"
          placeholder="sk-..."
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
          onPressEnter={(event) => !isComposing(event) && void save()}
        />
      </Field>
      {models.length > 0 && (
        <Field label={t('providerAuth.defaultModelOptional')} htmlFor={selectId}>
          <Select
            id={selectId}
            allowClear
            className="w-full"
            placeholder={t('providerAuth.selectModel')}
            options={models.map(({ id, name }) => ({ value: id, label: name }))}
            value={modelId}
            onChange={setModelId}
          />
        </Field>
      )}
      <p className="mt-3 text-cap text-ink-3">{t('providerAuth.saveNote')}</p>
      <DialogActions>
        <Button onClick={onClose}>{t('common.cancel')}</Button>
        <Button look="primary" icon={<Check size={14} />} busy={saving} disabled={!key} onClick={() => void save()}>
          {t('common.save')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
