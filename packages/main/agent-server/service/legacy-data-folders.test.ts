/*
 * Writes each starting set of files into a temporary folder, runs the migration on it, and reads
 * back every file that is left. The whole tree is compared, paths and contents, so a file that is
 * lost, overwritten or left in an extra place fails the case.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { hostLogger } from '../../core/base/host-logger.ts';
import { migrateLegacyDataFolders } from './legacy-data-folders.ts';

const OLD = 'velmor-data/halden-dev-data/xdg/data/zarn/zarn.db';
const NEW = 'velmor-data/velmor-dev-data/xdg/data/zarn/zarn.db';

// `replace` changes only the first match, so the first case starts at
// `halden-data/halden-dev-data/…` and needs both renames in one call.
it.each([
  ['both old names', { [OLD.replace('velmor', 'halden')]: 'old' }, { [NEW]: 'old' }],
  [
    'old data beside an unused new folder',
    { [OLD]: 'old', 'velmor-data/velmor-dev-data/note': 'stub' },
    { [NEW]: 'old', 'velmor-data/velmor-dev-data.stub-bak-/note': 'stub' },
  ],
  ['data in both', { [OLD]: 'old', [NEW]: 'new' }, { [OLD]: 'old', [NEW]: 'new' }],
])('loses nothing with %s', (_, before, after) => {
  const folder = mkdtempSync(join(tmpdir(), 'velmor-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const [name, content] of Object.entries(before)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }

  migrateLegacyDataFolders(folder, hostLogger);

  // The backup folder's name carries the time of the run, so the time is cut out:
  // `velmor-dev-data.stub-bak-2024-01-02T03-04-05-678Z` becomes `velmor-dev-data.stub-bak-`.
  const found = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name))
    .map((path) => [relative(folder, path).replace(/\d{4}-[\dT-]+Z/, ''), readFileSync(path, 'utf8')]);
  expect(Object.fromEntries(found)).toEqual(after);
});
