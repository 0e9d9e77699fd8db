/*
 * Manages the keys of the router account and, when not embedded, shows the one key that this
 * machine uses. The two are loaded side by side and kept in separate state, because the list comes
 * from the account and the local key from the host's settings. Creating a key reloads only the
 * list. Whatever may change the local key ends in localKeyChanged, which brings the panel, its
 * owner and the rest of the window up to date.
 */
import type { ApiKeyStatus } from '@velmor/shared/actions/work';
import { KeyRound, Trash2 } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { dispatchWindowEvent } from '../../shell/base/window-events.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { Button } from '../../shell/kit/button.tsx';
import { useConfirm } from '../../shell/kit/confirm.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { PlusIcon } from '../../shell/kit/icons.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { SettingsCard, SettingsRow } from '../frame/settings-card.tsx';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { PLEXA_PROVIDER, type PlexaApiKey, plexaAccountClient } from '../model/plexa-account-client.ts';
import { workSettingsClient } from '../model/work-settings-client.ts';
import { CreateKeyDialog } from './create-key-dialog.tsx';
import { PlexaKeyTable } from './plexa-key-table.tsx';
import { RechargeButton } from './recharge-button.tsx';

interface PlexaKeysPanelProps {
  /** Inside the router's provider row, which shows the local key itself. */
  embedded?: boolean;
  /** Awaited after the local key was saved or deleted. */
  onConfigChanged?(): Promise<void>;
}

/** The keys of the user's router account. */
export function PlexaKeysPanel({ embedded = false, onConfigChanged }: PlexaKeysPanelProps) {
  const { t } = useTranslation();
  const confirm = useConfirm();
  /** Null until the account has answered once. */
  const [keys, setKeys] = useState<PlexaApiKey[] | null>(null);
  // Starts as true, so that the table shows a spinner before the first load and not the alert for
  // a failed one.
  const [loadingKeys, setLoadingKeys] = useState(true);
  // Null before the first answer and also when the host gives no status. The card then shows the
  // hint that nothing is configured.
  const [localKey, setLocalKey] = useState<ApiKeyStatus | null>(null);
  // The dialog is mounted only while this is true. Closing it drops its state, new key included,
  // and the next one starts with an empty form.
  const [creating, setCreating] = useState(false);

  // A failed load does not touch keys. If they were null they stay null, and the table offers a
  // retry; if a list was known, it stays on the screen.
  const loadKeys = useCallback(async () => {
    setLoadingKeys(true);
    const reply = await loggedAttempt('[PlexaKeysPanel] key list failed:', plexaAccountClient.keys());
    // A reply whose data has no records counts as an empty account. A reply without data does not
    // count as an answer.
    if (reply?.code === 0 && reply.data) setKeys(reply.data.records ?? []);
    setLoadingKeys(false);
  }, []);
  const loadLocalKey = useCallback(async () => {
    const request = workSettingsClient.getApiKeyStatus(PLEXA_PROVIDER);
    const status = await loggedAttempt('[PlexaKeysPanel] key status failed:', request);
    // Undefined means that the attempt failed, and the earlier status stays. Null is a result of
    // getApiKeyStatus and replaces it.
    if (status !== undefined) setLocalKey(status);
  }, []);
  // Both callbacks keep their identity, so this loads after mounting and not after later renders.
  // The void keeps the promise from being returned, since an effect may return only a cleanup
  // function.
  useEffect(() => void Promise.all([loadKeys(), loadLocalKey()]), [loadKeys, loadLocalKey]);

  // The order matters: first the panel's own status, then the owner's reload, and the event last.
  // Listeners such as the image routing settings therefore read their data after both are done.
  async function localKeyChanged() {
    await loadLocalKey();
    await onConfigChanged?.();
    dispatchWindowEvent('halden:providers-changed');
  }

  // Gives true only when the account has deleted the key, and only after the list and the local
  // key have been read again. A refusal shows the account's message, or the general text when
  // there is none.
  async function deleteKey({ id }: PlexaApiKey) {
    const reply = await loggedAttempt('[PlexaKeysPanel] delete failed:', plexaAccountClient.deleteKey({ id }));
    // When the deleted key was the local one, another has taken its place.
    if (reply?.code === 0) await Promise.all([loadKeys(), localKeyChanged()]);
    else toast.error(reply?.msg || t('apiKeys.deleteFailed'));
    return reply?.code === 0;
  }

  // Nothing is deleted before the user confirms. The key is bound here, so the answer applies to
  // the row that was clicked.
  const askToDelete = (key: PlexaApiKey) =>
    confirm({
      danger: true,
      title: t('apiKeys.deleteKeyTitle'),
      description: t('apiKeys.deleteKeyWarning'),
      confirmText: t('common.delete'),
      onConfirm: () => deleteKey(key),
    });

  // When embedded, the heading shows the number of keys only once they are known, so a failed
  // first load does not read as zero. The card for the local key is left out there, and the table
  // gets its compact rows.
  return (
    <div className={cn(embedded && 'mt-3 border-line border-t pt-3 pb-1')}>
      <div className="flex flex-wrap items-center gap-x-6 gap-y-2">
        <div className="min-w-48 flex-1">
          {embedded && (
            <div className="mb-0.5 flex items-center gap-2 text-row">
              <KeyRound size={14} className="text-ink-3" />
              <h5>{t('apiKeys.providerKeys')}</h5>
              {keys && <span className="text-cap text-ink-3">{t('apiKeys.keyCount', { count: keys.length })}</span>}
            </div>
          )}
          <p className={cn('text-pretty text-ink-3', embedded ? 'text-cap' : 'text-row')}>{t('apiKeys.plexaDesc')}</p>
        </div>
        <div className="flex gap-2">
          <RechargeButton />
          <Button look="primary" size="small" icon={<PlusIcon size={14} />} onClick={() => setCreating(true)}>
            {t('apiKeys.createKey')}
          </Button>
        </div>
      </div>
      {!embedded && <LocalKeyCard status={localKey} onDeleted={localKeyChanged} />}
      <PlexaKeyTable
        keys={keys}
        loading={loadingKeys}
        compact={embedded}
        onRetry={() => void loadKeys()}
        onDelete={askToDelete}
      />
      {creating && (
        <CreateKeyDialog
          onCreated={() => void loadKeys()}
          onSavedAsConfig={localKeyChanged}
          onClose={() => setCreating(false)}
        />
      )}
    </div>
  );
}

