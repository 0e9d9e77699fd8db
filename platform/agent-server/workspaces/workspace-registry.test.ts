/*
 * Checks how the registry treats folders that vanish or stand empty where a drive was mounted. One
 * registry writes the list, the test edits that file, and a second registry reads it and is asked
 * for both folders while they change on disk.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WorkspaceRegistry } from './workspace-registry.ts';

test('a folder that is missing or whose drive is not mounted is refused, and only the default one is made anew', () => {
  const root = mkdtempSync(join(tmpdir(), 'registry-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const [file, drive, emptied] = ['workspaces.json', 'drive', 'emptied'].map((name) => join(root, name)) as [
    string,
    string,
    string,
  ];
  for (const folder of [drive, emptied]) mkdirSync(folder);
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const open = () => new WorkspaceRegistry(file, { workspace: emptied, defaultFolder: emptied }, log);
  // `/proc` is a mount on Linux, so its entry is stored with `isMountPoint: true`.
  expect(open().register('/proc', {}).path).toBe('/proc');
  // Mounting needs rights that a test may lack, so the list gets what it stores for a mounted drive.
  writeFileSync(file, readFileSync(file, 'utf8').replace('"/proc"', JSON.stringify(drive)));

  // The default folder comes first, so `first` asks for `emptied` and `second` for `drive`, which
  // is stored as a mount point.
  const registry = open();
  const [first, second] = registry.list().map(
    ({ id }) =>
      () =>
        registry.requireFolder(id),
  );
  expect(first).not.toThrow();
  expect(second).toThrow(`The project folder is missing: ${drive}`);
  // One file in it is enough for the folder to count as mounted again.
  writeFileSync(join(drive, 'notes.txt'), '');
  expect(second).not.toThrow();

  for (const folder of [drive, emptied]) rmSync(folder, { recursive: true });
  expect(second).toThrow('The project folder is missing');
  expect(first).not.toThrow();
  expect([existsSync(drive), existsSync(emptied)]).toEqual([false, true]);
});
