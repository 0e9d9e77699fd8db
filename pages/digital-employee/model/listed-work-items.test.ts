/*
 * Tests how `ListedWorkItems` merges partial answers, using a host that hands out prepared answers
 * in the order of the requests.
 */
import type { WorkItemListing } from '@velmor/shared/digital-employee/work-item';
import { expect, test } from 'vitest';
import { failure, installTestHost, lateAnswer, success } from '../../shell/testing/test-host.ts';
import { workItem } from '../work-items/testing/work-items.ts';
import { ListedWorkItems } from './listed-work-items.ts';

/**
 * The id becomes the day of creation, so it must be a single digit from 1 to 9, and a higher id
 * sorts as newer.
 */
const item = (id: string, title = id) => workItem({ id, title, createdAt: `2026-01-0${id}T00:00:00.000Z` });

function listing(...answers: unknown[]) {
  const requests = installTestHost({ 'digitalEmployee:listWorkItems': () => answers.shift() });
  const listed = new ListedWorkItems('ws');
  const titles = async () => (await listed.read()).data?.items.map(({ title }) => title);
  return { requests, listed, titles };
}
/**
 * Without `removedIds` the field is left out entirely, which marks the answer as a whole list. An
 * empty array marks it as changes.
 */
const changes = (revision: number, items: WorkItemListing['items'], removedIds?: string[]) =>
  success({ items, revision, ...(removedIds && { removedIds }) });

test('only changes are asked for, and the list stays whole', async () => {
  const { requests, listed, titles } = listing(
    changes(1, [item('3'), item('2'), item('1')]),
    failure('Busy'),
    changes(4, [item('2', 'changed'), item('4')], ['3']),
    changes(4, [], []),
    changes(4, [], []),
    changes(9, [item('5')]),
  );
  expect(await titles()).toEqual(['3', '2', '1']);
  expect(await listed.read()).toMatchObject({ code: 500, msg: 'Busy' });
  // From 3, 2, 1 the answer removes 3, replaces 2 and adds 4.
  expect(await titles()).toEqual(['4', 'changed', '1']);
  expect((await listed.read()).data?.items).toBe((await listed.read()).data?.items);
  expect(await titles()).toEqual(['5']);
  const named = requests.got('digitalEmployee:listWorkItems').map((params) => Object(params).knownRevision);
  // The failed read leaves revision 1 in place, so it is named twice.
  expect(named).toEqual([undefined, 1, 1, 4, 4, 4]);
});

test('an answer that a newer one has overtaken is not built upon', async () => {
  const late = lateAnswer();
  const { listed, titles } = listing(
    changes(1, [item('1')]),
    late.handler(),
    changes(3, [item('1', 'new')], []),
    changes(3, [], []),
  );
  await listed.read();
  const overtaken = titles();
  await listed.read();
  late.give(changes(2, [item('1', 'old')], []));
  // The overtaken caller still gets its own result, but revision 2 is below the stored 3 and is
  // not kept.
  expect(await overtaken).toEqual(['old']);
  expect(await titles()).toEqual(['new']);
});
