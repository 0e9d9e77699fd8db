/** How far a workspace has read its feedback source. */
export interface FeedbackSyncConfig {
  workspaceId: string;
  /** Absent until the workspace has read something. */
  sourceIdentity?: string;
  enabled: boolean;
  /** The highest feedback id that was read. */
  afterId: number;
  hasMore: boolean;
  latestInitialized: boolean;
  updatedAt: string;
}

export interface FeedbackSyncResult {
  workspaceId: string;
  fetchedCount: number;
  createdCount: number;
  updatedCount: number;
  nextAfterId: number;
  hasMore: boolean;
}
