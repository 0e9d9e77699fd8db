export type WorkspacePreset = 'default' | 'science' | 'design';

/** How the agent may use tools: always, after asking, never, or after asking for what may do harm. */
export type PermissionMode = 'allow' | 'ask' | 'deny' | 'smart';

export interface PinnedSession {
  sessionId: string;
  title: string;
  /** When the session last changed, as the page that pinned it saw it. */
  timeUpdated: number;
  pinnedAt: number;
}

/** A folder that the user gave to the agent. */
export interface WorkspaceRecord {
  /** "ws_" and the first 12 hexadecimal digits of the SHA-256 of `path`; the agent server names the folder alike. */
  id: string;
  name: string;
  path: string;
  preset: WorkspacePreset;
  workspaceType: 'local' | (string & {});
  permissionMode: PermissionMode;
  /** Shown in place of `name`; null after the user cleared it. */
  displayName?: string | null;
  presetVersion?: string;
  presetResourceHash?: string;
  /** The version whose upgrade the user declined. */
  presetLastPromptedVersion?: string;
  /** Absent when there is none. */
  pinnedSessions?: PinnedSession[];
}

/** A workspace as the pages get it. */
export interface ListedWorkspace extends WorkspaceRecord {
  /** Created since the program started. */
  isNew?: true;
}

export interface WorkspaceListResult {
  workspaces: ListedWorkspace[];
  /** The selected workspace; "" without one. */
  selectedId: string;
  /** The one whose agent runs. */
  watchedId: string | null;
}

/** A folder that a cloud drive keeps in step. Placeholder files make all but "dropbox" unfit for a workspace. */
export interface CloudSyncFolder {
  kind: 'onedrive' | 'gdrive' | 'dropbox' | 'icloud';
  /** The environment variable that names the drive's folder, when that is how it was recognised. */
  envSource?: string;
}
