import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView } from '@velmor/desktop-shell';

const ANSWER_LIMIT_MS = 2000;

/**
 * A page that sends a form by script keeps its document. What was typed has been sent if the page has called a server
 * since then, and no field holds text any more. A frame of another site can't be searched, and may hold some.
 */
const HAS_SENT_TEXT = `(typedAt) => {
  const holdsText = (root) =>
    [...root.querySelectorAll('*')].some((element) => {
      if (element.matches('iframe, frame')) {
        return element.contentDocument ? holdsText(element.contentDocument) : element.offsetWidth > 1;
      }
      if (element.shadowRoot && holdsText(element.shadowRoot)) return true;
      return element.matches(':read-write') && (element.value ?? element.textContent).trim() !== '';
    });
  const isCall = ({ initiatorType, startTime }) =>
    ['fetch', 'xmlhttprequest', 'beacon'].includes(initiatorType) && performance.timeOrigin + startTime > typedAt;
  return performance.getEntriesByType('resource').some(isCall) && !holdsText(document);
}`;

/** @param typedAt When the user has typed last, in milliseconds since 1970. */
export async function hasSentText(page: Pick<PageView, 'runScript'>, typedAt: number): Promise<boolean> {
  // A page that is busy or closing may still hold the text.
  const answer = page.runScript(`(${HAS_SENT_TEXT})(${typedAt})`).catch(() => false);
  return (await Promise.race([answer, sleep(ANSWER_LIMIT_MS, false, { ref: false })])) === true;
}
