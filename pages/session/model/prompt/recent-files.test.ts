/*
 * Runs filesUsedByTools on two messages with read calls.
 */
import { expect, test } from 'vitest';
import { filesUsedByTools } from './recent-files.ts';

test('the files that tools used are listed once, the latest first, without copies of attachments', () => {
  const read = (filePath: string) => ({ type: 'tool', tool: 'read', state: { input: { filePath } } });
  const parts = ['/p/a.ts', '/p', '/other/b.ts', 'A.ts', '/p/.zarn/.velmor/uploads/1f.png', '/p/uploads/c.png'].map(
    read,
  );
  // Below the root, /p/a.ts and A.ts differ only in letter case, so the later one stays; /p is the
  // root itself and drops out.
  expect(filesUsedByTools([{ parts }, { parts: [read('/p/.zarn/.velmor/uploads/2e.png')] }], '/p/')).toEqual([
    'uploads/c.png',
    'A.ts',
    '/other/b.ts',
  ]);
});
