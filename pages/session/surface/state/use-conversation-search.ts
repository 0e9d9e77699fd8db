import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { scrollIntoListView } from '../../../conversation/model/scroll-into-view.ts';
import { useStableCallback } from '../../../shell/base/stable-callback.ts';
import type { SessionMessage } from '../../model/runtime/message-model.ts';
import { findMatches, type SearchMatch } from '../../model/surface/message-search.ts';

const CLOSED = { open: false, query: '', matches: [] as SearchMatch[], activeIndex: -1 };

/** The search in the open conversation. It takes no keys while the conversation is off screen. */
export function useConversationSearch(messages: readonly SessionMessage[], visible: boolean) {
  const [state, setState] = useState(CLOSED);
  const { open, query, matches, activeIndex } = state;
  const active = matches[activeIndex];
  const fieldRef = useRef<HTMLInputElement>(null);
  const focusedBefore = useRef<Element>(null);

  const openOnShortcut = useEffectEvent((event: KeyboardEvent) => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'f' || event.defaultPrevented) return;
    event.preventDefault();
    if (event.target instanceof Element && event.target.closest('[role="dialog"]')) return;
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
    if (state.activeIndex >= 0) scrollToMatch(state.matches[state.activeIndex]);
  }, [state]);

  const step = (by: 1 | -1) => {
    if (matches.length > 0) setState({ ...state, activeIndex: (activeIndex + by + matches.length) % matches.length });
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
        const found = findMatches(messages, text);
        setState({ open, query: text, matches: found, activeIndex: found.length > 0 ? 0 : -1 });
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

/** A match in a folded step or in a streaming answer has no mark; its turn is shown instead. */
function scrollToMatch(match: SearchMatch | undefined): void {
  const anchor = match && document.querySelector(`[data-message-id="${CSS.escape(match.anchorId)}"]`);
  if (anchor) scrollIntoListView(anchor.querySelector('[data-search-active]') ?? anchor, 'center', 'smooth');
}
