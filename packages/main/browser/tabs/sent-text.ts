import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView } from '@velmor/desktop-shell';
import type { BrowserTabRecord } from './browser-tab.ts';

const ANSWER_LIMIT_MS = 2000;

/**
 * Whether a field of the page holds text. A frame of another site can't be searched, and may hold some. Choices count
 * only on request: a page keeps them on show after it has sent them.
 */
const HOLDS_INPUT = `(withChoices) => {
  const choice = 'input:checked:not([checked]), option:checked:not([selected], :first-child)';
  const holdsInput = (root) =>
    [...root.querySelectorAll('*')].some((element) => {
      if (element.matches('iframe, frame')) {
        return element.contentDocument ? holdsInput(element.contentDocument) : element.offsetWidth > 1;
      }
      if (element.shadowRoot && holdsInput(element.shadowRoot)) return true;
      if (withChoices && element.matches(choice)) return true;
      return element.matches(':read-write') && (element.value ?? element.textContent).trim() !== '';
    });
  return holdsInput(document);
}`;

/**
 * A page that sends a form by script keeps its document. What was entered has been sent if the page has sent data since
 * then, and no field holds text any more. What "back" has restored can only be in the fields.
 */
export async function hasSentText(
  page: Pick<PageView, 'runScript'>,
  { typedAt, sentAt, hasDrawing }: Pick<BrowserTabRecord, 'typedAt' | 'sentAt' | 'hasDrawing'>,
): Promise<boolean> {
  if (hasDrawing || sentAt < typedAt) return false;
  // A page that is busy or closing may still hold the text.
  const answer = page.runScript(`(${HOLDS_INPUT})(${typedAt === 0})`).catch(() => true);
  return (await Promise.race([answer, sleep(ANSWER_LIMIT_MS, true, { ref: false })])) === false;
}
