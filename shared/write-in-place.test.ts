/*
 * Checks mustWriteInPlace and writeInPlace on one real file in a temporary folder, first with room
 * for the new content and then under a file size limit that forces the former content back.
 */
import { execFileSync } from 'node:child_process';
import { chownSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { mustWriteInPlace, writeInPlace } from './write-in-place.ts';

test('a file that cannot be replaced gets all of its new content, or keeps the old one when the disk has no room', () => {
  const folder = mkdtempSync(join(tmpdir(), 'in-place-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // A name of 255 bytes leaves no room for a suffix, so the copy of the former content needs a
  // name of its own.
  const path = join(folder, 'a'.repeat(255));
  writeFileSync(path, 'old and long');
  expect(mustWriteInPlace(path)).toBe(false);
  // Only root can give a file away.
  const isRoot = process.getuid?.() === 0;
  if (isRoot) chownSync(path, 54_321, 54_321);
  expect(mustWriteInPlace(path)).toBe(isRoot);
  // Three bytes replace twelve, so the rest of the old text must be cut off.
  writeInPlace(path, '新');

  // For this process, files end at 4 KB, as on a disk that is nearly full.
  const limitFiles = (size: string) => execFileSync('prlimit', [`--fsize=${size}:`, '--pid', String(process.pid)]);
  onTestFinished(() => void limitFiles('unlimited'));
  limitFiles('4096');
  expect(() => writeInPlace(path, 'x'.repeat(9000))).toThrow('EFBIG');
  expect([readFileSync(path, 'utf8'), readdirSync(folder)]).toEqual(['新', ['a'.repeat(255)]]);
});
