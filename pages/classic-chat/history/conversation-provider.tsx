import type { ConversationSummary } from '@velmor/shared/actions/cloud-chat';
import { createContext, type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useLocation, useMatch } from 'react-router';
import { arrangementOf } from '../../shell/base/route-arrangement.ts';
import { useStableCallback } from '../../shell/base/stable-callback.ts';
import { useHubEvent, useSignOut } from '../../shell/host/hub-event.ts';
import { type CallOptions, SILENT } from '../../shell/host/page-bridge.ts';
import { useProvided } from '../../shell/state/provided.ts';
import { useLoginOpen } from '../../shell/state/user-provider.tsx';
import { classicConversationApi } from '../model/classic-chat-api.ts';

interface Pagination {
  page: number;
  pageSize: number;
  total: number;
  hasMore: boolean;
}

interface ConversationState {
  /** In the cloud's order, the newest first. */
  conversationList: ConversationSummary[];
  /** The open conversation, else the newest. */
  currentConversation: ConversationSummary | undefined;
  pagination: Pagination;
  /** The list is empty because its last load failed. It is loaded again after a while. */
  loadFailed: boolean;
  /** Replaces the list with one page. After a failure the list is empty. */
  updateConversation(wanted: { page?: number; pageSize?: number }): Promise<void>;
  /** Appends the page after the last one shown. Any other page, or a failure, leaves the list as it is. */
  loadMoreConversation(wanted: { page?: number }): Promise<void>;
  /** After a rename: the list gets its titles from the cloud only when it is loaded. */
  retitleConversation(conversationId: number, question: string): void;
  /** After a deletion. The other rows stay, also those of further pages, so that the user keeps the place in the list. */
  removeConversation(conversationId: number): Promise<void>;
  clearConversation(): void;
}

const ConversationContext = createContext<ConversationState | null>(null);

const PAGE_SIZE = 30;
const FIRST_RETRY_MS = 3000;
const MAX_RETRY_MS = 30_000;
const NO_ROWS = {
  rows: [] as ConversationSummary[],
  page: 1,
  pageSize: PAGE_SIZE,
  total: 0,
  hasMore: false,
  /** How many loads of the whole list have failed since the last success. */
  failures: 0,
};
const NOT_LOADED = { ...NO_ROWS, hasMore: true };

/** The signed-in user's conversations with the cloud chat. */
export function ConversationProvider({ children }: { children: ReactNode }) {
  const { isVisitor } = useLoginOpen();
  const bare = arrangementOf(useLocation().pathname) === 'bare';
  const signedIn = !isVisitor && !bare;
  const openId = Number(useMatch('/chat/:id')?.params.id);
  const [list, setList] = useState(NOT_LOADED);
  /** Counts the replacements of the list. Replies to requests for an earlier list are ignored. */
  const generation = useRef(0);

  const load = useCallback(
    async (page: number, pageSize: number, options?: CallOptions) => {
      if (!signedIn) return 'dropped';
      const asked = generation.current;
      const { code, data } = await classicConversationApi.getConversationList({ page, pageSize }, options);
      if (asked !== generation.current) return 'dropped';
      if (code !== 0 || !data) return 'failed';
      return { rows: data.items, page, pageSize, total: data.total, hasMore: data.hasMore, failures: 0 };
    },
    [signedIn],
  );
  const updateConversation = useCallback(
    async ({ page = 1, pageSize = PAGE_SIZE }, options?: CallOptions) => {
      generation.current += 1;
      const loaded = await load(page, pageSize, options);
      if (loaded === 'failed') setList(({ failures }) => ({ ...NO_ROWS, failures: failures + 1 }));
      else if (loaded !== 'dropped') setList(loaded);
    },
    [load],
  );
  const { pageSize } = list;
  const loadMoreConversation = useCallback(
    async ({ page = 1 }) => {
      const loaded = await load(page, pageSize);
      if (typeof loaded !== 'object') return;
      // The page may have been asked for twice, or before the list was loaded anew.
      setList((shown) => (page === shown.page + 1 ? { ...loaded, rows: [...shown.rows, ...loaded.rows] } : shown));
    },
    [load, pageSize],
  );
  const retitleConversation = useCallback((conversationId: number, question: string) => {
    const retitle = (row: ConversationSummary) => (row.conversationId === conversationId ? { ...row, question } : row);
    setList((shown) => ({ ...shown, rows: shown.rows.map(retitle) }));
  }, []);
  const removeConversation = useStableCallback((conversationId: number) => {
    setList((shown) => ({ ...shown, rows: shown.rows.filter((row) => row.conversationId !== conversationId) }));
    // As many rows again, in one page: the rows after the deleted one have moved, and the next page would lack one.
    return updateConversation({ pageSize: list.page * list.pageSize });
  });
  const clearConversation = useCallback(() => {
    generation.current += 1;
    setList(NO_ROWS);
  }, []);

  useEffect(() => {
    if (signedIn) {
      setList(NOT_LOADED);
      void updateConversation({});
    } else clearConversation();
  }, [signedIn, updateConversation, clearConversation]);
  useSignOut(clearConversation);
  const { failures } = list;
  useEffect(() => {
    if (failures === 0) return;
    // No event tells when only the service was away. The first failure has been shown as a toast.
    const delay = Math.min(FIRST_RETRY_MS * 2 ** (failures - 1), MAX_RETRY_MS);
    const timer = setTimeout(() => void updateConversation({}, SILENT), delay);
    return () => clearTimeout(timer);
  }, [failures, updateConversation]);
  useHubEvent('conversationListRecoveryRequested', () => {
    if (list.rows.length === 0) void updateConversation({ pageSize });
  });

  const state = useMemo<ConversationState>(() => {
    const { rows, failures, ...pagination } = list;
    const currentConversation = rows.find(({ conversationId }) => conversationId === openId) ?? rows[0];
    const changes = { retitleConversation, removeConversation, clearConversation };
    const operations = { updateConversation, loadMoreConversation, ...changes };
    return { conversationList: rows, currentConversation, pagination, loadFailed: failures > 0, ...operations };
  }, [
    list,
    openId,
    updateConversation,
    loadMoreConversation,
    retitleConversation,
    removeConversation,
    clearConversation,
  ]);
  return <ConversationContext value={state}>{children}</ConversationContext>;
}

export function useConversation(): ConversationState {
  return useProvided(ConversationContext, 'useConversation must be used within a ConversationProvider');
}
