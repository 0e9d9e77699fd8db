import { onScrollInput } from '../model/scroll-into-view.ts';

/**
 * The browser scrolls to where the end is when the End key is pressed. On the way there, blocks get their real heights,
 * and the end moves on. `scrollToEnd` then covers the rest.
 */
export function completeEndKey(list: HTMLElement, scrollToEnd: () => void, signal: AbortSignal): void {
  let target: number | undefined;
  const onInput = (event: Event) => {
    const end = list.scrollHeight - list.clientHeight;
    const isEndKey = event instanceof KeyboardEvent && event.key === 'End';
    target = isEndKey && list.scrollTop < end - 1 ? end : undefined;
  };
  const onScrollEnd = () => {
    // The key may have scrolled something else, such as a long output in the list.
    if (target === undefined || list.scrollTop < target - 1) return;
    target = undefined;
    scrollToEnd();
  };
  onScrollInput(list, onInput, signal);
  list.addEventListener('scrollend', onScrollEnd, { signal });
}
