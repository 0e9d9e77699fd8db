/*
 * Runs `isAway` on real temporary folders, which are no mount points, so the result depends on
 * their entries and on `hadDrive`.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isAway } from './away-folder.ts';

// With only ".zarn" inside, the folder is away just when a drive is known to be missing; an empty
// one also while that is unknown.
test.for<[content: string[] | null, hadDrive: boolean | undefined, away: boolean]>([
  [null, undefined, true],
  [null, false, true],
  [[], undefined, true],
  [[], false, false],
  [[], true, true],
  [['.zarn'], undefined, false],
  [['.zarn'], false, false],
  [['.zarn'], true, true],
  [['.zarn', 'notes.txt'], true, false],
])('a folder with %j, whose drive is known as %s, is away: %s', ([content, hadDrive, away]) => {
  const folder = mkdtempSync(join(tmpdir(), 'away-'));
  // `force` is needed because the null cases have already removed the folder.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  if (!content) rmSync(folder, { recursive: true });
  for (const name of content ?? []) {
    if (name === '.zarn') mkdirSync(join(folder, name));
    else writeFileSync(join(folder, name), '');
  }
  expect(isAway(folder, hadDrive)).toBe(away);
});

test('a mounted drive is there, whatever it contains', () => {
  // Linux mounts "/proc" itself, so the answer comes before any entry is read.
  expect(isAway('/proc', true)).toBe(false);
});
