/*
 * Stores which feedback source a workspace reads and up to which id. Both writing methods first
 * load the stored config, or defaults when there is no row, and hand a complete config to `save`.
 * A workspace may change its source only until it has read something.
 */
import type { FeedbackSyncConfig } from '@velmor/shared/digital-employee/feedback';
import type { EmployeeDatabase } from './connection.ts';

/** The source of a workspace for which none was stored. */
const BUILTIN_SOURCE = 'builtin';

/** Remembers how far each workspace has read its feedback source. */
export class FeedbackSyncStore {
  constructor(private readonly database: EmployeeDatabase) {}

  getFeedbackSyncConfig(workspaceId: string): FeedbackSyncConfig {
    const row = this.database
      .prepare('SELECT * FROM digital_employee_feedback_sync WHERE workspace_id = ?')
      .get(workspaceId);
    // Without a row, sourceIdentity is absent instead of 'builtin', so that `bindFeedbackSource`
    // can tell a stored source from an assumed one.
    return {
      workspaceId,
      ...(row && { sourceIdentity: String(row.source_identity) }),
      enabled: Boolean(row?.enabled),
      afterId: Number(row?.after_id ?? 0),
      hasMore: Boolean(row?.has_more),
      latestInitialized: Boolean(row?.latest_initialized),
      updatedAt: String(row?.updated_at ?? new Date().toISOString()),
    };
  }

  /** The cursor never goes back. An absent flag keeps its value. */
  updateFeedbackSyncCursor(
    workspaceId: string,
    afterId: number,
    hasMore = false,
    latestInitialized?: boolean,
  ): FeedbackSyncConfig {
    const { sourceIdentity, ...stored } = this.getFeedbackSyncConfig(workspaceId);
    // With 7 stored, a call with 3 keeps 7, and one with 9.8 stores 9.
    const config: FeedbackSyncConfig = {
      ...stored,
      afterId: Math.max(stored.afterId, Math.floor(afterId)),
      hasMore,
      latestInitialized: latestInitialized ?? stored.latestInitialized,
      updatedAt: new Date().toISOString(),
    };
    this.save(config, sourceIdentity ?? BUILTIN_SOURCE);
    return config;
  }

  /** Refuses a second source: its ids would be mixed with those of the first. */
  bindFeedbackSource(workspaceId: string, sourceIdentity: string): void {
    const config = this.getFeedbackSyncConfig(workspaceId);
    if ((config.sourceIdentity ?? BUILTIN_SOURCE) !== sourceIdentity && this.hasRead(config)) {
      throw new Error('当前工作区已绑定其他反馈来源，请使用独立工作区接入新来源，避免游标与任务编号混用');
    }
    // Binding the stored source again writes nothing. Binding 'builtin' to a workspace without a
    // row does write one, since its identity is still undefined.
    if (config.sourceIdentity !== sourceIdentity) this.save(config, sourceIdentity);
  }

  /**
   * Feedback items count as well, because a workspace can have them without any stored cursor. The
   * query runs only when the flag and the cursor do not settle the answer.
   */
  private hasRead({ workspaceId, latestInitialized, afterId }: FeedbackSyncConfig): boolean {
    const item = "SELECT 1 FROM work_items WHERE workspace_id = ? AND source_type = 'feedback' LIMIT 1";
    return latestInitialized || afterId > 0 || this.database.prepare(item).get(workspaceId) !== undefined;
  }

  private save(
    { workspaceId, enabled, afterId, hasMore, latestInitialized, updatedAt }: FeedbackSyncConfig,
    source: string,
  ) {
    // REPLACE drops the old row and inserts a new one, so a column missing from this list would
    // lose its stored value.
    this.database
      .prepare(`INSERT OR REPLACE INTO digital_employee_feedback_sync
          (workspace_id, source_identity, enabled, after_id, has_more, latest_initialized, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?)`)
      .run(workspaceId, source, Number(enabled), afterId, Number(hasMore), Number(latestInitialized), updatedAt);
  }
}
