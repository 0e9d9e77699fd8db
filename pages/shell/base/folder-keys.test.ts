/*
 * Pins how folders are written, how they are compared, and which workspace counts as the default
 * one.
 */
import { expect, test } from 'vitest';
import { isDefaultNamedWorkspace, normalizeDirKey, normalizeWorkspacePath } from './folder-keys.ts';

// Blanks go first, so the backslash before them is at the end and is cut too. Only the drive
// letter makes the key lower case; a lone "/" stays.
test.each([
  [' C:\\Work\\Proj\\ ', 'C:/Work/Proj', 'c:/work/proj'],
  ['/Home/A/', '/Home/A', '/Home/A'],
  ['/', '/', '/'],
  [undefined, '', ''],
])('the folder %j is written %j and compared as %j', (folder, path, key) => {
  expect([normalizeWorkspacePath(folder), normalizeDirKey(folder)]).toEqual([path, key]);
});

// The directory counts only when there is no path: "/default/mine" ends in "mine", so
// "/home/a/default" is not looked at.
test.each([
  [{ name: ' Default ' }, true],
  [{ name: 'Mine', path: 'C:\\velmor-workspaces\\defaultTask\\' }, true],
  [{ directory: '/home/a/default' }, true],
  [{ name: 'Mine', path: '/default/mine', directory: '/home/a/default' }, false],
  [{}, false],
])('%j is the default workspace: %s', (workspace, isDefault) => {
  expect(isDefaultNamedWorkspace(workspace)).toBe(isDefault);
});
