/*
 * Draws the cards of the classic MCP lists and supplies the changes that their buttons make. A
 * card looks itself up in the user's own list to choose between installing and uninstalling, and
 * hands the item to the matching callback of its parent. The hook for the changes sends the
 * request and then reloads the shared state, from which the cards get their new label.
 */
import type { ClassicMcpItem } from '@velmor/shared/actions/mcp';
import type { ReactNode } from 'react';
import { cn } from '../../../shell/base/class-names.ts';
import { useTranslation } from '../../../shell/base/translation.ts';
import { mcpClient } from '../../model/mcp/mcp-client.ts';
import { useMcp } from './mcp-provider.tsx';

/**
 * Both callbacks are optional: a click for which the matching one is absent does nothing.
 */
interface McpMarketCardProps {
  mcp: ClassicMcpItem;
  onInstall?(item: ClassicMcpItem): void;
  onRemove?(item: ClassicMcpItem): void;
}

export const CARD_GRID = 'grid gap-3 sm:grid-cols-2';

export function McpMarketCard({ mcp, onInstall, onRemove }: McpMarketCardProps) {
  const { t } = useTranslation();
  // Derived on each render, so a reload of the user's list is enough to switch the button.
  const installed = useMcp().myMcpList.some(({ id }) => id === mcp.id);
  return (
    <article
      data-anchor={mcp.name}
      className="flex h-34 min-w-0 flex-col justify-between rounded-12 border border-line p-4"
    >
      <div className="flex gap-3">
        <img src={mcp.logoUrl} alt="" className="size-12 shrink-0 rounded-8 bg-surface-3 object-cover" />
        <div className="min-w-0">
          <h3 className="truncate font-medium text-ui">{mcp.name}</h3>
          <p className="line-clamp-2 text-ink-2 text-row">{mcp.description}</p>
        </div>
      </div>
      <div className="flex items-center gap-2">
        <span className="min-w-0 flex-1 truncate text-cap text-ink-3">{`${t('mcp.from')} ${mcp.author ?? ''}`}</span>
        <MarketPillButton type="secondary">{t('mcp.detail')}</MarketPillButton>
        <MarketPillButton onClick={() => (installed ? onRemove : onInstall)?.(mcp)}>
          {t(installed ? 'common.uninstall' : 'common.install')}
        </MarketPillButton>
      </div>
    </article>
  );
}

interface MarketPillButtonProps {
  /** Without this, the badge has the page's colours inverted. */
  type?: 'secondary';
  className?: string;
  onClick?(): void;
  children: ReactNode;
}

/**
 * `type` selects the look only. The HTML type is fixed, so a pill inside a form does not submit
 * it.
 */
export function MarketPillButton({ type, className, onClick, children }: MarketPillButtonProps) {
  return (
    <button
      type="button"
      className={cn(
        'inline-flex h-7 shrink-0 items-center gap-1 rounded-full px-3 text-row transition-colors',
        type === 'secondary' ? 'border border-line-2 hover:bg-hover' : 'bg-ink-1 text-surface hover:bg-ink-2',
        className,
      )}
      onClick={onClick}
    >
      {children}
    </button>
  );
}

/** Installs and uninstalls, and reloads the user's lists after a success. */
export function useMyMcpChanges() {
  const { updateMyMcpList, updateMcpSetting } = useMcp();
  function reloadAfter({ code }: { code: number }): void {
    // Not awaited: the promise of a change settles with the host's answer, not with the end of
    // both reloads.
    if (code === 0) void Promise.all([updateMyMcpList(), updateMcpSetting()]);
  }
  return {
    // Returns its promise, which lets the caller show progress until the answer is there.
    install: (item: ClassicMcpItem) => mcpClient.installMyMcp(item).then(reloadAfter),
    remove: (item: ClassicMcpItem) => void mcpClient.removeMyMcp(item).then(reloadAfter),
  };
}
