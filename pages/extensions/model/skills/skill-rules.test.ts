/*
 * Checks the paging helpers against a hub held in memory, and the matching of market skills
 * against one installed skill. The hub is a table from cursor to page, so empty pages, loops and
 * missing pages are written as plain data.
 */
import type { HubDictionaryItem, HubPaging } from '@velmor/shared/hub';
import { expect, test } from 'vitest';
import { loadDictionary, nextFilledPage } from './skill-paging.ts';
import { isAmongInstalled } from './skill-records.ts';

/** A hub whose pages are given by their cursors, the first under "". */
function hubOf<Item>(pages: Record<string, [items: Item[], nextCursor?: string]>) {
  // A first request has no cursor and so falls to the page under "". A cursor that the table lacks
  // answers code -1.
  return async (cursor = '') => {
    const [data = null, nextCursor] = pages[cursor] ?? [];
    return data ? { code: 0, msg: 'success', data, nextCursor } : { code: -1, msg: 'no such page', data };
  };
}

test('skips empty pages, and ends at a failure or at a cursor that comes twice', async () => {
  // From "" the empty page leads to `a`, which has items, so `b` is returned unread. Starting at
  // `b` runs b, c, b and fails on the repeat.
  const hub = hubOf({ '': [[], 'a'], a: [['x'], 'b'], b: [[], 'c'], c: [[], 'b'], d: [[], 'gone'], e: [[]] });
  expect(await nextFilledPage(hub)).toEqual({ items: ['x'], nextCursor: 'b' });
  expect(await nextFilledPage(hub, 'e')).toEqual({ items: [] });
  await expect(nextFilledPage(hub, 'b')).rejects.toThrow('加载失败');
  await expect(nextFilledPage(hub, 'd')).rejects.toThrow('no such page');
});

test('collects a dictionary from all its pages, by order and then by name', async () => {
  const entry = (name: string, sortOrder: number): HubDictionaryItem => ({ key: name, name, sortOrder });
  const load = (last?: string) => {
    const hub = hubOf({ '': [[entry('c', 1), entry('a', 2)], 'next'], next: [[entry('b', 1)], last] });
    return loadDictionary(({ cursor }: HubPaging) => hub(cursor), null);
  };
  // `b` and `c` share order 1 and are sorted by name, although `b` comes from the second page; `a`
  // has order 2.
  expect((await load()).map(({ name }) => name)).toEqual(['b', 'c', 'a']);
  await expect(load('next')).rejects.toThrow('技能分类分页失败');
});

// The first row matches by folder, the second because both names reduce to "weekly". In the third,
// "report" is only part of the folder's name.
test.each([
  [{ key: 'weekly-report', name: '周报' }, true],
  [{ key: 'other', name: 'Week_Ly' }, true],
  [{ key: 'report', name: '报告' }, false],
  [{ key: 'weekly-report', name: '周报' }, false, 'the user'],
])('takes %j as installed: %s', (skill, expected, origin = 'the hub') => {
  const installed = {
    name: 'week-ly',
    path: 'C:\\skills\\weekly-report\\SKILL.md',
    scope: 'global',
    description: '',
    fromHub: origin === 'the hub',
  } as const;
  expect(isAmongInstalled(skill, [installed])).toBe(expected);
});
