/*
 * Puts the MCP tab together: the installed and the held-back entries behind two tabs, the market
 * below them, and one dialog on top. `useGlobalMcps` holds the lists, the running tasks and the
 * open dialog; buttons here call `setDialog`, and `PageDialog` draws what was set. The page itself
 * keeps just the chosen tab and whether the installed list is unfolded. The pending tab is offered
 * while there are pending entries, and the page goes back to the installed one when they run out.
 */
import type { HubMcpItem } from '@velmor/shared/hub';
import { Boxes, CircleX, Plus } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useWindowEvent } from '../../shell/base/use-window-event.ts';
import { Button } from '../../shell/kit/button.tsx';
import { CenteredSpinner } from '../../shell/kit/centered-spinner.tsx';
import { EmptyState } from '../../shell/kit/empty-state.tsx';
import { PageShell } from '../../shell/kit/page-shell.tsx';
import { toast } from '../../shell/kit/toast.ts';
import { EMPTY_MCP_FORM, formOfEntry } from '../model/mcp/mcp-config-form.ts';
import { takeGotoPendingMcp } from '../model/mcp/pending-mcp-jump.ts';
import { FoldedList } from './entries/entry-list.tsx';
import { PendingList } from './entries/pending-list.tsx';
import { InstalledRow } from './page/installed-row.tsx';
import { MarketSection } from './page/market-section.tsx';
import { PageDialog } from './page/page-dialogs.tsx';
import { type GlobalMcps, useGlobalMcps } from './page/use-global-mcps.ts';
import { useMcpMarket } from './page/use-mcp-market.ts';
import { RequiredConnections } from './workspace/required-connections.tsx';

type Tab = 'installed' | 'pending';

const FOLDED_ROWS = 2;

/** The MCP tab of the extensions page: the servers of the global configuration, and the hub's market. */
export function McpExtensionsPage() {
  const { t } = useTranslation();
  const [tab, setTab] = useState<Tab>('installed');
  const [showAll, setShowAll] = useState(false);
  const market = useMcpMarket();
  // Whenever the hook calls this, the installed tab comes to the front with its list unfolded, so
  // that a row past the fold is in view too.
  const mcps = useGlobalMcps(() => {
    setTab('installed');
    setShowAll(true);
  });
  const { installed, pending, required, loaded, setDialog } = mcps;
  const hasPending = pending.items.length > 0;
  // `MarketSection` needs a stable function here, because its rows are memoised and a new one on
  // each draw would redraw them all. It stays stable as long as `setDialog` does.
  const openMarketItem = useCallback((item: HubMcpItem) => setDialog({ kind: 'install', item }), [setDialog]);

  // A jump may have been asked for before this page was mounted, when its listener below did not
  // exist yet.
  useEffect(() => {
    if (takeGotoPendingMcp()) setTab('pending');
  }, []);
  // For a page that is already open. The event itself is the request, so the result of the call is
  // not looked at and the tab changes in either case.
  useWindowEvent('halden:mcp-goto-pending', () => {
    takeGotoPendingMcp();
    setTab('pending');
  });
  // Set while drawing and not in an effect, so React draws again with the installed tab before an
  // empty one reaches the screen; the condition is false from then on, which ends the repetition.
  // `loading` must be checked: after a jump the list can still be [] because its first load is
  // running, and without the check the page would leave the pending tab before the entries arrive.
  if (tab === 'pending' && !hasPending && !pending.loading) setTab('installed');

  return (
    <PageShell
      description={t('halden.extensions.mcpToolsDesc')}
      actions={
        <Button
          look="primary"
          icon={<Plus size={14} />}
          onClick={() => setDialog({ kind: 'entry', form: EMPTY_MCP_FORM })}
        >
          {t('halden.mcp.add')}
        </Button>
      }
    >
      <div className="flex flex-col gap-5">
        {required.length > 0 && (
          <RequiredConnections
            required={required}
            items={loaded.items}
            loading={loaded.loading}
            reload={mcps.reload}
            onAuthorize={(name) => setDialog({ kind: 'auth', name })}
            onFailure={toast.error}
          />
        )}
        <section>
          <div className="mb-3 flex gap-5">
            <TabButton selected={tab === 'installed'} underlined={hasPending} onClick={() => setTab('installed')}>
              {`${t('halden.mcp.local')} (${installed.data.length})`}
            </TabButton>
            {hasPending && (
              <TabButton selected={tab === 'pending'} underlined onClick={() => setTab('pending')}>
                {`${t('halden.mcp.pending')} (${pending.items.length})`}
              </TabButton>
            )}
          </div>
          <div>
            {tab === 'installed' && <InstalledList mcps={mcps} showAll={showAll} onShowAll={setShowAll} />}
            {tab === 'pending' && hasPending && (
              <PendingList
                pending={pending}
                onEdit={({ name, config }) =>
                  setDialog({ kind: 'entry', form: formOfEntry(name, config), heldBack: true })
                }
              />
            )}
          </div>
        </section>
        <MarketSection
          market={market}
          installed={installed.data}
          installing={mcps.installing.anyRuns}
          onOpen={openMarketItem}
        />
      </div>
      <PageDialog mcps={mcps} marketItems={market.items} />
    </PageShell>
  );
}

interface TabButtonProps {
  selected: boolean;
  /** If there is only one tab, it is shown as a heading. */
  underlined: boolean;
  onClick(): void;
  children: string;
}

/**
 * The bottom border is there in each state and only its colour changes, so selecting a tab does
 * not move the text.
 */
function TabButton({ selected, underlined, onClick, children }: TabButtonProps) {
  return (
    <button
      type="button"
      aria-pressed={selected}
      className={cn(
        'border-transparent border-b-2 py-0.5 text-ui tabular-nums -outline-offset-2 transition-colors',
        selected ? 'font-medium' : 'text-ink-2 hover:text-ink-1',
        selected && underlined && 'border-accent',
      )}
      onClick={onClick}
    >
      {children}
    </button>
  );
}

interface InstalledListProps {
  mcps: GlobalMcps;
  showAll: boolean;
  onShowAll(showAll: boolean): void;
}

/**
 * `folding` is what remains of the props, `showAll` and `onShowAll`, and goes to `FoldedList`
 * under the same names. A prop added to the interface goes there too unless it is taken out here.
 */
function InstalledList({ mcps, ...folding }: InstalledListProps) {
  const { t } = useTranslation();
  const { data: entries, loading, error } = mcps.installed;
  // Only a load with nothing to show yet gets the spinner. A reload that already has rows leaves
  // them in place.
  if (loading && entries.length === 0) return <CenteredSpinner />;
  // Comes before the check for an empty list, so a failed load is not shown as "no servers". It
  // also hides rows that are still held from an earlier load.
  if (error) {
    return (
      <EmptyState failed icon={CircleX} title={t('halden.employeePlatform.loadFailed')} description={error}>
        <Button onClick={() => void mcps.repairAndReload()}>{t('common.retry')}</Button>
      </EmptyState>
    );
  }
  // Reached with no error and no load running if the list is empty, so this is a real answer.
  if (entries.length === 0) return <EmptyState icon={Boxes} title={t('halden.mcp.noMcp')} />;
  return (
    <FoldedList limit={FOLDED_ROWS} {...folding}>
      {entries.map((entry) => (
        <InstalledRow key={entry.name} entry={entry} mcps={mcps} />
      ))}
    </FoldedList>
  );
}
