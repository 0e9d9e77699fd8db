/*
 * Shows one provider with its key status, its model picker and the actions that fit its state: a
 * row with a stored key offers deletion, a row without one offers sign-up and key entry. The small
 * components below send their own request and show their own failure toast. A success goes back
 * through the row's `onChanged`, which reloads the entries, so the row is redrawn from fresh props
 * and keeps no copy of the provider's state.
 */
import type { ProviderModel } from '@velmor/shared/actions/work';
import { Building2, RefreshCw, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { openForeignLink } from '../../shell/kit/external-link.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { PLEXA_PROVIDER } from '../model/plexa-account-client.ts';
import { type ProviderAuthEntry, selectModel } from '../model/provider-entries.ts';
import { workSettingsClient } from '../model/work-settings-client.ts';
import { ApiKeyDialog } from './api-key-dialog.tsx';
import { ModelSelect } from './model-select.tsx';
import { PlexaKeysPanel } from './plexa-keys-panel.tsx';

interface ProviderRowProps {
  entry: ProviderAuthEntry;
  /**
   * Passed on to the picker only while this provider is in use. Other rows get `undefined`, so a
   * model is never marked as selected in a provider that is not active.
   */
  selectedModelId: string | undefined;
  /**
   * Also handed straight to the Plexa keys panel, whose config changes therefore reload the
   * entries without a toast or a window event from this row.
   */
  reload(): Promise<void>;
}

interface ChangeProps {
  entry: ProviderAuthEntry;
  /** Reports a change that the host has accepted. */
  onChanged(message: string): Promise<void>;
}

export function ProviderRow({ entry, selectedModelId, reload }: ProviderRowProps) {
  const { t } = useTranslation();
  const { id, name, apiKeyStatus, usable, inUse, models } = entry;

  // The reload is awaited before the window event goes out, so listeners hear of the change only
  // once this row's own reload has finished. If the reload rejects, the event is not sent.
  async function onChanged(message: string) {
    toast.success(message);
    await reload();
    dispatchWindowEvent('halden:providers-changed');
  }
  // Success is judged by a truthy result of the logged attempt. Any falsy result gives the error
  // toast and skips the reload, so the picker keeps showing the earlier selection.
  async function switchTo(model: ProviderModel) {
    const switched = await loggedAttempt('[ProviderAuthPanel] switch model failed:', selectModel(entry, model));
    if (switched) await onChanged(t('providerAuth.switchTo', { name: model.name }));
    else toast.error(t('providerAuth.switchFailed'));
  }

  return (
    <section aria-label={name} className="px-4 py-3">
      <div className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1">
        <div className="grid size-8 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2 max-sm:hidden">
          <Building2 />
        </div>
        <div className="min-w-28 flex-1">
          <div className="flex items-center gap-2">
            <h4 className="truncate font-medium">{name}</h4>
            {inUse && (
              <span className="shrink-0">
                <Badge tone="accent">{t('providerAuth.inUse')}</Badge>
              </span>
            )}
          </div>
          {apiKeyStatus?.exists && <code className="block truncate text-cap text-ink-3">{apiKeyStatus.maskedKey}</code>}
        </div>
        {id === PLEXA_PROVIDER && <RefreshModelsButton onChanged={onChanged} />}
        {apiKeyStatus?.exists ? (
          <StoredKeyActions entry={entry} onChanged={onChanged} />
        ) : (
          <MissingKeyActions entry={entry} onChanged={onChanged} />
        )}
      </div>
      <div className="sm:pl-11">
        {usable && models.length > 0 && (
          <ModelSelect
            label={t('providerAuth.selectModel')}
            models={models}
            selectedId={inUse ? selectedModelId : undefined}
            onSelect={(model) => void switchTo(model)}
          />
        )}
        {id === PLEXA_PROVIDER && <PlexaKeysPanel embedded onConfigChanged={reload} />}
      </div>
    </section>
  );
}

/**
 * Rendered only in the Plexa row. `refreshing` stays set through the request and the reload that
 * follows it, which blocks a second click until the new models are in the row.
 */
function RefreshModelsButton({ onChanged }: Pick<ChangeProps, 'onChanged'>) {
  const { t } = useTranslation();
  const [refreshing, setRefreshing] = useState(false);

  async function refresh() {
    setRefreshing(true);
    const request = workSettingsClient.refreshPlexaModels('cn');
    const refreshed = await loggedAttempt('[ProviderAuthPanel] refresh plexa models failed:', request);
    // The test is on the reply and not on its count: a reply of `{ count: 0 }` is still a success
    // and reports 0 models.
    if (refreshed) await onChanged(t('providerAuth.modelsRefreshed', { count: refreshed.count }));
    else toast.error(t('providerAuth.refreshFailed'));
    setRefreshing(false);
  }

  return (
    <IconButton size={28} title={t('providerAuth.refreshModels')} disabled={refreshing} onClick={() => void refresh()}>
      {refreshing ? <Spinner size={14} /> : <RefreshCw size={14} />}
    </IconButton>
  );
}

function StoredKeyActions({ entry, onChanged }: ChangeProps) {
  const { t } = useTranslation();
  const confirm = useConfirm();

  // Runs as the confirmation's `onConfirm`, so nothing is sent until the user agrees. After a
  // success the reload should bring an entry without a key, and the row then swaps these actions
  // for those of a missing key.
  async function deleteKey() {
    const request = workSettingsClient.deleteApiKey(entry.id);
    const deleted = await loggedAttempt('[ProviderAuthPanel] delete failed:', request);
    if (deleted) await onChanged(t('providerAuth.deleted'));
    else toast.error(t('providerAuth.deleteFailed'));
    // Turns a missing result into `false`, so that the confirmation receives a plain boolean.
    return deleted === true;
  }

  // The question names the provider, and falls back to its id when the name is empty.
  const ask = () =>
    confirm({
      danger: true,
      title: t('providerAuth.deleteApiKey'),
      description: t('providerAuth.deleteConfirmContent', { name: entry.name || entry.id }),
      confirmText: t('common.delete'),
      onConfirm: deleteKey,
    });

  return (
    <>
      <Badge tone="ok">{t('providerAuth.configured')}</Badge>
      <IconButton size={28} title={t('common.delete')} onClick={ask}>
        <Trash2 />
      </IconButton>
    </>
  );
}

/**
 * Once a saved key shows up in the reloaded entry, the row renders the stored-key actions instead,
 * which unmounts this component together with its dialog.
 */
function MissingKeyActions({ entry, onChanged }: ChangeProps) {
  const { t } = useTranslation();
  // The dialog is mounted only while this is true, so each opening starts with new component state
  // and nothing typed earlier is kept in it.
  const [configuring, setConfiguring] = useState(false);
  // Held in a constant so that the check for a present value still counts inside the click
  // handler. TypeScript would not keep that narrowing for `entry.signup` in a callback.
  const { signup } = entry;
  return (
    <>
      {signup && (
        <Button look="text" size="small" title={t('providerAuth.goSignup')} onClick={() => openForeignLink(signup)}>
          {t('providerAuth.signup')}
        </Button>
      )}
      <Button size="small" onClick={() => setConfiguring(true)}>
        {t('providerAuth.configure')}
      </Button>
      {configuring && (
        <ApiKeyDialog
          entry={entry}
          onClose={() => setConfiguring(false)}
          onSaved={() => void onChanged(t('providerAuth.apiKeySaved'))}
        />
      )}
    </>
  );
}
