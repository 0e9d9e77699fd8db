/*
 * Renders the console's two kinds of page, the list of sample apps and the notice for a single
 * one, in the words that wordsFor picks for the request.
 */
import type { Context } from 'hono';
import { html } from 'hono/html';
import { card, page, wordsFor } from '../site/page.ts';
import type { ConsoleApp } from './sample-apps.ts';

export function appsPage(c: Context, apps: ConsoleApp[]) {
  const t = wordsFor(c);
  // Only the mode "workflow" has a path of its own; any other mode links to "/chat/", and both
  // paths lead to appPage.
  const rows = apps.map(
    ({ id, mode, icon, name, description }) =>
      html`<a class="row" href="/${mode === 'workflow' ? mode : 'chat'}/${id}">
        <span class="tile" aria-hidden="true">${icon}</span>
        <span class="lines">${name}<small>${description}</small></span>
      </a>`,
  );
  const lead = t('本地云附带的示例应用。', 'The sample apps that come with the local cloud.');
  return page(c, t('智能体', 'Agents'), lead, card(rows));
}

export function appPage(c: Context, { name, description }: ConsoleApp) {
  const t = wordsFor(c);
  const notice = t(
    '这只是一个示例：本地云只列出应用，不运行它们。',
    'This is only a sample: the local cloud lists apps and does not run them.',
  );
  return page(c, name, description, card(html`<p class="row">${notice}</p>`));
}
