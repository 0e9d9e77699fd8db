/*
 * Checks that a file with a very long name can be replaced and that no temporary file stays
 * behind.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { replaceFile } from './replace-file.ts';

test('a file whose name is as long as the system allows is replaced', () => {
  const folder = mkdtempSync(join(tmpdir(), 'replaced-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const name = 'a'.repeat(255);
  // The first round creates the file and the second replaces it.
  for (const content of ['old', 'new']) replaceFile(join(folder, name), content);
  expect([readFileSync(join(folder, name), 'utf8'), readdirSync(folder)]).toEqual(['new', [name]]);
});
