/*
 * Lists the published apps and opens the chosen one in the browser. usePublishedApps loads the
 * list for the current token and holds it with its loading and error state, AgentMarketPage passes
 * that on, and AppGrid decides between spinner, error, empty text and cards. The refresh button
 * and the retry button call the same `load`. The address of an app is fetched only when its card
 * is clicked.
 */
import type { PublishedApp } from '@velmor/shared/actions/brantle';
import { ArrowLeft, ArrowUpRight, Bot, CircleAlert, RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { cn } from '../../shell/base/class-names.ts';
import { messageOf } from '../../shell/base/error-message.ts';
import { i18n, useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { fetchPublishedApps, fetchWebAppUrl, openConsolePage } from '../model/brantle-client.ts';
import { PublishedAppCard } from './published-app-card.tsx';

/**
 * Only page 1 is requested, so this also limits how many apps can be shown. The hidden app is
 * removed afterwards and takes up one of these places.
 */
const PAGE_SIZE = 100;
/** A helper of the platform, not an app for users. */
const HIDDEN_APP = 'skill-installer';

/** The apps that are published on the agent platform. Each opens in the system's browser. */
export function AgentMarketPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  // An empty token becomes undefined, so that the requests carry no token instead of an empty one.
  const token = useLoginOpen().userInfo.token || undefined;
  const list = usePublishedApps(token);
  return (
    <div className="flex h-full flex-col">
      <TitleBar className="border-line border-b">
        <IconButton title={t('agentMarket.back')} className="-ml-2" onClick={() => void navigate(-1)}>
          <ArrowLeft />
        </IconButton>
        <h1 className="min-w-0 flex-1 truncate font-semibold text-ui">{t('agentMarket.title')}</h1>
        <Button
          look="text"
          className="no-drag text-accent-ink"
          title={t('agentMarket.officialMarket')}
          icon={<ArrowUpRight size={14} />}
          onClick={() => void openConsolePage('/explore/apps', token)}
        >
          {t('agentMarket.officialText')}
        </Button>
        <IconButton title={t('agentMarket.refresh')} disabled={list.loading} onClick={() => void list.load()}>
          <RefreshCw className={cn(list.loading && 'animate-spin')} />
        </IconButton>
      </TitleBar>
      <div className="@container min-h-0 flex-1 overflow-y-auto">
        <AppGrid {...list} token={token} />
      </div>
    </div>
  );
}

function AppGrid({ apps, loading, error, load, token }: ReturnType<typeof usePublishedApps> & { token?: string }) {
  const { t } = useTranslation();
  const [openingId, setOpeningId] = useState<string | null>(null);

  // Has three results: the browser opens, a warning says that the app is not open if there is no
  // address, or an error toast shows why a call failed. The card's loading state ends in all
  // three.
  async function open({ id, mode }: PublishedApp) {
    setOpeningId(id);
    try {
      const url = await fetchWebAppUrl(id, mode, token);
      if (url) await accountClient.openBrowser({ url });
      else toast.warning(t('agentMarket.appNotOpen'));
    } catch (failure) {
      toast.error(t('agentMarket.openFailed') + messageOf(failure));
    } finally {
      setOpeningId(null);
    }
  }

  // The spinner is only for a load with nothing to show yet. During a refresh the old cards stay,
  // and only the button in the title bar turns.
  if (loading && apps.length === 0) return <CenteredSpinner />;
  // Must come before the test for an empty list, because a failed load also has no apps and would
  // be reported as an empty market.
  if (error) {
    return (
      <EmptyState failed icon={CircleAlert} title={t('agentMarket.loadFailed')} description={error}>
        <Button size="small" onClick={() => void load()}>
          {t('common.retry')}
        </Button>
      </EmptyState>
    );
  }
  if (apps.length === 0) return <EmptyState icon={Bot} title={t('agentMarket.noApps')} />;
  return (
    <div className="mx-auto max-w-300 p-4 sm:p-6">
      <p className="mb-3 text-ink-3 text-row">{t('agentMarket.count', { count: apps.length })}</p>
      <div className="grid @2xl:grid-cols-3 @5xl:grid-cols-4 grid-cols-2 gap-3">
        {apps.map((app) => (
          <PublishedAppCard key={app.id} app={app} loading={openingId === app.id} onClick={() => void open(app)} />
        ))}
      </div>
    </div>
  );
}

function usePublishedApps(ssoToken: string | undefined) {
  // Loading starts as true because the effect runs only after the first render, which would
  // otherwise show the empty text for a moment.
  const [state, setState] = useState({ apps: [] as PublishedApp[], loading: true, error: '' });
  // An answer for the previous user must not replace the next one's.
  const latestLoad = useRef(0);
  const load = useCallback(async () => {
    // Each load takes the next number, and its answer counts only if no later one has started. If
    // load 1 answers after load 2 has begun, it is dropped, and load 2 alone ends the loading
    // state.
    const thisLoad = ++latestLoad.current;
    setState(({ apps }) => ({ apps, loading: true, error: '' }));
    const loaded = await loadApps(ssoToken);
    if (thisLoad === latestLoad.current) setState({ ...loaded, loading: false });
  }, [ssoToken]);
  // A new token makes a new `load`, and this starts it.
  useEffect(() => void load(), [load]);
  return { ...state, load };
}

/**
 * Turns a failed request into an error text instead of rejecting, which `load` relies on: it has
 * no catch, and a rejection would leave `loading` true.
 */
async function loadApps(ssoToken: string | undefined): Promise<{ apps: PublishedApp[]; error: string }> {
  try {
    const answer = await fetchPublishedApps({ page: 1, limit: PAGE_SIZE, ssoToken });
    if (!answer) return { apps: [], error: i18n.t('agentMarket.fetchFailed') };
    return { apps: (answer.data ?? []).filter(({ name }) => name !== HIDDEN_APP), error: '' };
  } catch (error) {
    // The error must not be empty, as AppGrid takes '' for success. Hence the general text if the
    // failure has no message.
    return { apps: [], error: messageOf(error) || i18n.t('agentMarket.loadFailed') };
  }
}