/** The key that this machine uses. Deleting it leaves the account's keys alone. */
function LocalKeyCard({ status, onDeleted }: { status: ApiKeyStatus | null; onDeleted(): Promise<void> }) {
  const { t } = useTranslation();
  const confirm = useConfirm();

  // Gives false when the host refuses or the attempt fails; the card then still shows the key.
  async function deleteKey() {
    const request = workSettingsClient.deleteApiKey(PLEXA_PROVIDER);
    if (!(await loggedAttempt('[PlexaKeysPanel] delete config failed:', request))) {
      toast.error(t('apiKeys.deleteFailed'));
      return false;
    }
    // The message comes before the reloads, so that the user need not wait for them to learn that
    // the key is gone.
    toast.success(t('apiKeys.currentConfigDeleted'));
    // This is the panel's localKeyChanged. It loads the status again, and that is what makes the
    // key disappear from the card.
    await onDeleted();
    return true;
  }

  const ask = () =>
    confirm({
      danger: true,
      title: t('apiKeys.deleteCurrentConfig'),
      description: t('apiKeys.deleteCurrentConfigContent', { provider: 'Plexa' }),
      confirmText: t('common.delete'),
      onConfirm: deleteKey,
    });

  return (
    <SettingsCard className="mt-4">
      <SettingsRow label={t('apiKeys.currentConfig')}>
        {status?.exists ? (
          <div className="flex items-center gap-3">
            <code className="text-cap text-ink-2">{status.maskedKey}</code>
            <Badge tone="ok">{t('apiKeys.configured')}</Badge>
            <IconButton size={28} title={t('common.delete')} onClick={ask}>
              <Trash2 className="text-bad" />
            </IconButton>
          </div>
        ) : (
          <span className="text-ink-3 text-row">{t('apiKeys.notConfiguredHint')}</span>
        )}
      </SettingsRow>
    </SettingsCard>
  );
}
