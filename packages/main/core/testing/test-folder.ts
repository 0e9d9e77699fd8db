import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';

/** File names that break code which builds URLs or command lines from them. */
export const AWKWARD_NAMES = ['a#b.txt', '100%25 %f.txt', `"it's" $(id);.txt`, '-rf.txt', 'two\nlines.txt', '报告.txt'];

/** A temporary folder, with a blank in its name, that is deleted when the test ends. Each given file holds its own relative path. */
export function testFolder(files: string[] = []): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'velmor test-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  for (const file of files) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), file);
  }
  return folder;
}
