import { execFileSync } from 'node:child_process';
import { linkSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { mustWriteInPlace, writeInPlace } from './write-in-place.ts';

test('a file that cannot be replaced gets all of its new content, or keeps the old one when the disk has no room', () => {
  const folder = mkdtempSync(join(tmpdir(), 'in-place-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [path, other] = [join(folder, 'a'.repeat(255)), join(folder, 'other')];
  writeFileSync(path, 'old and long');
  expect(mustWriteInPlace(path)).toBe(false);
  linkSync(path, other);
  expect(mustWriteInPlace(path)).toBe(true);
  writeInPlace(path, '新');

  // For this process, files end at 4 KB, as on a disk that is nearly full.
  const limitFiles = (size: string) => execFileSync('prlimit', [`--fsize=${size}:`, '--pid', String(process.pid)]);
  onTestFinished(() => void limitFiles('unlimited'));
  limitFiles('4096');
  expect(() => writeInPlace(path, 'x'.repeat(9000))).toThrow('EFBIG');
  expect([readFileSync(other, 'utf8'), readdirSync(folder)]).toEqual(['新', ['a'.repeat(255), 'other']]);
});
