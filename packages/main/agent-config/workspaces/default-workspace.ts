import { join } from 'node:path';
import { isAway } from '@velmor/shared/away-folder';
import type { Logger } from '../../core/base/host-logger.ts';
import { DEFAULT_WORKSPACE, type WorkspaceState } from './workspace-state.ts';

/** The parent folder of the folders that the program creates for workspaces. */
export function projectsFolder(home: string): string {
  return join(home, 'velmor-workspaces');
}

export function defaultWorkspaceFolder(home: string): string {
  return join(projectsFolder(home), DEFAULT_WORKSPACE);
}

/**
 * Sees to it that there is always a workspace to begin in, also after the user has removed it. Its folder is the only
 * one that is made anew: that of a project may come back.
 */
export function ensureDefaultWorkspace(
  state: Pick<
    WorkspaceState,
    'bootstrap' | 'hasCreatedWorkspace' | 'getDefaultLocalWorkspace' | 'createWorkspace' | 'makeFolder'
  >,
  home: string,
  log: Logger,
): void {
  const folder = defaultWorkspaceFolder(home);
  const firstRun = state.bootstrap().workspaces.length === 0 && !state.hasCreatedWorkspace();
  const known = state.getDefaultLocalWorkspace(folder);
  if (known && !isAway(known.path)) return;
  try {
    if (known?.path === folder) state.makeFolder(known);
    else state.createWorkspace(folder, DEFAULT_WORKSPACE);
    log.info(
      firstRun ? '[Main] Created default workspace for first-time user' : '[Main] Recreated missing default workspace',
    );
  } catch (error) {
    log.error(`[Main] Failed to ${firstRun ? 'create' : 'recreate'} default workspace:`, error);
  }
}
