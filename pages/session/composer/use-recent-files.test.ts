/*
 * Renders `useRecentFiles` on a prepared `sessionStorage` and checks the order, the clean-up and
 * the limits of its list.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { useRecentFiles } from './use-recent-files.ts';

const call = (tool: string, input: unknown) => ({ type: 'tool', tool, state: { input } });

it("offers the tools' files before the prompts' files, and keeps the list's identity while text streams", () => {
  // The 7 is dropped as it is no name, and `SRC/A.MD` yields to the tool's `src/a.md`.
  sessionStorage.setItem('halden:recent-files:ws', '["SRC/A.MD", 7, "b.md"]');
  const parts = [call('Read', { filePath: '/w/src/a.md' }), call('bash', { path: 'x' }), call('glob', { path: '/w/' })];
  const messages = [{ parts }, { parts: [call('edit', { file_path: ' ', path: '/wide/c.md' })] }];
  const { result, rerender } = renderHook(() => useRecentFiles([...messages], 'ws', '/w'));
  const first = result.current.recentFiles;
  expect(first).toEqual(['/wide/c.md', 'src/a.md', 'b.md']);
  rerender();
  expect(result.current.recentFiles).toBe(first);

  act(() => {
    // The 29 new paths and the two stored ones make 31. The limit of 30 cuts off `b.md`, and the
    // root itself adds nothing.
    for (let index = 0; index < 29; index++) result.current.pushUsed(`./x//${index}.md`);
    result.current.pushUsed('/w');
  });
  const stored = JSON.parse(sessionStorage.getItem('halden:recent-files:ws') ?? '');
  expect([stored.length, stored[0], stored.at(-1)]).toEqual([30, 'x/28.md', 'SRC/A.MD']);
  expect(result.current.recentFiles).toHaveLength(10);
});
