/*
 * Copies usable entries of the old `workspaces.json` into the current workspace list, then writes
 * a marker that makes later starts return at once. An entry that fails is logged and passed over,
 * so it does not hold up the others. A failure to read or parse the whole list skips the marker.
 */
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isFolder } from '@velmor/shared/away-folder';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { firstText } from '../../core/base/json-texts.ts';
import { replaceFile } from '../../core/storage/atomic-write.ts';
import type { WorkspaceState } from './workspace-state.ts';

const TAG = '[migrateLegacyWorkspaceStore]';

type WorkspaceList = Pick<WorkspaceState, 'getWorkspace' | 'createWorkspace'>;

/** Takes in the workspace list of earlier versions, once. A list that cannot be read is tried again at the next start. */
export function migrateLegacyWorkspaceStore(state: WorkspaceList, userDataFolder: string, log: Logger): void {
  const marker = join(userDataFolder, 'config', '.migrated-legacy-workspaces');
  const legacyFile = join(userDataFolder, 'workspaces.json');
  if (existsSync(marker)) return;
  try {
    // Without the old file this passes `false` on instead of throwing, so the marker is written
    // for a new user as well.
    const { workspaces } = fieldsOf(existsSync(legacyFile) && JSON.parse(readFileSync(legacyFile, 'utf8')));
    if (Array.isArray(workspaces) && workspaces.length > 0) {
      const count = workspaces.filter((entry) => importEntry(state, fieldsOf(entry), log)).length;
      log.info(`${TAG} Migration complete: ${count} workspace(s) migrated`);
    }
    // Comes last, so that an interrupted import runs again. It is also written when single entries
    // were skipped or failed, and those are not tried again.
    replaceFile(marker, new Date().toISOString());
  } catch (error) {
    log.warn(`${TAG} Migration failed (non-fatal): ${messageOf(error)}`);
  }
}

function importEntry(state: WorkspaceList, entry: Record<string, unknown>, log: Logger): boolean {
  const id = firstText(entry.id);
  const path = firstText(entry.path);
  // An entry without a name takes that of its folder: `/work/shop` becomes `shop`.
  const name = firstText(entry.name, basename(path));
  if (!id || !path || state.getWorkspace(id)) return false;
  try {
    if (!isFolder(path)) {
      log.info(`${TAG} Skipping stale workspace: ${name} (${path})`);
      return false;
    }
    state.createWorkspace(path, name);
    log.info(`${TAG} Migrated: ${name} (${id})`);
    return true;
  } catch (error) {
    log.warn(`${TAG} Failed to migrate workspace "${name}": ${messageOf(error)}`);
    return false;
  }
}
