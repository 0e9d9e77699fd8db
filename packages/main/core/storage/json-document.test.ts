/*
 * Checks how a JSON document copes with files changed by hand between its calls.
 */
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hostLogger } from '../base/host-logger.ts';
import { testFolder } from '../testing/test-folder.ts';
import { JsonDocument } from './json-document.ts';

// `JSON.parse` rejects the mark, so it must be stripped first.
test('reads a file with a byte order mark', () => {
  const path = join(testFolder(), 'repaired');
  writeFileSync(path, '\uFEFF{"kept":1}');
  expect(new JsonDocument(path, { accept: (value) => value, log: hostLogger }).read()).toEqual({ kept: 1 });
});

// The document still remembers the failed read, but must not try to copy a file that is gone.
test('can be written after an unreadable file was deleted', () => {
  const document = new JsonDocument(join(testFolder(['broken']), 'broken'), {
    accept: (value) => value,
    log: hostLogger,
  });
  expect(document.read()).toBeNull();
  rmSync(document.path);
  document.write({ saved: true });
  expect(document.read()).toEqual({ saved: true });
});
