/*
 * Lists the model providers and names the selected model above them. useProviderList holds the
 * list and the loading flag, and its reload serves the refresh button as well as each row. The
 * large spinner and the empty state appear only without entries; otherwise a running load shows
 * just in the refresh button.
 */
import { KeyRound, RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { Badge } from '../../shell/kit/badge.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { SettingsCard } from '../frame/settings-card.tsx';
import { loggedAttempt } from '../model/logged-attempt.ts';
import { loadProviderList, type ProviderList } from '../model/provider-entries.ts';
import { ProviderRow } from './provider-row.tsx';

/** The model providers with their keys. The rows stay during a reload: a dialog of theirs may be showing a new key. */
export function ProviderAuthPanel() {
  const { t } = useTranslation();
  const { entries, selectedModel, loading, reload } = useProviderList();

  return (
    <section>
      <div className="mb-2.5 flex items-center gap-2.5">
        <h3 className="shrink-0 font-semibold">{t('providerAuth.modelProviders')}</h3>
        {selectedModel && (
          <Badge tone="neutral">
            {t('providerAuth.current')}：{selectedModel.displayName || selectedModel.model}
          </Badge>
        )}
        <IconButton size={28} title={t('providerAuth.refresh')} className="ml-auto" onClick={() => void reload()}>
          {loading && entries.length > 0 ? <Spinner size={14} /> : <RefreshCw size={14} />}
        </IconButton>
      </div>
      <SettingsCard>
        {entries.map((entry) => (
          <ProviderRow key={entry.id} entry={entry} selectedModelId={selectedModel?.model} reload={reload} />
        ))}
        {entries.length === 0 &&
          (loading ? <CenteredSpinner /> : <EmptyState icon={KeyRound} title={t('providerAuth.noProviders')} />)}
      </SettingsCard>
    </section>
  );
}

function useProviderList() {
  const [list, setList] = useState<ProviderList>({ entries: [], selectedModel: null });
  const [loading, setLoading] = useState(true);
  // Number of the newest load. It is a ref because a change must not render again and a running
  // load must see the present value.
  const latestLoad = useRef(0);

  // If load 2 starts while load 1 is running, load 1 finds 1 against 2 and stops, whichever ends
  // first. Only load 2 then changes the list.
  const reload = useCallback(async () => {
    const ownLoad = ++latestLoad.current;
    setLoading(true);
    const loaded = await loggedAttempt('[ProviderAuthPanel] load failed:', loadProviderList());
    // Must come before the lines below. An overtaken load would otherwise put back an older list,
    // report an error that no longer matters, or end the spinner while the newer load is still
    // running.
    if (ownLoad !== latestLoad.current) return;
    // A failed load keeps the rows that are already shown.
    if (loaded) setList(loaded);
    else toast.error(i18n.t('providerAuth.loadFailed'));
    setLoading(false);
  }, []);
  useEffect(() => void reload(), [reload]);

  return { ...list, loading, reload };
}
