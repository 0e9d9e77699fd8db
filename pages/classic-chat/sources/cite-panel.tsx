/*
 * Lists the web pages behind an answer in a panel beside the conversation. The results come from
 * the research context, and each becomes a row whose click hands the page to `accountClient` to
 * open it in a browser. Only http and https addresses can be opened; other rows stay visible but
 * disabled.
 */
import type { SearchResult } from '@velmor/shared/search-result';
import { Globe, X } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { accountClient } from '../../shell/host/account-client.ts';
import { useEscape } from '../../shell/kit/escape.ts';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { useLayout } from '../../shell/state/layout-state.tsx';
import { TitleBar } from '../../shell/state/title-bar.tsx';
import { isWebAddress } from '../model/web-address.ts';
import { useResearchContext } from './research-provider.tsx';

/**
 * Names both the picture and the default globe, so a screen reader announces either in the same
 * way.
 */
const ICON_TEXT = 'image';

/** The web pages that an answer cites. In a narrow window the panel covers the conversation. */
export function CitePanel() {
  const { t } = useTranslation();
  const { smallScreen } = useLayout();
  const { searchResultList, setIsOpenKeyPoints } = useResearchContext();
  // Only hides the panel. The results stay in the context until other sources are shown or the
  // user signs out.
  const close = () => setIsOpenKeyPoints(false);
  // Escape does the same as the close button. `coversPage` follows the narrow layout, where the
  // panel lies over the conversation.
  useEscape(true, close, { coversPage: smallScreen });
  return (
    <aside
      aria-label={t('summary.cite')}
      className={cn(
        'flex flex-col bg-surface',
        smallScreen ? 'absolute inset-0 z-20' : 'relative w-80 shrink-0 border-line border-l',
      )}
    >
      <TitleBar className="pl-5 pr-3">
        <h2 className="flex-1 text-center font-semibold text-ui">{t('summary.cite')}</h2>
        <IconButton size={28} title={t('common.close')} className="rounded-full" onClick={close}>
          <X />
        </IconButton>
      </TitleBar>
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-4">
        <CiteList referenceDataList={searchResultList} />
      </div>
    </aside>
  );
}

/** @public */
export function CiteList({ referenceDataList }: { referenceDataList?: readonly SearchResult[] }) {
  const { t } = useTranslation();
  // A missing list and an empty one are treated alike.
  if (!referenceDataList?.length) return <p className="py-6 text-center text-ink-3 text-row">{t('cite.noCiteData')}</p>;
  return (
    <ul>
      {referenceDataList.map((page, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the cloud may number two pages alike, and the list never reorders.
        <li key={index}>
          <CitedPage page={page} />
        </li>
      ))}
    </ul>
  );
}

/**
 * `detail` is the click count: 1 for a single click, 2 for the second of a double click, and 0
 * when the button is pressed by keyboard, which therefore works too.
 */
function CitedPage({ page }: { page: SearchResult }) {
  const { t } = useTranslation();
  // A result without an address gets a disabled row, since `isWebAddress` needs a scheme. The
  // fallbacks below use `||`, so an empty name or site name is replaced just like a missing one.
  const { url = '', name, siteName, display_url: address, siteIcon } = page;
  return (
    <button
      type="button"
      title={name || url}
      disabled={!isWebAddress(url)}
      // The first click of a double click has opened the page.
      onClick={({ detail }) => detail < 2 && void accountClient.openBrowser({ ...page, url })}
      className="flex w-full items-center gap-3 rounded-8 px-3 py-2 text-left -outline-offset-2 transition-colors enabled:cursor-pointer enabled:hover:bg-hover"
    >
      <span className="grid size-7 shrink-0 place-items-center overflow-hidden rounded-full border border-line bg-surface">
        {/* The new key makes sure that a page in this row never shows the previous page's picture. */}
        <SiteIcon key={siteIcon} src={siteIcon} />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate text-row">{name || t('cite.unknownRef')}</span>
        <span className="block truncate text-cap text-ink-3">{siteName || address}</span>
      </span>
    </button>
  );
}

/** The site's own icon, or a default one. */
function SiteIcon({ src }: { src?: string }) {
  // Stays true for the life of this icon, so a failed picture is not requested again on each
  // render. The `key` in the row gives another address a fresh start.
  const [broken, setBroken] = useState(false);
  if (!src || broken) return <Globe size={14} role="img" aria-label={ICON_TEXT} className="text-ink-3" />;
  return <img src={src} alt={ICON_TEXT} className="size-5" onError={() => setBroken(true)} />;
}
