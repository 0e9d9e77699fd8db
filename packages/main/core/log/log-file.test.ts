/*
 * Checks that the log rotates by size and by day, that awkward values can be serialized, and that
 * writing recovers when its folder is unusable. Each case that writes waits for settled() before
 * it looks at the disk.
 */
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { serializeLogValue } from '../base/host-logger.ts';
import { testFolder } from '../testing/test-folder.ts';
import { LogFile } from './log-file.ts';

test('a full file and a new day each make room, and the oldest files go', async () => {
  const folder = testFolder();
  let now = new Date(2026, 0, 1, 23, 59);
  // With a limit of one byte, any line fills its file, so every kept message ends up in a file of
  // its own. The clock reads the variable, so changing "now" starts a new day.
  const log = new LogFile(folder, { maxBytes: 1, maxFiles: 3 }, () => now);
  const write = (message: string, level = 'info') => {
    log.write({ timestamp: '', level, message });
    return log.settled();
  };

  for (const message of ['first', 'second', 'third']) await write(message);
  now = new Date(2026, 0, 2);
  await write('not kept', 'debug');
  await write('fourth');

  const files = readdirSync(folder).sort();
  const contents = files.map((name) => {
    const bytes = readFileSync(join(folder, name));
    return JSON.parse(String(name.endsWith('.gz') ? gunzipSync(bytes) : bytes)).message;
  });
  // Four messages were kept and three files may stay, so "first" is gone. Sorting by name puts the
  // older files first.
  expect(contents).toEqual(['second', 'third', 'fourth']);
  expect(files.slice(1)).toEqual(['velmor-2026-01-01.log.gz', 'velmor-2026-01-02.log']);
});

test('a logged error keeps its message and loses the request that it contains', () => {
  // JSON.stringify alone would throw on the bigint 7n, and on the reference to itself added below.
  const error = Object.assign(new Error('refused'), { code: 401, request: { headers: { token: 'secret' } }, id: 7n });
  const text = serializeLogValue(Object.assign(error, { self: error }));

  expect(JSON.parse(text)).toMatchObject({ message: 'refused', code: 401, id: '7', self: '[Circular]' });
  expect(text).not.toContain('secret');
});

test('a folder that cannot be created, or is deleted, loses lines, and is tried again at the next write', async () => {
  const folder = join(testFolder(['logs']), 'logs');
  const log = new LogFile(folder);
  log.write({ timestamp: '', level: 'info', message: 'lost' });
  // Without "recursive", rmSync removes only a file: "logs" is one at first, and blocks the folder
  // of that name.
  rmSync(folder);
  log.write({ timestamp: '', level: 'info', message: 'kept' });
  await log.settled();
  expect(readdirSync(folder)).toHaveLength(1);

  // The same LogFile must create its folder again, or readdirSync would throw.
  rmSync(folder, { recursive: true });
  log.write({ timestamp: '', level: 'info', message: 'lost' });
  log.write({ timestamp: '', level: 'info', message: 'kept' });
  await log.settled();
  expect(readdirSync(folder)).toHaveLength(1);
});
