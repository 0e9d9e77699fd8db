/*
 * Searches a finished conversation for one word and walks through the hits with Enter. For each
 * hit it records the text of the block around the mark and checks that the mark lies inside the
 * visible list. The recorded texts must then match the places in reading order.
 */
import { expect, it } from 'vitest';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';

it('shows every hit that it counts: in prompts, in folded steps, in code and in answers', async () => {
  const { page, model, view } = await userWithScriptedModel();
  model.reply(
    [{ reasoning: 'First the budget.' }, { text: 'The **budget** table' }, { call: 'todoread', input: {} }],
    'Set `budget` in [the file](https://example.com/budget):\n\n```js\nplan.budget(1)\n```\n\nThen the budget fits.',
  );
  await view.start('Check the budget');
  await view.says('Then the budget fits.');
  await view.idle();

  const current = view.main.locator('[data-search-active]');
  const places: string[] = [];
  // The counter has to show the new position first, or the marks of the previous hit would be
  // read.
  async function note(position: string) {
    await view.main.getByRole('search').getByText(position, { exact: true }).waitFor();
    await current.first().waitFor();
    const text = `[...document.querySelectorAll('[data-search-active]')].map((mark) => mark.closest('p, code, article').textContent)`;
    places.push(...(await page.evaluate<string[]>(text)));
    await page.waitForFunction(`(() => {
      const mark = document.querySelector('[data-search-active]').getBoundingClientRect();
      const list = document.querySelector('[data-message-list]').getBoundingClientRect();
      return mark.height > 0 && mark.top >= list.top && mark.bottom <= list.bottom;
    })()`);
  }
  await page.keyboard.press('Control+f');
  await page.keyboard.insertText('budget');
  // The word in the link's address would be a seventh hit, but it cannot be shown and so is not
  // counted.
  for (let hit = 1; hit <= 6; hit += 1) {
    await note(`${hit}/6`);
    await page.keyboard.press('Enter');
  }
  expect(places).toEqual([
    'Check the budget',
    'First the budget.',
    'The budget table',
    'budget',
    'plan.budget(1)\n',
    'Then the budget fits.',
  ]);

  // A query across the colours of the code is marked as well, and what the search has opened stays open.
  await page.keyboard.press('Control+a');
  await page.keyboard.insertText('plan.budget(');
  // Coloured code is split into several elements, so one hit can have several marks. Joined, they
  // must give the whole query.
  await expect.poll(async () => (await current.allTextContents()).join('')).toBe('plan.budget(');
  await page.keyboard.press('Escape');
  await view.main.getByText('First the budget.').waitFor();
});
