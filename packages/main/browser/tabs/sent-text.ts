import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView } from '@velmor/desktop-shell';
import type { BrowserTabRecord } from './browser-tab.ts';
import type { PageInput } from './page-input.ts';

const ANSWER_LIMIT_MS = 2000;

/**
 * Whether the fields of the page hold input of the user; "none" when it has no field. A frame of another site can't be
 * searched, and may hold some. Of choices outside a form only radio buttons count, as in a survey: the others mostly filter
 * what the page shows.
 */
const STATE_OF_FIELDS = `() => {
  const choices = 'input[type="radio"]:checked:not([checked]), form :is(input:checked:not([checked]), option:checked:not([selected], :first-child))';
  const states = (root) =>
    [...root.querySelectorAll('*')].flatMap((element) => {
      if (element.matches('iframe, frame')) {
        if (element.contentDocument) return states(element.contentDocument);
        return element.offsetWidth > 1 ? 'filled' : [];
      }
      const inside = element.shadowRoot ? states(element.shadowRoot) : [];
      if (element.matches(choices)) return ['filled', ...inside];
      if (element.matches('input[type="radio"]')) return ['empty', ...inside];
      if (!element.matches(':read-write')) return inside;
      return [(element.value ?? element.textContent).trim() === '' ? 'empty' : 'filled', ...inside];
    });
  const found = states(document);
  return found.includes('filled') ? 'filled' : (found[0] ?? 'none');
}`;

/**
 * A page that sends a form by script keeps its document. What was entered has been sent if the page has called a server
 * since then, and no field holds anything any more. Keys that were pressed in a page without fields were no text.
 */
export async function hasSentText(
  page: Pick<PageView, 'runScript'>,
  { typedAt, calledAt, hasDrawing, hasFormText, hasUnsavedEdits, hasUserText }: PageInput,
): Promise<boolean> {
  // Neither is in a field of the page.
  if (hasDrawing || hasUnsavedEdits) return false;
  // A page that is busy or closing may still hold the text.
  const answer = page.runScript(`(${STATE_OF_FIELDS})()`).catch(() => 'filled');
  const state = await Promise.race([answer, sleep(ANSWER_LIMIT_MS, 'filled', { ref: false })]);
  if (state === 'filled') return false;
  // Mind maps and page builders remove an editor's element when the user has finished a text.
  if (state === 'none' && !hasFormText) return true;
  // Where only the agent has written, nobody misses what is in no field any more.
  return calledAt >= typedAt || !hasUserText;
}

/** Text that the page has sent is not lost with it. */
export async function forgetSentText(tab: BrowserTabRecord): Promise<void> {
  const { page, input } = tab;
  const { typedAt } = input;
  if (!tab.holdsUnsentText || !page || !(await hasSentText(page, input))) return;
  if (input.typedAt !== typedAt) return;
  input.hasUserText = false;
  input.hasFormText = false;
  input.hasAgentText = false;
}
