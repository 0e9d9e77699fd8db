/*
 * Each call fetches one page from the list tool of the project, has it checked, stores its entries
 * as bugs and then moves the workspace's cursor. The cursor moves last, so a call that fails
 * earlier leaves it in place and the next one asks from the same id again. Entries stored before
 * the failure are then updated, not doubled.
 */
import type { FeedbackSyncResult } from '@velmor/shared/digital-employee/feedback';
import type { FeedbackBinding } from '@velmor/shared/digital-employee/project-config';
import type { RefusalReason } from '@velmor/shared/refusal-reason';
import type { Logger } from '../../core/base/host-logger.ts';
import { Refusal } from '../../core/channel/action-results.ts';
import { sha256 } from '../../tools/hub/digest.ts';
import type { AllowedConnections } from '../project/allowed-connections.ts';
import { callMcpTool } from '../project/mcp-tool-call.ts';
import { requireProjectEmployeeConfig } from '../project/project-config.ts';
import type { WorkItemStore } from '../store/work-item-store.ts';
import { feedbackItemToBug, isFeedbackNoise } from './feedback-bug.ts';
import { type FeedbackPage, type FeedbackPageRequest, readFeedbackPage } from './feedback-page.ts';

/**
 * Sent to the tool as the limit and also enforced on its answer: a page of 21 entries is refused
 * as a whole.
 */
const PAGE_SIZE = 20;
/** The source's number for reports of users. */
const USER_FEEDBACK = 1;

interface Needs {
  getWorkItemStore: () => Pick<WorkItemStore, 'feedbackSync' | 'upsertBug'>;
  allowedConnections: Pick<AllowedConnections, 'requireAllowed'>;
  log: Logger;
}

/** Turns the reports of a product's users into bugs, page by page at the user's request. */
export class FeedbackSync {
  constructor(private readonly needs: Needs) {}

  /**
   * Reads the next page of the project's feedback source. An entry that is known already is refreshed.
   * @param allowed The reason of an earlier refusal, to which the user has said yes.
   */
  async syncFeedbackItems(workspaceId: string, path: string, allowed?: RefusalReason): Promise<FeedbackSyncResult> {
    const config = requireProjectEmployeeConfig(path);
    const binding = config.integrations?.feedback;
    if (!binding) throw new Refusal('当前项目未配置反馈同步插件', 404);
    const store = this.needs.getWorkItemStore();
    const { feedbackSync } = store;
    // Comes before the cursor is read, because a cursor counts the ids of one source and means
    // nothing for another.
    feedbackSync.bindFeedbackSource(workspaceId, feedbackSourceIdentity(binding));
    // Its result is not used, so only a throw holds the sync back. It has to stay ahead of the
    // fetch, which calls the tool.
    this.needs.allowedConnections.requireAllowed({ workspaceId, project: path }, config, allowed);
    const { afterId, latestInitialized, hasMore: hadMore } = feedbackSync.getFeedbackSyncConfig(workspaceId);
    const latest = !latestInitialized;
    const request = { afterId, limit: PAGE_SIZE, feedbackType: USER_FEEDBACK, latest };
    const { items, nextAfterId, hasMore } = await fetchFeedbackPage(path, binding, request);

    const counts = { created: 0, updated: 0 };
    // Noise makes no bug but still counts as fetched: 20 entries with 3 of noise give a
    // fetchedCount of 20, while created and updated add up to 17.
    for (const item of items.filter((each) => !isFeedbackNoise(each))) {
      const { created } = store.upsertBug(workspaceId, path, feedbackItemToBug(item));
      counts[created ? 'created' : 'updated']++;
    }
    // The first sync is recorded even when its page is empty. Later, a page that does not advance
    // is written only if hasMore has changed, for example from true to false at the end of the
    // source.
    if (latest || nextAfterId > afterId || hasMore !== hadMore) {
      feedbackSync.updateFeedbackSyncCursor(workspaceId, nextAfterId, hasMore, true);
    }
    this.needs.log.info(
      `[DigitalEmployee] feedback sync workspace=${workspaceId} fetched=${items.length} created=${counts.created} updated=${counts.updated} afterId=${nextAfterId}`,
    );
    return {
      workspaceId,
      fetchedCount: items.length,
      createdCount: counts.created,
      updatedCount: counts.updated,
      nextAfterId,
      hasMore,
    };
  }
}

async function fetchFeedbackPage(
  path: string,
  { connection, listTool: tool }: FeedbackBinding,
  request: FeedbackPageRequest,
): Promise<FeedbackPage> {
  if (!path) throw new Error('MCP 反馈来源缺少项目目录');
  // The answer is checked against the same request that was sent, so limit and cursor cannot
  // differ between the two.
  return readFeedbackPage(await callMcpTool({ connection, tool }, { ...request }, { cwd: path }), request);
}

/** Tells two feedback sources apart. */
function feedbackSourceIdentity({ sourceId, connection, listTool }: FeedbackBinding): string {
  // Without a sourceId, a change to the connection or the list tool makes another source. A new
  // logTool does not, as it stays out of the hash.
  return sourceId ?? `mcp:${sha256(JSON.stringify({ connection, listTool }))}`;
}
