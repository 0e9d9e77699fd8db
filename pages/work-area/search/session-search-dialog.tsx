/*
 * Shows a modal with a search field, and below it either the hits for the typed text or, while the
 * text is blank, the account's earlier queries. The outer component owns the modal and two refs;
 * the inner panel owns the text, the search run, the history and the state of an opening session.
 * Closing flows outwards through `closeRef`, so that a dismissal by the modal also stores the
 * query. Keys are handled once, on the element around the field and its entries.
 */
import { CircleX, History, Search, Trash2, X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useImperativeHandle, useRef, useState } from 'react';
import { cn } from '../../shell/base/class-names.ts';
import { isComposing } from '../../shell/base/composition.ts';
import { useTranslation } from '../../shell/base/translation.ts';
import { Button } from '../../shell/kit/button.tsx';
import { Dialog } from '../../shell/kit/dialog.tsx';
import { IconButton } from '../../shell/kit/icon-button.tsx';
import { Spinner } from '../../shell/kit/spinner.tsx';
import { readSearchHistory, withQuery, writeSearchHistory } from '../model/search/search-history.ts';
import type { SearchClient, SessionSearchHit } from '../model/search/session-search.ts';
import type { Workspace } from '../model/workspace.ts';
import { ENTRY_LOOK, SearchHits } from './search-hits.tsx';
import { useSearchRun } from './search-run.ts';

interface SessionSearchDialogProps {
  client: SearchClient;
  workspaces: Workspace[];
  /** The account whose history is shown. It is read once, so another account needs a new instance. */
  historyAccount: string | null;
  onClose(): void;
  /** Resolves to whether the session was opened. */
  onOpenSession(workspaceId: string, sessionId: string): Promise<boolean>;
}

/** Finds sessions by title in all workspaces. */
export function SessionSearchDialog(props: SessionSearchDialogProps) {
  const { t } = useTranslation();
  // The query is stored in the inner component, so that a key press does not render the modal around it.
  const closeRef = useRef(props.onClose);
  // Handed to the dialog as a ref, so setting it needs no render. It stays false unless a session
  // was really opened.
  const opened = useRef(false);
  return (
    <Dialog
      bare
      title={t('halden.sessionSearch.title')}
      width={690}
      top="min(13vh, 120px)"
      onDismiss={() => closeRef.current()}
      leadsOn={opened}
    >
      <SearchPanel
        {...props}
        closeRef={closeRef}
        onOpenSession={async (...session) => {
          // The panel closes only after this promise has resolved, so the ref is set before the
          // dialog goes away.
          opened.current = await props.onOpenSession(...session);
          return opened.current;
        }}
      />
    </Dialog>
  );
}

function SearchPanel(props: SessionSearchDialogProps & { closeRef: RefObject<() => void> }) {
  const { client, workspaces, historyAccount, onClose, onOpenSession, closeRef } = props;
  const { t } = useTranslation();
  const [text, setText] = useState('');
  // 'failed' means that the opening rejected. An answer of false returns to null, which leaves the
  // dialog open without a message.
  const [opening, setOpening] = useState<'running' | 'failed' | null>(null);
  const input = useRef<HTMLInputElement>(null);
  // Text of spaces only gives an empty query, so it starts no search and the history stays
  // visible.
  const query = text.trim();
  const run = useSearchRun(client, workspaces, query);
  const { history, remember, clearHistory } = useSearchHistory(historyAccount);

  // The close button, the modal's dismissal and a successful opening all end here, so each of them
  // puts the query into the history first.
  const close = () => {
    remember(query);
    onClose();
  };
  // There is no dependency list, so the handle is renewed with each render. With a fixed one the
  // modal would call an old `close` and remember an outdated query.
  useImperativeHandle(closeRef, () => close);

  // Also used by the clear button and the history entries. Both disappear once the text changes,
  // so the focus has to go back to the field or the keyboard would lose its place.
  const type = (typed: string) => {
    setText(typed);
    // Only a failure is reset. A running opening must stay marked, since that mark blocks Enter
    // and disables the hits.
    if (opening === 'failed') setOpening(null);
    input.current?.focus();
  };
  const open = ({ workspaceId, sessionId }: SessionSearchHit) => {
    setOpening('running');
    // The second argument handles a rejected opening only; an error thrown by `close` would not be
    // shown as a failed opening.
    onOpenSession(workspaceId, sessionId).then(
      (opened) => (opened ? close() : setOpening(null)),
      () => setOpening('failed'),
    );
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // During composition, Enter and the arrows belong to the input method. While a session opens,
    // a second Enter must not open another one.
    if (isComposing(event) || opening === 'running') return;
    // Enter on a button or an entry goes to `moveFocus`, which ignores it, so the browser's normal
    // click still happens.
    if (event.key !== 'Enter' || event.target !== input.current) return moveFocus(event);
    event.preventDefault();
    // Enter takes the top hit of those reported so far. During the typing pause there are none for
    // the new query, so Enter then just stores the query in the history.
    const first = run.groups[0]?.hits[0];
    if (first) open(first);
    else remember(query);
  };

  return (
    <search onKeyDown={onKeyDown}>
      <div className="flex h-14 items-center gap-1 pr-3 pl-5">
        <Search className="shrink-0 text-ink-3" />
        <input
          ref={input}
          data-autofocus
          data-search-entry
          value={text}
          autoComplete="off"
          spellCheck={false}
          placeholder={t('halden.sessionSearch.placeholder')}
          aria-label={t('halden.sessionSearch.placeholder')}
          className="h-full min-w-0 flex-1 pl-1 font-normal text-title outline-none"
          onChange={({ target }) => type(target.value)}
        />
        {text && (
          <IconButton
            size={28}
            title={t('common.clear')}
            className="text-ink-3"
            onClick={() => {
              remember(query);
              type('');
            }}
          >
            <CircleX size={14} />
          </IconButton>
        )}
        <IconButton title={t('common.close')} onClick={close}>
          <X />
        </IconButton>
      </div>
      <div className={cn((query || history.length > 0) && 'border-line border-t')}>
        {query ? (
          <SearchHits groups={run.groups} loading={run.loading} disabled={opening === 'running'} onOpen={open} />
        ) : (
          <SearchHistory
            history={history}
            onChoose={(entry) => {
              remember(entry);
              type(entry);
            }}
            onClear={() => {
              clearHistory();
              input.current?.focus();
            }}
          />
        )}
        {opening === 'failed' && (
          <p role="alert" className="mx-2 mb-2 rounded-6 bg-bad-soft px-3 py-2 text-bad text-row">
            {t('halden.sessionSearch.openFailed')}
          </p>
        )}
        <StatusLine run={run} hasQuery={query !== ''} />
      </div>
    </search>
  );
}

