/*
 * Checks that one session's entries merge by normalised path, sort for display and can be removed,
 * with the store shared by both tests and emptied between them.
 */
import { afterEach, expect, it } from 'vitest';
import { artifactStore } from './artifact-store.ts';
import { testArtifact } from './testing/test-artifact.ts';

const presented = (path: string, presentationIndex: number) =>
  testArtifact(path, {
    source: 'present-files',
    delivery: true,
    messageID: 'm1',
    presentationID: 'p',
    presentationIndex,
  });

// Enough to empty the session, since clear keeps only user-created entries and neither test adds
// one.
afterEach(() => artifactStore.clear('s'));

it('keeps the origin of a presented file and takes the content of a later change', () => {
  artifactStore.upsert('s', [presented('./a//b.md', 0)], 1);
  artifactStore.upsert('s', [testArtifact('a\\b.md', { messageID: 'm2', partID: 'p2', content: 'New' })], 2);
  // The first item brings no content, so 'New' stays; the blank path normalises to nothing and is
  // skipped.
  artifactStore.upsert('s', [testArtifact('a/b.md', { messageID: 'm3' }), testArtifact(' ')], 3);
  expect(artifactStore.getBySession('s')).toMatchObject([
    { path: 'a/b.md', source: 'present-files', delivery: true, messageID: 'm1', roundNumber: 1, content: 'New' },
  ]);
  // The list by message keeps m1 and m2 apart, so the change still has round 2 here.
  expect(artifactStore.getByMessage('s', ['m1'], ['p2']).map(({ roundNumber }) => roundNumber)).toEqual([2, 1]);
});

it('lists the newest round first and a presentation in its order, and keeps the path of a network share', () => {
  artifactStore.upsert('s', [presented('second', 1), presented('\\\\server\\share\\first', 0)], 1);
  artifactStore.upsert('s', [testArtifact('newer'), testArtifact('removed')], 2);
  artifactStore.removeByPath('s', './removed');
  expect(artifactStore.getBySession('s').map(({ path }) => path)).toEqual(['newer', '//server/share/first', 'second']);
});
