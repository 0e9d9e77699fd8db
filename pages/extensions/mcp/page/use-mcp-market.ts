/*
 * Loads the hub's MCP list page by page and holds it for a component. The first page is requested
 * on mount; a caller then passes the stored `nextCursor` to `load` for the following page, or
 * calls `load` without one to start again.
 */
import type { HubMcpItem } from '@velmor/shared/hub';
import { useCallback, useEffect, useState } from 'react';
import { messageOf } from '../../../shell/base/error-message.ts';
import { i18n } from '../../../shell/base/translation.ts';
import { mcpClient } from '../../model/mcp/mcp-client.ts';
import { withNextPage } from '../../model/mcp/mcp-market.ts';

interface MarketState {
  items: HubMcpItem[];
  nextCursor?: string | null;
  loading: boolean;
  error: string;
}

export type McpMarket = ReturnType<typeof useMcpMarket>;

/** The pages of the hub's MCP list that were loaded so far. A failure keeps them. */
export function useMcpMarket() {
  const [state, setState] = useState<MarketState>({ items: [], loading: true, error: '' });

  /** Without a cursor, the first page is loaded and replaces the list. */
  const load = useCallback(async (cursor?: string) => {
    setState((old) => ({ ...old, loading: true, error: '' }));
    try {
      const reply = await mcpClient.listMcpMarket(cursor);
      const { code, data, msg } = reply;
      if (code !== 0 || !data) throw new Error(msg || i18n.t('halden.mcp.market.loadFailed'));
      // An answer without the field stores null, so the cursor of an earlier page does not linger.
      const nextCursor = 'nextCursor' in reply ? reply.nextCursor : null;
      // `load` is created once, so it must take the items from the updater's argument; its own
      // closure would keep those of the first render.
      setState((old) => ({
        items: withNextPage(cursor ? old.items : [], data),
        nextCursor,
        loading: false,
        error: '',
      }));
    } catch (error) {
      setState((old) => ({ ...old, loading: false, error: messageOf(error) }));
    }
  }, []);

  useEffect(() => void load(), [load]);
  return { ...state, load };
}
