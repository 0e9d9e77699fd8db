/*
 * Lists the hub's items under a search field and draws more of them as the user scrolls. The
 * loaded items are filtered by the search text, the first `rows` matches are drawn, and a marker
 * after them raises `rows` when it is reached. The search covers only what is loaded; a further
 * page comes through the button at the end, which passes `nextCursor` to `market.load`. Nothing is
 * installed here: a row and its button both hand the item to `onOpen`.
 */
import type { McpServerListing } from '@velmor/shared/actions/mcp';
import type { HubMcpItem } from '@velmor/shared/hub';
import { INSTALLABLE_MCP_PROFILE } from '@velmor/shared/mcp-entry';
import { Input } from 'antd';
import { Boxes, RefreshCw, Search } from 'lucide-react';
import { memo, useId, useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Button } from '../../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../../shell/kit/empty-state.tsx';
import { IconButton } from '../../../shell/kit/icon-button.tsx';
import { WhenReached } from '../../../shell/kit/when-reached.tsx';
import { ExtensionList, ExtensionListRow } from '../../list/extension-list-row.tsx';
import { filterMarket } from '../../model/mcp/mcp-market.ts';
import { ErrorLine } from '../entries/entry-list.tsx';
import type { McpMarket } from './use-mcp-market.ts';

interface MarketSectionProps {
  market: McpMarket;
  /**
   * An item counts as installed if an entry here has its `slug` as `name`.
   */
  installed: McpServerListing[];
  /**
   * Disables the install button of each row, not just that of the item being installed.
   */
  installing: boolean;
  /** Must keep its identity, so that a key press redraws only the rows that change. */
  onOpen(item: HubMcpItem): void;
}

/** Rows are drawn as the user scrolls to them: a key press costs the same with ten items as with a thousand. */
const ROWS_PER_STEP = 12;

export function MarketSection({ market, installed, installing, onOpen }: MarketSectionProps) {
  const { t } = useTranslation();
  // An `error` is shown above the matches and does not remove them. It also suppresses the empty
  // state, so a failed load is not reported as an empty market.
  const { items, loading, error, nextCursor } = market;
  // Kept together because each new search text starts again at 12 rows. With 30 matches, reaching
  // the marker twice gives 24 and then 36 rows; `slice` stops at 30, and the marker goes because
  // 30 > 36 is false. The marker has `rows` as its key, so each step mounts a new one, which can
  // report again even if it is in view at once.
  const [{ search, rows }, setView] = useState({ search: '', rows: ROWS_PER_STEP });
  const heading = useId();
  // If this is empty, the text below depends on `search`: with one it says that nothing matches,
  // without one that the market is empty. The spinner appears only if `items` itself is empty
  // during a load.
  const matches = filterMarket(items, search);

  return (
    <section aria-labelledby={heading} className="flex flex-col gap-2.5">
      <div className="flex flex-wrap items-center gap-x-1 gap-y-2">
        <h2 id={heading} className="font-semibold text-ui">
          {t('halden.mcp.market.title')}
        </h2>
        <IconButton
          size={28}
          title={t('halden.settingsPage.refresh')}
          disabled={loading}
          className="mr-auto"
          onClick={() => void market.load()}
        >
          <RefreshCw size={14} />
        </IconButton>
        <Input
          allowClear
          aria-label={t('halden.mcp.market.searchLabel')}
          placeholder={t('halden.mcp.market.search')}
          prefix={<Search size={14} className="text-ink-3" />}
          className="w-60 max-sm:w-full"
          value={search}
          onChange={({ target }) => setView({ search: target.value, rows: ROWS_PER_STEP })}
        />
      </div>
      <ErrorLine text={error} />
      {matches.length > 0 ? (
        <ExtensionList>
          {matches.slice(0, rows).map((item, place) => (
            <MarketRow
              // biome-ignore lint/suspicious/noArrayIndexKey: rows hold no state, and new texts cost less than new elements
              key={place}
              item={item}
              installed={installed.some(({ name }) => name === item.slug)}
              installing={installing}
              onOpen={onOpen}
            />
          ))}
        </ExtensionList>
      ) : (
        <div>
          {loading && items.length === 0 ? (
            <CenteredSpinner />
          ) : (
            !error && (
              <EmptyState icon={Boxes} title={t(search ? 'halden.mcp.market.noMatch' : 'halden.mcp.market.empty')} />
            )
          )}
        </div>
      )}
      {matches.length > rows && (
        <WhenReached key={rows} onReached={() => setView((view) => ({ ...view, rows: view.rows + ROWS_PER_STEP }))} />
      )}
      {nextCursor && (
        <Button size="small" busy={loading} className="self-center" onClick={() => void market.load(nextCursor)}>
          {t('halden.mcp.market.loadMore')}
        </Button>
      )}
    </section>
  );
}

interface MarketRowProps extends Pick<MarketSectionProps, 'installing' | 'onOpen'> {
  item: HubMcpItem;
  installed: boolean;
}

/**
 * Memoised because each key press in the search field redraws the section. A row is drawn again if
 * the item at its place has changed. `installed` comes as a boolean and not as the list, so a
 * reloaded list with the same servers leaves the row alone.
 */
const MarketRow = memo(function MarketRow({ item, installed, installing, onOpen }: MarketRowProps) {
  const { t } = useTranslation();
  // Missing parts are left out of the metadata, with no stray separator: version 1.1.0 in a group
  // `Travel` gives "v1.1.0 · Travel", without a group "v1.1.0", and an installed item shows just
  // its group.
  const { name, description, latestVersion, group, profile } = item;
  // An item that is not installable gets a text in place of the button, and being installed wins
  // over being incompatible. The row itself still opens its dialog.
  const installable = !installed && profile === INSTALLABLE_MCP_PROFILE;
  return (
    <ExtensionListRow
      icon={<Boxes />}
      name={name}
      description={description}
      // The installed version may be older than the latest.
      metadata={[!installed && latestVersion && `v${latestVersion}`, group?.name].filter(Boolean).join(' · ')}
      onDetail={() => onOpen(item)}
      action={
        installable ? (
          <Button
            size="small"
            aria-label={t('halden.mcp.market.installEntry', { name })}
            disabled={installing}
            onClick={() => onOpen(item)}
          >
            {t('common.install')}
          </Button>
        ) : (
          <span className="px-1.5 text-cap text-ink-3">
            {t(installed ? 'halden.mcp.local' : 'halden.mcp.market.incompatible')}
          </span>
        )
      }
    />
  );
});
