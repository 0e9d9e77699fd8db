import type { ScheduledRuns } from '../model/list-sections.ts';
import type { SessionSummary } from '../model/session-summary.ts';

export const MAX_PINNED_SESSIONS = 5;

/** What the rows ask of the sidebar. The object keeps its identity, so that it never causes a row to render. */
export interface RowActions {
  /** Resolves to false when the user chose to stay where they are. So does `onOpenSession`. */
  onSelectWorkspace(workspaceId: string): Promise<boolean>;
  onOpenSession(workspaceId: string, sessionId: string): Promise<boolean>;
  onCreateTaskInWorkspace(workspaceId: string): void;
  onWorkspaceSettings(workspaceId: string): void;

  onPinSession(workspaceId: string, session: SessionSummary): Promise<void>;
  onUnpinSession(workspaceId: string, sessionId: string): Promise<void>;
  onForkSession(workspaceId: string, sessionId: string): void;
  onOpenRenameSession(workspaceId: string, sessionId: string): void;
  onOpenDeleteSession(workspaceId: string, sessionId: string): Promise<void>;
  /** Keeps the runs with which the user has gone on. */
  onClearCronJobSessions(workspaceId: string, jobName: string, sessionIds: string[]): Promise<void>;
  onViewRunHistory(workspaceId: string, runs: ScheduledRuns): Promise<void>;
  onCreateScheduledJob(workspaceId: string): void;

  onOpenRenameWorkspace(workspaceId: string): void;
  onCommitRenameWorkspace(workspaceId: string, displayName: string): Promise<void>;
  onRevealWorkspace(workspaceId: string): void;
  onForgetWorkspace(workspaceId: string): Promise<void>;
  onOpenRemoteConsole(workspaceId: string): void;
  /** No menu contains this action. */
  onShareWorkspace(workspaceId: string): void;
  onRecoverWorkspace(workspaceId: string): Promise<boolean>;
  onTestWorkspaceConnection(workspaceId: string): Promise<boolean>;
  /** Without it the menu of a remote workspace has no such entry. */
  onEditWorkspaceConnection?(workspaceId: string): void;
  onOpenPresetUpgrade(): void;
}
