import type { PinnedSession } from '@velmor/shared/actions/workspace';
import type { Workspace } from './workspace.ts';

/** How many top-level sessions a workspace shows until the user expands its list. */
export const PREVIEW_SESSION_COUNT = 5;

/** One entry of a workspace's session list. A pinned entry is created from the host's pin and has only its fields. */
export interface SessionSummary {
  id: string;
  title: string;
  slug?: string;
  parentID?: string;
  /** The user copied it from its parent. */
  isFork?: boolean;
  /** "cron", "digital-employee" or "agent-team"; absent for the user's own sessions. */
  source?: string;
  time?: { updated?: number; created?: number };
  directory?: string;
  pinned?: boolean;
  pinnedAt?: number;
}

export type SessionListPhase = 'preview' | 'full';

/** One workspace with its list. The object stays the same until one of its fields changes. */
export interface WorkspaceSessionGroup {
  workspace: Workspace;
  /** Pinned sessions, then the others, then scheduled runs. */
  sessions: SessionSummary[];
  hasMore: boolean;
  status: 'idle' | 'loading' | 'ready' | 'error';
  error: string | null;
}

export interface RefreshOptions {
  /** Replaces the workspace's pins, for a caller that has just changed them. */
  pinnedOverride?: PinnedSession[];
}
