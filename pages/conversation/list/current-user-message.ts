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
  // Blocks first: measuring an element inside a skipped block would make the browser lay that block out.
  for (let block = container.firstElementChild?.lastElementChild; block; block = block.previousElementSibling) {
    if (topOf(block) >= REFERENCE_LINE_PX) continue;
    const prompts = [...block.querySelectorAll<HTMLElement>('[data-prompt]')];
    const prompt = prompts.findLast((each) => topOf(each) < REFERENCE_LINE_PX);
    // The bar would cover a prompt that stands at the top, only to repeat it.
    if (prompt) return topOf(prompt) < 0 ? prompt.dataset.messageId : undefined;
  }
  return undefined;
}
