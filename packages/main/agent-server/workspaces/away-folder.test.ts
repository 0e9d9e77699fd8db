/*
 * Checks awayFolders against a real folder, a missing one and one that cannot be examined. The
 * service consists of the real isAway and a waitForReady that yields no server, so no agent server
 * is needed.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { isAway } from '@velmor/shared/away-folder';
import { expect, test } from 'vitest';
import { testFolder } from '../../core/testing/test-folder.ts';
import { awayFolders } from './away-folder.ts';

test('a project is away when its folder is missing or cannot be examined', async () => {
  const root = testFolder();
  const here = join(root, 'here');
  const missing = join(root, 'missing');
  const disconnected = join(root, 'disconnected');
  mkdirSync(join(here, '.zarn'), { recursive: true });
  // A network drive that has lost its server also fails with another error than a missing folder.
  symlinkSync(disconnected, disconnected);
  const listWorkspaces = () => [here, missing, disconnected].map((path) => ({ id: path, path }) as WorkspaceRecord);
  const awayFolderOf = awayFolders(() => ({ listWorkspaces }), { isAway, waitForReady: async () => null });

  // None of the a.vboard files is ever created; the result depends on the workspace folder around
  // the path.
  expect(await awayFolderOf(join(here, 'a.vboard'))).toBeNull();
  expect(await awayFolderOf(join(missing, 'a.vboard'))).toBe(missing);
  expect(await awayFolderOf(join(disconnected, 'a.vboard'))).toBe(disconnected);
});
