/*
 * Shows the plaza of MCP servers by category, with tabs and a search field that both scroll one
 * list. A tab passes its category and a chosen suggestion passes its name to the same function,
 * which looks for an element with that anchor. Installing goes through the shared changes hook,
 * and a dialog stays open until the request settles or the user cancels the dialog.
 */
import type { ClassicMcpItem } from '@velmor/shared/actions/mcp';
import { AutoComplete, Input, Tabs } from 'antd';
import { Blocks, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from '../../../shell/base/translation.ts';
import { Dialog, DialogActions } from '../../../shell/kit/dialog.tsx';
import { EmptyState } from '../../../shell/kit/empty-state.tsx';
import { CARD_GRID, MarketPillButton, McpMarketCard, useMyMcpChanges } from './mcp-market-card.tsx';
import { useMcp } from './mcp-provider.tsx';

export function McpPlaza() {
  const { t } = useTranslation();
  const { mcpList, categoryList } = useMcp();
  const changes = useMyMcpChanges();
  const [suggestions, setSuggestions] = useState<string[]>([]);
  const [installing, setInstalling] = useState(false);
  // The scrolling element. It has to stay positioned (`relative`), because the anchors'
  // `offsetTop` is measured from the nearest positioned ancestor.
  const list = useRef<HTMLDivElement>(null);

  /** To the first heading or card of that name. */
  function scrollTo(name: string): void {
    // The elements come in document order, so a category's heading is found before a card of the
    // same name. Comparing the data value in code, not in the selector, spares escaping names with
    // quotes or brackets.
    const anchors = [...(list.current?.querySelectorAll<HTMLElement>('[data-anchor]') ?? [])];
    const anchor = anchors.find(({ dataset }) => dataset.anchor === name);
    if (anchor) list.current?.scrollTo({ top: anchor.offsetTop, behavior: 'smooth' });
  }

  function suggest(text: string): void {
    // Case does not matter: "LED" finds "ledger". An empty text is part of every name, so clearing
    // the field suggests the whole list.
    const names = mcpList.map(({ name }) => name).filter((name) => name.toLowerCase().includes(text.toLowerCase()));
    // Cards in two categories may share a name; one option is enough, since choosing it goes to
    // the first of them.
    setSuggestions([...new Set(names)]);
  }

  function install(item: ClassicMcpItem): void {
    setInstalling(true);
    // `finally` also closes the dialog when the request is rejected, which would otherwise leave
    // it open over the list.
    void changes.install(item).finally(() => setInstalling(false));
  }

  return (
    <>
      <div className="flex h-15.5 shrink-0 items-center gap-4">
        <Tabs
          size="small"
          className="min-w-0 flex-1"
          classNames={{ header: 'mb-0 before:hidden' }}
          items={categoryList.map(({ category }) => ({ key: category, label: category }))}
          onTabClick={scrollTo}
        />
        <AutoComplete
          className="w-60"
          options={suggestions.map((value) => ({ value }))}
          onChange={suggest}
          onSelect={scrollTo}
        >
          <Input
            aria-label={t('mcp.enterName')}
            placeholder={t('mcp.enterName')}
            prefix={<Search size={14} className="text-ink-3" />}
          />
        </AutoComplete>
      </div>
      <div ref={list} className="relative min-h-0 flex-1 overflow-y-auto">
        {categoryList.length === 0 && <EmptyState icon={Blocks} title={t('halden.mcp.noMcp')} />}
        {categoryList.map(({ category, children }) => (
          <section key={category} className="pb-6">
            <h2 data-anchor={category} className="pb-2.5 font-semibold text-ui">
              {category}
            </h2>
            <div className={CARD_GRID}>
              {children.map((mcp) => (
                <McpMarketCard key={mcp.id} mcp={mcp} onInstall={install} onRemove={changes.remove} />
              ))}
            </div>
          </section>
        ))}
      </div>
      {installing && (
        <Dialog title={t('mcp.installing')} width={400}>
          <div
            role="progressbar"
            aria-label={t('mcp.installing')}
            className="mt-5 h-1.5 animate-pulse rounded-full bg-accent"
          />
          <DialogActions>
            <MarketPillButton type="secondary" onClick={() => setInstalling(false)}>
              {t('common.cancel')}
            </MarketPillButton>
          </DialogActions>
        </Dialog>
      )}
    </>
  );
}
