import { type RefObject, useEffect, useMemo, useState } from 'react';
import type { SessionMessage } from '../../session/model/runtime/message-model.ts';

/** A prompt whose top is higher than this, measured from the list's top, has been scrolled past. */
const REFERENCE_LINE_PX = 12;

/** The prompt that the visible part of the conversation answers, once it is no longer in full view itself. */
export function useCurrentUserMessage(
  messages: readonly SessionMessage[],
  containerRef: RefObject<HTMLElement | null>,
): SessionMessage | undefined {
  const [currentId, setCurrentId] = useState<string>();
  const count = messages.length;

  useEffect(() => {
    const container = containerRef.current;
    if (!container || count === 0) return;
    const update = () => setCurrentId(findPassedPrompt(container));
    update();
    container.addEventListener('scroll', update, { passive: true });
    return () => container.removeEventListener('scroll', update);
  }, [containerRef, count]);

  return useMemo(
    () => (currentId === undefined ? undefined : messages.findLast(({ info }) => info.id === currentId)),
    [messages, currentId],
  );
}

function findPassedPrompt(container: HTMLElement): string | undefined {
  const listTop = container.getBoundingClientRect().top;
  const topOf = (element: Element) => element.getBoundingClientRect().top - listTop;
  // From the outside in: measuring an element inside a skipped section or block would make the browser lay that out.
  function* passedChildren(parent: Element | null) {
    for (let child = parent?.lastElementChild; child; child = child.previousElementSibling) {
      if (topOf(child) < REFERENCE_LINE_PX) yield child;
    }
  }
  for (const section of passedChildren(container.firstElementChild)) {
    for (const block of passedChildren(section)) {
      const prompts = [...block.querySelectorAll<HTMLElement>('[data-prompt]')];
      const prompt = prompts.findLast((each) => topOf(each) < REFERENCE_LINE_PX);
      // The bar would cover a prompt at the top of the list, only to repeat it.
      if (prompt) return topOf(prompt) < 0 ? prompt.dataset.messageId : undefined;
    }
  }
  return undefined;
}
