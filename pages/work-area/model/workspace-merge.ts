import type { ListedWorkspace } from '@velmor/shared/actions/workspace';
import type { ServerWorkspace } from '../../shell/agent-server/server-replies.ts';
import { normalizeWorkspacePath } from '../../shell/base/folder-keys.ts';
import { reuseIfSame } from './reuse-list.ts';
import { type Workspace, workspaceFolder } from './workspace.ts';

const STARTER_FOLDER = /(?:^|\/)velmor-workspaces(?:\.dev)?\/defaulttask$/i;

/** A server may create its own default workspace. It is hidden when the host has one too. */
export function hideStarterDefaultTask(items: ServerWorkspace[], records: ListedWorkspace[]): ServerWorkspace[] {
  if (!records.some(({ workspaceType, name }) => workspaceType === 'local' && name === 'defaultTask')) return items;
  const known = new Set(records.map(({ id }) => id));
  const isStarter = (item: ServerWorkspace) =>
    item.workspaceType !== 'remote' &&
    item.preset === 'starter' &&
    STARTER_FOLDER.test(normalizeWorkspacePath(workspaceFolder(item)));
  return items.filter((item) => known.has(item.id) || !isStarter(item));
}

export function mergeHostRecords(items: ServerWorkspace[], records: ListedWorkspace[]): Workspace[] {
  const recordById = new Map(records.map((record) => [record.id, record]));
  return items.map((item) => {
    const record = recordById.get(item.id);
    if (!record) return item;
    const { isNew, presetVersion, presetResourceHash, presetLastPromptedVersion, pinnedSessions } = record;
    const displayName = item.displayName || record.displayName;
    return {
      ...item,
      displayName,
      isNew,
      presetVersion,
      presetResourceHash,
      presetLastPromptedVersion,
      pinnedSessions,
    };
  });
}

/**
 * Returns the new list in the order of the previous one, with new workspaces at the end. Unchanged workspaces keep
 * their objects, and an unchanged list is the previous one, so that a reload causes no needless rendering.
 */
export function keepWorkspaceOrder(previous: Workspace[], listed: Workspace[]): Workspace[] {
  const unplaced = new Map(listed.map((workspace) => [workspace.id, workspace]));
  const kept = previous.flatMap((old) => {
    const fresh = unplaced.get(old.id);
    if (!fresh) return [];
    unplaced.delete(old.id);
    return JSON.stringify(fresh) === JSON.stringify(old) ? old : fresh;
  });
  return reuseIfSame(previous, [...kept, ...unplaced.values()]);
}