/** The arrow keys move from the field to the entries below it, and back. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  // Any other key gives undefined here and keeps its default behaviour.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  // The query returns elements in document order, so the field has index 0 and the entries follow.
  // ArrowDown in the field focuses index 1; ArrowUp there asks for index -1, finds nothing and
  // leaves the focus alone. The last entry stops in the same way.
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-search-entry]')];
  const current = entries.findIndex((entry) => entry.matches(':focus'));
  // The focus is on a control without the marker, such as the close button, so there is no
  // position to move from.
  if (current < 0) return;
  event.preventDefault();
  entries[current + step]?.focus();
}

/**
 * Keeps the list in state and in storage together: both changes go through `store`, so neither can
 * be updated alone.
 */
function useSearchHistory(account: string | null) {
  const [history, setHistory] = useState(() => readSearchHistory(account));
  const store = (next: string[]) => {
    // Compares by identity: if `withQuery` hands back the same array, there is neither a render
    // nor a write.
    if (next === history) return;
    setHistory(next);
    writeSearchHistory(account, next);
  };
  return { history, remember: (query: string) => store(withQuery(history, query)), clearHistory: () => store([]) };
}

function SearchHistory(props: { history: string[]; onChoose(entry: string): void; onClear(): void }) {
  const { t } = useTranslation();
  if (props.history.length === 0) return null;
  return (
    <section className="p-2">
      <div className="flex h-7.5 items-center justify-between pr-2 pl-3">
        <h3 className="text-cap text-ink-3">{t('halden.sessionSearch.history')}</h3>
        <IconButton size={24} title={t('halden.sessionSearch.clearHistory')} onClick={props.onClear}>
          <Trash2 size={14} />
        </IconButton>
      </div>
      {props.history.map((entry) => (
        <button
          key={entry}
          type="button"
          data-search-entry
          title={entry}
          className={ENTRY_LOOK}
          onClick={() => props.onChoose(entry)}
        >
          <History size={14} className="shrink-0 text-ink-3" />
          <span className="truncate">{entry}</span>
        </button>
      ))}
    </section>
  );
}

/** Always in the page, because a screen reader only announces changes of an existing element. */
function StatusLine({ run, hasQuery }: { run: ReturnType<typeof useSearchRun>; hasQuery: boolean }) {
  const { t } = useTranslation();
  const { loading, failed, groups, retry } = run;
  // Failures can be reported while other workspaces are still pending, so the retry button waits
  // until the run has ended.
  const incomplete = !loading && failed > 0;
  let text = '';
  // The order matters: an incomplete search is named before an empty one, so "nothing found" is
  // not claimed when a workspace could not be searched. If hits exist and nothing failed, the text
  // stays empty and the line is visible to screen readers only.
  if (loading) text = t('halden.sessionSearch.loading');
  else if (incomplete) text = t('halden.sessionSearch.incomplete', { count: failed });
  else if (hasQuery && groups.length === 0) text = t('halden.sessionSearch.empty');

  return (
    <div
      role="status"
      className={cn(
        text ? 'flex h-13 items-center justify-center gap-2 text-ink-3 text-row' : 'sr-only',
        groups.length > 0 && 'border-line border-t',
      )}
    >
      {loading && <Spinner size={14} />}
      {text}
      {incomplete && (
        <Button size="small" onClick={retry}>
          {t('halden.sessionSearch.retry')}
        </Button>
      )}
    </div>
  );
}
