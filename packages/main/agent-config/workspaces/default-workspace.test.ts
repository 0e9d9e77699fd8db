/*
 * Checks on real folders that a start provides the default workspace and gets past a failure to
 * make it. Each test has its own home, and `start` can be called repeatedly on it to act as a
 * restart.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { hostLogger } from '../../core/base/host-logger.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { defaultWorkspaceFolder, ensureDefaultWorkspace } from './default-workspace.ts';
import { openWorkspaceState } from './workspace-state.ts';

let home: string;
beforeEach(() => {
  home = testFolder();
});

/** What a start of the program does, with a list that it reads anew. */
function start() {
  const state = openWorkspaceState(join(home, 'data'), home, hostLogger);
  ensureDefaultWorkspace(state, home, hostLogger);
  return state.bootstrap().workspaces.map((workspace) => workspace.name);
}

test('there is always one workspace to begin in', () => {
  expect(start()).toEqual(['defaultTask']);
  expect(start()).toEqual(['defaultTask']);

  const state = openWorkspaceState(join(home, 'data'), home, hostLogger);
  state.createWorkspace(join(home, 'project'), 'project');
  // Both folders go while their entries stay in the list. The next start makes only the default
  // folder again, and the project remains listed without one.
  rmSync(defaultWorkspaceFolder(home), { recursive: true });
  rmSync(join(home, 'project'), { recursive: true });
  expect(start()).toEqual(['defaultTask', 'project']);
  expect([existsSync(defaultWorkspaceFolder(home)), existsSync(join(home, 'project'))]).toEqual([true, false]);
});

test('a home folder that refuses the workspace does not stop the start', () => {
  // A file in the place of the parent folder makes creating anything below it fail, so the list
  // stays empty.
  writeFileSync(join(home, 'velmor-workspaces'), 'a file in the way');
  expect(start()).toEqual([]);
});
