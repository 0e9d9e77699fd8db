/*
 * Checks what the prompt's lists offer and in which order: paths, named entries, recently used
 * capabilities and models. The cases pass literal lists and mostly compare the whole result, so a
 * wrong order fails as well as a missing entry. The capability case goes through localStorage,
 * where the names are remembered between calls.
 */
import type { ModelProvider } from '@velmor/shared/actions/work';
import { expect, it } from 'vitest';
import { listProviders } from './model-list.ts';
import { availableCapabilities, rememberCapability } from './recent-capabilities.ts';
import { rankMentions, rankNamed } from './suggestions.ts';

it('offers recent files first, then matches in the name, each path once', () => {
  // "X/AB.md" differs from the recent "x/ab.md" only in case and so counts as the same path.
  // "b/readme.md" has the "b" only in its folder, hence its place after "lib/b.md".
  const items = rankMentions('B', ['x/ab.md', 'x/c.md'], ['b/readme.md', 'X/AB.md', 'lib/b.md']);
  expect(items.map(({ value, recent }) => [value, recent])).toEqual([
    ['x/ab.md', true],
    ['lib/b.md', false],
    ['b/readme.md', false],
  ]);
  // Names from a Mac have "ö" as two characters.
  expect(rankMentions('Köln', ['Köln.md'], ['Köln.md'.normalize('NFD'), 'Kiel.md'])).toHaveLength(1);
  expect(rankMentions('Köln', [], ['Köln.md'.normalize('NFD'), 'Kiel.md'])).toHaveLength(1);
});

it('offers an agent or a command by its name before others whose descriptions mention it', () => {
  const items = [
    { name: 'frontend-developer', description: 'Works with frontend-validator' },
    { name: 'old-frontend-validator' },
    { name: 'f2', displayName: 'Frontend-Validator' },
    { name: 'api-tester' },
  ];
  const found = (query: string) => rankNamed(query, items).map(({ name }) => name);
  // The trailing space is trimmed. "f2" wins through its display name, and "frontend-developer"
  // comes last because only its description matches.
  expect(found('frontend-validator ')).toEqual(['f2', 'old-frontend-validator', 'frontend-developer']);
  // Every name begins with the empty query, so all ranks are 0 and the stable sort keeps the given
  // order.
  expect(found('')).toEqual(items.map(({ name }) => name));
});

it('offers the three most recently used capabilities first, if they are available', () => {
  // A stored value that does not parse must count as an empty list and not throw.
  localStorage.setItem('key', '{broken');
  // The second "B" moves to the front instead of appearing twice, and "A" falls out as the fourth
  // name.
  for (const name of 'ABCDB') rememberCapability('key', name);
  expect(localStorage.getItem('key')).toBe('["B","D","C"]');
  const items = [...'ABCDE'].map((name) => ({ name, unavailable: name === 'D' }));
  // "D" is remembered but unavailable, so "B" and "C" lead and the others follow in their given
  // order.
  expect(availableCapabilities('key', items).map(({ name }) => name)).toEqual([...'BCAE']);
});

it.each([
  [' ', ['Z/one', 'Z/two', 'a/one', 'b/three']],
  ['zeta', ['Z/one', 'Z/two']],
  ['ONE', ['Z/one', 'a/one']],
  ['none', []],
])('lists for the search %j the models %j', (query, ids) => {
  // The models have empty names, so "ONE" can match only through the id, and "zeta" only through
  // the provider's name.
  const provider = (id: string, name: string, ...models: string[]) =>
    ({ id, name, models: models.map((model) => ({ id: `${id}/${model}`, name: '' })) }) as ModelProvider;
  const providers = [
    provider('b', 'Beta', 'three'),
    provider('Z', 'Zeta', 'one', 'two'),
    provider('a', 'Alpha', 'one'),
  ];
  const listed = listProviders(providers, new Set(['z']), query);
  expect(listed.flatMap(({ models }) => models.map(({ id }) => id))).toEqual(ids);
});
