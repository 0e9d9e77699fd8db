/*
 * Shows the conversations in groups by age and decides when to ask its source for more. The source
 * owns the rows and the page numbers, while the list itself remembers only which request is
 * running. Scrolling, pulling, the retry button and a list too short to scroll all go through
 * `load`, which lets one request run at a time. Rows report a new name or a deletion by id, and
 * the source then changes the list.
 */
import type { ConversationSummary } from '@velmor/shared/actions/cloud-chat';
import { RefreshCw, SquarePen } from 'lucide-react';
import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { useMatch, useNavigate } from 'react-router';
import { cn } from '../../shell/base/class-names.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { useAnalyticsEvents } from '../../shell/host/analytics/analytics-events.ts';
import { rendererLogger } from '../../shell/host/page-logger.ts';
import { Button } from '../../shell/kit/button.tsx';
import { NavigationRow, ROW_SCROLLER } from '../../shell/kit/rows/list-row.tsx';
import { confirmLeaveWhileRecording } from '../dictation/active-recorder.ts';
import { groupChatHistory } from '../model/history-groups.ts';
import { BEGIN_CHAT } from '../model/new-chat.ts';
import { ConversationItem } from './conversation-item.tsx';
import { useFilledList } from './filled-list.ts';
import { PULL_RELEASE_DISTANCE, usePullToRefresh } from './pull-to-refresh.ts';

const LOAD_MORE_WITHIN_PX = 100;

/** The cloud chat's conversations, in pages. */
export interface ConversationSource {
  conversationList: ConversationSummary[];
  /**
   * `page` is the last page in the list, so the next one to load is `page + 1`.
   */
  pagination: { page: number; pageSize: number; hasMore: boolean };
  loadFailed: boolean;
  /** Replaces the list with one page. */
  updateConversation(wanted: { page: number; pageSize: number }): Promise<unknown>;
  loadMoreConversation(wanted: { page: number }): Promise<unknown>;
  /**
   * Changes the list alone: the row has already had the new name accepted by the cloud.
   */
  retitleConversation(conversationId: number, question: string): void;
  removeConversation(conversationId: number): Promise<unknown>;
}

/** The sidebar's body in chat mode. */
export function ConversationHistory({ source }: { source: ConversationSource }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const analytics = useAnalyticsEvents();
  const startChat = async () => {
    // The open chat stays as it is, and nothing is counted in the analytics, unless the user
    // agrees to leave.
    if (!(await confirmLeaveWhileRecording())) return;
    analytics.chat.newChat();
    // At once, so that a question typed right afterwards is not sent in the conversation that was open.
    await navigate('/', BEGIN_CHAT);
  };
  return (
    <>
      <nav className="px-2 pt-2">
        <NavigationRow icon={<SquarePen />} label={t('chat.newChat')} onClick={() => void startChat()} />
      </nav>
      <ConversationList {...source} />
    </>
  );
}

