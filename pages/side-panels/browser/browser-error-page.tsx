import type { RefusalReason } from '@velmor/shared/refusal-reason';
import { GlobeX } from 'lucide-react';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { classifyLoadError, shownAddress } from '../model/browser/browser-address.ts';

interface BrowserErrorPageProps {
  error: string;
  /** Why the host has refused to open what the user has entered. */
  refusal?: RefusalReason;
  url: string;
  onRetry(): void;
  onEditAddress(): void;
}

/** Covers the browser area and says why it shows no page: the site, the file or the page's process may be the reason. */
export function BrowserErrorPage({ error, refusal, url, onRetry, onEditAddress }: BrowserErrorPageProps) {
  const { t } = useTranslation();
  const address = URL.parse(url)?.hostname || shownAddress(url);
  const description = address
    ? t('halden.browser.error.descriptionWithAddress', { address })
    : t('halden.browser.error.description');
  const kind = classifyLoadError(error, refusal);
  const reason = t(`halden.browser.error.reason.${kind}`);
  // The other reasons are problems of the connection.
  const hasOwnTitle = kind === 'stopped' || kind === 'missing' || kind === 'answered' || kind === 'notKept';
  const title = t(hasOwnTitle ? `halden.browser.error.${kind}Title` : 'halden.browser.error.title');
  return (
    <div className="absolute inset-0 z-10 bg-surface">
      <EmptyState failed icon={GlobeX} title={title} description={hasOwnTitle ? reason : description}>
        {!hasOwnTitle && <p className="-mt-2 text-ink-3 text-row">{reason}</p>}
        <div className="my-4 flex flex-wrap justify-center gap-2">
          <Button look="primary" onClick={onRetry}>
            {t('halden.browser.error.retry')}
          </Button>
          <Button onClick={onEditAddress}>{t('halden.browser.error.editAddress')}</Button>
        </div>
        <code className="select-text text-cap text-ink-3 wrap-anywhere">{error}</code>
      </EmptyState>
    </div>
  );
}
