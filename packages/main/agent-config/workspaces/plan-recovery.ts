import { isAbsolute, resolve } from 'node:path';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import { isFolder } from '@velmor/shared/away-folder';
import { fieldsOf } from '@velmor/shared/is-record';

/**
 * The workspaces that another program asks to add to the list, without those that stand in it. Throws at the first entry
 * that cannot be taken, so that a request is applied whole or not at all.
 */
export function workspacesToRecover(request: unknown, known: readonly WorkspaceRecord[]): WorkspaceRecord[] {
  const { version, workspaces } = fieldsOf(request);
  if (version !== 1 || !Array.isArray(workspaces)) throw new Error('Invalid pending plan recovery');
  const added: WorkspaceRecord[] = [];
  for (const entry of workspaces) {
    if (!isRecoveryWorkspace(entry)) throw new Error('Invalid recovery workspace');
    if (!isFolder(entry.path)) throw new Error(`Recovery directory unavailable: ${entry.path}`);
    const listed = [...known, ...added];
    const path = resolve(entry.path);
    if (listed.some((record) => record.workspaceType === 'local' && record.path && resolve(record.path) === path))
      continue;
    if (listed.some((record) => record.id === entry.id)) throw new Error(`Recovery ID conflict: ${entry.id}`);
    added.push(entry);
  }
  return added;
}

function isRecoveryWorkspace(entry: unknown): entry is WorkspaceRecord {
  const { workspaceType, id, name, path } = fieldsOf(entry);
  return (
    workspaceType === 'local' &&
    typeof id === 'string' &&
    id !== '' &&
    typeof name === 'string' &&
    typeof path === 'string' &&
    isAbsolute(path)
  );
}
