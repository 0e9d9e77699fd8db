import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

/**
 * Asks for more as long as the list is not filled. Without `isFilled`, that is a list which does not fill a tall window,
 * where it cannot be scrolled. Each content asks only once, because a failed load leaves it as it is.
 */
export function useFilledList(
  listRef: RefObject<HTMLElement | null>,
  content: readonly unknown[],
  enabled: boolean,
  onLoadMore: () => void,
  isFilled: (list: HTMLElement) => boolean = isScrollable,
): void {
  const loadMore = useEffectEvent(onLoadMore);
  const asked = useRef<readonly unknown[]>(undefined);

  useEffect(() => {
    const list = listRef.current;
    if (!list || !enabled || content.length === 0) return;
    // It also reports the size at the beginning. A closed sidebar has none.
    const observer = new ResizeObserver(() => {
      if (list.clientHeight === 0 || isFilled(list) || asked.current === content) return;
      asked.current = content;
      loadMore();
    });
    observer.observe(list);
    return () => observer.disconnect();
  }, [listRef, content, enabled, isFilled]);
}

const isScrollable = ({ scrollHeight, clientHeight }: HTMLElement) => scrollHeight > clientHeight;