function ConversationList(source: ConversationSource) {
  const { conversationList, pagination, loadFailed } = source;
  // The functions are spread into props and called without their object, so a source must not rely
  // on `this`.
  const { updateConversation, loadMoreConversation, retitleConversation, removeConversation } = source;
  const { t } = useTranslation();
  const list = useRef<HTMLDivElement>(null);
  const [loading, setLoading] = useState<'refreshing' | 'loadingMore' | null>(null);

  // A failure is logged before `finally` runs, so it neither goes unhandled nor leaves `loading`
  // set, which would block each later request.
  const load = (kind: 'refreshing' | 'loadingMore', request: () => Promise<unknown>) => {
    if (loading) return;
    setLoading(kind);
    void request()
      .catch(logFailure)
      .finally(() => setLoading(null));
  };
  // Starts again at page 1 with the same page size, so pages loaded by scrolling have to be loaded
  // anew.
  const refreshConversations = () =>
    load('refreshing', () => updateConversation({ page: 1, pageSize: pagination.pageSize }));
  // Runs on each scroll event and also when the list fills itself, hence the cheap checks before a
  // request is made.
  const loadMoreConversations = () => {
    if (!pagination.hasMore || !list.current || isEndFar(list.current)) return;
    load('loadingMore', () => loadMoreConversation({ page: pagination.page + 1 }));
  };
  useNewConversationInView(list, conversationList);
  // A new conversation brings back the first page alone. At its end, the user could not scroll to load the next one.
  useFilledList(list, conversationList, loading === null, loadMoreConversations, isEndFar);
  const pullDistance = usePullToRefresh(list, loading === null, refreshConversations);

  // Empty groups are dropped, so no heading stands without rows, and zero groups means that there
  // is nothing to show.
  const groups = groupChatHistory(conversationList).filter(({ items }) => items.length > 0);
  // During a retry after a failure, the busy button shows the progress in place of the pull
  // indicator. The note about missing data waits until no further page exists, since an empty page
  // alone does not prove an empty history.
  return (
    <div ref={list} className={ROW_SCROLLER} onScroll={loadMoreConversations}>
      {(pullDistance > 0 || (loading === 'refreshing' && !loadFailed)) && (
        <PullIndicator distance={pullDistance} refreshing={loading === 'refreshing'} />
      )}
      {groups.map(({ key, items }) => (
        <section key={key}>
          <h3 className="px-2.5 pt-3 pb-1.5 text-cap text-ink-3">{t(`time.${key}`)}</h3>
          {items.map((item) => (
            <ConversationItem
              key={item.conversationId}
              item={item}
              onRename={(question) => retitleConversation(item.conversationId, question)}
              onDelete={() => void removeConversation(item.conversationId).catch(logFailure)}
            />
          ))}
        </section>
      ))}
      {loadFailed && (
        <div role="alert" className="flex flex-col items-center gap-2 px-2 py-3 text-center text-cap text-ink-3">
          {t('chat.historyLoadFailed')}
          <Button size="small" busy={loading === 'refreshing'} onClick={refreshConversations}>
            {t('common.retry')}
          </Button>
        </div>
      )}
      {!pagination.hasMore && !loadFailed && groups.length === 0 && (
        <p className="py-3 text-center text-cap text-ink-3">{t('common.noData')}</p>
      )}
    </div>
  );
}

/**
 * With a content height of 2000, a view of 600 and 1300 scrolled, 100 pixels remain, which still
 * counts as near; at 1299 the end is far.
 */
function isEndFar({ scrollHeight, scrollTop, clientHeight }: HTMLElement): boolean {
  return scrollHeight - scrollTop - clientHeight > LOAD_MORE_WITHIN_PX;
}

/** Scrolls to the top when the list arrives with a conversation that the user has just begun. */
function useNewConversationInView(listRef: RefObject<HTMLElement | null>, rows: readonly ConversationSummary[]): void {
  // Outside a conversation this is NaN, which equals no id, so the list is not scrolled.
  const openId = Number(useMatch('/chat/:id')?.params.id);
  // Holds the rows of the previous run, for comparison with those that have just arrived.
  const known = useRef(rows);
  // Before the browser paints: the new list is shorter, and at its end it would load further pages.
  useLayoutEffect(() => {
    const newest = rows[0]?.conversationId;
    // The first rows to arrive are never new, as nothing was known before. If [7, 5] becomes [9,
    // 7], 9 is new; if 7 is deleted, 5 moves to the top but was known already. An appended page
    // leaves the first row as it was.
    const isNew = known.current.length > 0 && !known.current.some(({ conversationId }) => conversationId === newest);
    known.current = rows;
    if (isNew && newest === openId) listRef.current?.scrollTo({ top: 0 });
  }, [listRef, rows, openId]);
}

/**
 * The arrow turns 3 degrees for each pixel pulled, so 40 pixels give 120 degrees, and from 60
 * pixels on it stays at 180.
 */
function PullIndicator({ distance, refreshing }: { distance: number; refreshing: boolean }) {
  const { t } = useTranslation();
  const hint = distance >= PULL_RELEASE_DISTANCE ? 'chat.releaseToRefresh' : 'chat.pullToRefresh';
  return (
    <p role="status" className="flex h-8 items-center justify-center gap-1.5 text-cap text-ink-3">
      <RefreshCw
        size={12}
        className={cn(refreshing && 'animate-spin')}
        style={{ rotate: `${Math.min(180, 3 * distance)}deg` }}
      />
      {t(refreshing ? 'chat.refreshing' : hint)}
    </p>
  );
}

/**
 * Can stand below its users, because they read it only when they run, after the module has loaded.
 */
const logFailure = (error: unknown) => rendererLogger.warn('[ConversationHistory] load failed:', error);
