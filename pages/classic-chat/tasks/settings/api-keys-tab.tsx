/*
 * Lists the model providers with the state of their keys, and lets the user add or delete a key
 * and switch the model. A hook loads providers, key states and selection as one list, and the tab
 * hands each row its share. A row does not alter the list itself: it calls the settings client and
 * then `onChanged`, which reloads everything. The screen therefore shows what the client reports,
 * not what the user has just clicked.
 */
import type { ApiKeyStatus, ModelProvider, ProviderModel, SelectedModel } from '@velmor/shared/actions/work';
import { Building2, KeyRound, Trash2 } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { SettingsCard } from '../../../settings/frame/settings-card.tsx';
import { loggedAttempt } from '../../../settings/model/logged-attempt.ts';
import { selectModel } from '../../../settings/model/provider-entries.ts';
import { workSettingsClient } from '../../../settings/model/work-settings-client.ts';
import { ModelSelect } from '../../../settings/providers/model-select.tsx';
import { i18n, useTranslation } from '../../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../../shell/base/window-events.ts';
import { Badge } from '../../../shell/kit/badge.tsx';
import { Button } from '../../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../../shell/kit/centered-spinner.tsx';
import { useConfirm } from '../../../shell/kit/confirm.tsx';
import { EmptyState } from '../../../shell/kit/empty-state.tsx';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { toast } from '../../../shell/kit/toast.ts';
import { ConfigureKeyDialog } from './configure-key-dialog.tsx';

/**
 * `keys` is indexed by provider id and may lack an entry; `selected` is null when no model is
 * chosen.
 */
interface KeyList {
  providers: ModelProvider[];
  keys: Record<string, ApiKeyStatus>;
  selected: SelectedModel | null;
}

/** The model providers, their keys, and the model that tasks use. */
export function ApiKeysTab() {
  const { t } = useTranslation();
  const { list, reload } = useKeyList();
  if (!list) return <CenteredSpinner />;

  const { providers, keys, selected } = list;
  // The message appears at once, but the window event waits for the reload, so this tab has
  // finished its own loading when listeners elsewhere react. Callers that await this continue
  // after both.
  const onChanged = async (message: string) => {
    toast.success(message);
    await reload();
    dispatchWindowEvent('halden:providers-changed');
  };
  return (
    <section>
      <div className="flex items-center gap-2.5">
        <h2 className="shrink-0 font-semibold">{t('work.settings.apiKeysConfig')}</h2>
        {selected && (
          <Badge tone="neutral">
            {t('work.settings.currentProvider')}
            {selected.displayName || selected.model}
          </Badge>
        )}
      </div>
      <p className="mt-1 mb-3 text-ink-3 text-row">{t('work.settings.apiKeysDesc')}</p>
      <SettingsCard>
        {providers.map((provider) => (
          <ProviderKeyRow
            key={provider.id}
            provider={provider}
            status={keys[provider.id]}
            selectedModelId={selected?.provider === provider.id ? selected.model : undefined}
            onChanged={onChanged}
          />
        ))}
        {providers.length === 0 && <EmptyState icon={KeyRound} title={t('providerAuth.noProviders')} />}
      </SettingsCard>
    </section>
  );
}

/** Show the spinner only during the first load. Later the rows stay, and so does the keyboard focus. */
function useKeyList() {
  // Undefined means that the first load has not finished, which is the only state with a spinner.
  const [list, setList] = useState<KeyList>();
  // The empty dependency list keeps `reload` the same function, so the effect below loads once per
  // mount. That is why the text comes from `i18n` and not from the hook's `t`, which would be a
  // dependency.
  const reload = useCallback(async () => {
    const loaded = await loggedAttempt('[WorkSettings] load failed:', loadKeyList());
    if (!loaded) toast.error(i18n.t('work.settings.loadFailed'));
    // A failed reload keeps the rows already shown. If the first load fails there is nothing to
    // keep, so an empty list takes its place; left undefined, it would show the spinner forever.
    setList((before) => loaded ?? before ?? { providers: [], keys: {}, selected: null });
  }, []);
  useEffect(() => void reload(), [reload]);
  return { list, reload };
}

