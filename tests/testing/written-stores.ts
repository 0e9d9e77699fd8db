/*
 * Gives three different stores in one folder the same small interface, so that a test can treat
 * them alike. A caller runs prepare first to set the value that must survive, then write as often
 * as it likes, and read returns the kept value and the latest value in that order. Each pair
 * shares one store object, so reads and writes go through the same instance.
 */
import { join } from 'node:path';
import { WorkspaceState } from '../../packages/main/agent-config/workspaces/workspace-state.ts';
import { hostLogger as log } from '../../packages/main/core/base/host-logger.ts';
import { AppSettings } from '../../packages/main/core/storage/app-settings.ts';
import { KeyValueStore } from '../../packages/main/core/storage/key-value-store.ts';
import { SecureStorage } from '../../packages/main/core/storage/secure-storage.ts';

export const stores = ['settings', 'workspaces', 'secrets'] as const;

/**
 * Opens the host's stores in a folder. Each has one value that is written again and again, and one that must not
 * change.
 */
export function openStores(folder: string) {
  const settings = new AppSettings(new KeyValueStore(folder, 'settings', log), log);
  const workspaces = new WorkspaceState(join(folder, 'workspaces.json'), log);
  const secrets = new SecureStorage(new KeyValueStore(folder, 'secrets', log), 'phrase', log);
  // The id is computed from the folder alone, before prepare has created the workspace, so that
  // write and read can name it later.
  const id = WorkspaceState.generateId(folder);
  return {
    settings: {
      prepare: () => settings.saveWorkingDirectory('kept'),
      write: (value: string) => settings.saveDesktopName(value),
      read: () => [settings.loadWorkingDirectory(), settings.loadDesktopName()],
    },
    workspaces: {
      prepare: () => workspaces.createWorkspace(folder, 'kept'),
      write: (value: string) => workspaces.updateDisplayName(id, value),
      // Without such a workspace this yields two undefined values instead of throwing.
      read: () => [workspaces.getWorkspace(id)?.name, workspaces.getWorkspace(id)?.displayName],
    },
    secrets: {
      prepare: () => secrets.setApiKey('xai', 'kept'),
      write: (value: string) => secrets.setApiKey('openai', value),
      read: () => [secrets.getApiKey('xai'), secrets.getApiKey('openai')],
    },
  };
}
