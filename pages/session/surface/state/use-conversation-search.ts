/*
 * Keeps the state of a text search over the conversation and hands it out as `context`, which
 * describes the current match, and as `barProps` for the search bar. Typing, stepping and a
 * changed first message replace the matches and the current index. An effect scrolls whenever the
 * current match becomes a different object, so code that rebuilds the list must decide whether to
 * keep the old record or replace it.
 */
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { findMatches, type SearchMatch } from '../../../conversation/list/message-search.ts';
import { scrollIntoListView } from '../../../conversation/model/scroll-into-view.ts';
import type { WorkspaceSkill } from '../../../conversation/model/workspace-skill.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import type { SessionMessage } from '../../model/runtime/message-model.ts';

interface SearchState {
  open: boolean;
  query: string;
  matches: readonly SearchMatch[];
  /**
   * Is -1 when nothing was found, which makes the lookup of the current match undefined.
   */
  activeIndex: number;
  /** The first message that was searched. */
  firstId?: string;
}

const CLOSED: SearchState = { open: false, query: '', matches: [], activeIndex: -1 };

/** The search in the open conversation. It takes no keys while the conversation is off screen. */
export function useConversationSearch(
  messages: readonly SessionMessage[],
  skills: readonly WorkspaceSkill[],
  visible: boolean,
) {
  const [state, setState] = useState(CLOSED);
  const { open, query, matches, activeIndex } = state;
  const active = matches[activeIndex];
  const firstId = messages[0]?.info.id;
  // The beginning of a long session is loaded after its end. The current match stays the current one.
  if (query !== '' && firstId !== state.firstId) {
    const found = findMatches(messages, query, skills);
    // Looked up by part and offset, because older messages shift the index: with three new matches
    // in front, the current one moves from 1 to 4. The old record is then put back into the list,
    // as a fresh one would make the view scroll. If it is gone, the first match becomes current.
    const place = found.findIndex(({ partId, offset }) => partId === active?.partId && offset === active.offset);
    // Set during the render, so React renders again at once. The stored `firstId` then equals the
    // new one, which ends the repetition.
    setState({
      ...state,
      firstId,
      matches: active && place >= 0 ? found.with(place, active) : found,
      activeIndex: found.length > 0 ? Math.max(0, place) : -1,
    });
  }
  const fieldRef = useRef<HTMLInputElement>(null);
  const focusedBefore = useRef<Element>(null);

  // Reads the latest state on each key press, so the window listener need not be replaced when the
  // state changes.
  const openOnShortcut = useEffectEvent((event: KeyboardEvent) => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'f' || event.defaultPrevented) return;
    // Comes before the dialog check: inside a dialog the browser's own search stays shut too, and
    // this one does not open.
    event.preventDefault();
    if (event.target instanceof Element && event.target.closest('[role="dialog"]')) return;
    // Only on opening. A second press with the cursor in the search field would otherwise record
    // that field as the place to return to.
    if (!open) focusedBefore.current = document.activeElement;
    setState({ ...state, open: true });
    fieldRef.current?.focus();
    fieldRef.current?.select();
  });
  useEffect(() => {
    if (!visible) return;
    const listener = (event: KeyboardEvent) => openOnShortcut(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, [visible]);

  useEffect(() => {
    if (active) scrollToMatch(active);
  }, [active]);

  const step = (by: 1 | -1) => {
    // Wraps at both ends: of three matches, a step back from 0 gives (0 - 1 + 3) % 3 = 2. Without
    // matches the result is NaN, no match is found and nothing changes.
    const index = (activeIndex + by + matches.length) % matches.length;
    const match = matches[index];
    // A new record, so that the only match is scrolled to again.
    if (match) setState({ ...state, matches: matches.with(index, { ...match }), activeIndex: index });
  };

  return {
    context: useMemo(
      () => ({
        query,
        activeOffset: active?.offset ?? -1,
        activeMessageId: active?.messageId,
        activePartId: active?.partId,
      }),
      [query, active],
    ),
    barProps: {
      visible: open && visible,
      query,
      totalMatches: matches.length,
      activeIndex,
      fieldRef,
      onChangeQuery: useStableCallback((text: string) => {
        const found = findMatches(messages, text, skills);
        setState({ open, query: text, matches: found, activeIndex: found.length > 0 ? 0 : -1, firstId });
      }),
      onNext: useStableCallback(() => step(1)),
      onPrev: useStableCallback(() => step(-1)),
      onClose: useStableCallback(() => {
        setState(CLOSED);
        if (focusedBefore.current instanceof HTMLElement) focusedBefore.current.focus();
      }),
    },
  };
}

/** A match in a streaming answer has no mark; its turn is shown instead. */
function scrollToMatch(match: SearchMatch): void {
  const anchor = document.querySelector(`[data-message-id="${CSS.escape(match.anchorId)}"]`);
  if (anchor) scrollIntoListView(anchor.querySelector('[data-search-active]') ?? anchor, 'center', 'smooth');
}