/**
 * The calls run one after another, and a rejection in one of them rejects the whole load, so a
 * partly filled list is never returned. A missing answer for providers or keys counts as empty.
 */
async function loadKeyList(): Promise<KeyList> {
  const providers = (await workSettingsClient.getAvailableProviders()) ?? [];
  const keys = (await workSettingsClient.getAllApiKeyStatus()) ?? {};
  return { providers, keys, selected: await workSettingsClient.getSelectedModel() };
}

interface ProviderKeyRowProps {
  provider: ModelProvider;
  /**
   * Undefined if the key states have no entry for this provider; the row then treats it as having
   * no key.
   */
  status: ApiKeyStatus | undefined;
  /** The selected model, if it belongs to this provider. */
  selectedModelId: string | undefined;
  onChanged(message: string): Promise<void>;
}

/**
 * Key and model choice are separate conditions. A status with `exists` false and `keyless` true
 * still offers the model choice if there are models, next to the button for configuring a key.
 * Without a key and without `keyless`, only the button is shown.
 */
function ProviderKeyRow({ provider, status, selectedModelId, onChanged }: ProviderKeyRowProps) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  // The dialog is mounted only while this is true, so each opening starts with an empty key field
  // and the preselected model.
  const [configuring, setConfiguring] = useState(false);
  const { id, name, models } = provider;

  // The selection is not changed in advance. It follows from the reload in `onChanged`, so after a
  // failed switch the row still passes the former model to the select.
  async function switchTo(model: ProviderModel) {
    const switched = await loggedAttempt('[WorkSettings] switch model failed:', selectModel(provider, model));
    if (switched) await onChanged(t('work.settings.switchedTo', { name: model.name }));
    else toast.error(t('work.settings.switchFailed'));
  }

  // The result has three cases: true reloads the list before this returns, undefined gives the
  // failure message, and false ends without a message from here. The confirmation receives true
  // only in the first case.
  async function deleteKey() {
    const deleted = await loggedAttempt('[WorkSettings] delete failed:', workSettingsClient.deleteApiKey(id));
    if (deleted) await onChanged(t('work.settings.deleteSuccess'));
    else if (deleted === undefined) toast.error(t('work.settings.deleteFailed'));
    return deleted === true;
  }
  const askToDelete = () =>
    confirm({
      danger: true,
      title: t('common.confirm'),
      description: t('work.settings.deleteConfirm', { providerName: name }),
      confirmText: t('common.delete'),
      onConfirm: deleteKey,
    });

  return (
    <section aria-label={name} className="px-4 py-3">
      <div className="flex flex-wrap items-center justify-end gap-x-3 gap-y-1">
        <div className="grid size-8 shrink-0 place-items-center rounded-8 bg-surface-3 text-ink-2 max-sm:hidden">
          <Building2 />
        </div>
        <div className="min-w-28 flex-1">
          <div className="flex items-center gap-2">
            <h3 className="truncate font-medium">{name}</h3>
            {selectedModelId !== undefined && <Badge tone="accent">{t('common.using')}</Badge>}
          </div>
          {status?.exists && <code className="block truncate text-cap text-ink-3">{status.maskedKey}</code>}
        </div>
        {status?.exists ? (
          <>
            <Badge tone="ok">{t('common.configured')}</Badge>
            <IconButton size={28} title={t('common.delete')} onClick={askToDelete}>
              <Trash2 />
            </IconButton>
          </>
        ) : (
          <Button size="small" onClick={() => setConfiguring(true)}>
            {t('common.config')}
          </Button>
        )}
      </div>
      {(status?.exists || status?.keyless) && models.length > 0 && (
        <div className="sm:pl-11">
          <ModelSelect
            label={t('work.settings.selectModel')}
            models={models}
            selectedId={selectedModelId}
            onSelect={(model) => void switchTo(model)}
          />
        </div>
      )}
      {configuring && (
        <ConfigureKeyDialog provider={provider} onClose={() => setConfiguring(false)} onSaved={onChanged} />
      )}
    </section>
  );
}
