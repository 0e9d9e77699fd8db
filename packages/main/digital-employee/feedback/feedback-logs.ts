import { join } from 'node:path';
import type { FeedbackBinding } from '@velmor/shared/digital-employee/project-config';
import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { trimmedText } from '../../core/base/json-texts.ts';
import { serviceOrigins } from '../../core/base/service-origins.ts';
import { sha256 } from '../../tools/hub/digest.ts';
import { isProtectedUrl } from '../../tools/mcp/entry-values.ts';
import { callMcpTool } from '../project/mcp-tool-call.ts';
import { currentStateOf, type WorkItemStore } from '../store/work-item-store.ts';
import {
  type FeedbackLogCacheEntry,
  feedbackLogCacheDir,
  readFeedbackLogCache,
  writeFeedbackLogCache,
} from './feedback-log-cache.ts';
import { downloadLog } from './log-download.ts';

interface Needs {
  getWorkItemStore: () => Pick<WorkItemStore, 'findById' | 'update' | 'appendEvent'>;
  /** Where downloaded logs stay. */
  cacheRoot: string;
}

export interface FetchedFeedbackLog {
  /** The item, with the path of the log in its detail. */
  item: WorkItem;
  entry: FeedbackLogCacheEntry;
  /** No download was needed. */
  cacheHit: boolean;
}

/** Where a log comes from, and the folder that keeps the logs of that source. */
interface LogSource {
  sourceKey: string;
  root: string;
  binding?: FeedbackBinding;
}

/** Brings the log that a feedback entry names to this machine, for the agent and for the user. */
export class FeedbackLogs {
  private readonly downloads = new Map<string, Promise<FeedbackLogCacheEntry>>();

  constructor(private readonly needs: Needs) {}

  /** Null when the item names no log. A failure is recorded with the item. */
  async fetchFeedbackLog(item: WorkItem, root = this.needs.cacheRoot): Promise<FetchedFeedbackLog | null> {
    const fileKey = trimmedText(item.detail.fileKey);
    if (!fileKey) return null;
    try {
      const source = sourceOf(item, fileKey, root);
      const cached = await readFeedbackLogCache(fileKey, source.root, source.sourceKey);
      const identity = JSON.stringify([source.root, source.sourceKey, fileKey]);
      const running = this.downloads.get(identity);
      const entry = cached ?? (await (running ?? this.download(identity, item, fileKey, source)));
      const cacheHit = Boolean(cached || running);
      return { item: this.attach(item, entry, cacheHit), entry, cacheHit };
    } catch (error) {
      const message = messageOf(error);
      this.record(item, 'feedback_log.download_failed', { fileKey, message });
      throw new Error(`反馈日志下载失败：${message}`);
    }
  }

  private download(identity: string, item: WorkItem, fileKey: string, source: LogSource) {
    const download = fetchIntoCache(item, fileKey, source).finally(() => this.downloads.delete(identity));
    this.downloads.set(identity, download);
    return download;
  }

  private attach(given: WorkItem, entry: FeedbackLogCacheEntry, cacheHit: boolean): WorkItem {
    const store = this.needs.getWorkItemStore();
    // The item may have changed during the download.
    const item = store.findById(given.id);
    if (!item) throw new Error('WorkItem 不存在');
    const { fileKey, filePath, size } = entry;
    const known = item.detail.feedbackLogFileKey === fileKey && item.detail.feedbackLogPath === filePath;
    if (known && cacheHit) return item;
    const log = {
      feedbackLogFileKey: fileKey,
      feedbackLogUrl: entry.sourceUrl,
      feedbackLogPath: filePath,
      feedbackLogDownloadedAt: entry.downloadedAt,
      feedbackLogSize: size,
    };
    const updated = known ? item : store.update(item.id, { detail: { ...item.detail, ...log } });
    const eventType = cacheHit ? 'feedback_log.cache_attached' : 'feedback_log.downloaded';
    this.record(item, eventType, { fileKey, filePath, size });
    return updated;
  }

  private record(item: WorkItem, eventType: string, payload: Record<string, unknown>): void {
    this.needs.getWorkItemStore().appendEvent({ ...currentStateOf(item), eventType, actorType: 'system', payload });
  }
}

/** The address of a log in the cloud's file service, or in the one that the setting names. */
function feedbackLogDownloadUrl(fileKey: string, env: NodeJS.ProcessEnv = process.env): string {
  const base = env.FEEDBACK_LOG_BASE_URL?.trim() || `${serviceOrigins(env).account}/api/v1/file/view/jump/`;
  return `${base.replace(/\/?$/, '/')}${encodeURIComponent(fileKey)}`;
}

function sourceOf(item: WorkItem, fileKey: string, root: string): LogSource {
  // The integration that the run has stored. Items without a run have none.
  const binding = item.detail.employeeContext?.config?.integrations?.feedback;
  if (!binding?.logTool) return { sourceKey: feedbackLogDownloadUrl(fileKey), root };
  const sourceKey = `mcp:${sha256(JSON.stringify(binding))}:${fileKey}`;
  return { sourceKey, root: join(root, sha256(`${item.workspaceId}:${sourceKey}`)), binding };
}

async function fetchIntoCache(
  item: WorkItem,
  fileKey: string,
  { sourceKey, root, binding }: LogSource,
): Promise<FeedbackLogCacheEntry> {
  // Another download may have ended since the first look.
  const cached = await readFeedbackLogCache(fileKey, root, sourceKey);
  if (cached) return cached;
  const url = binding ? await addressFromTool(item, fileKey, binding) : sourceKey;
  const file = await downloadLog(url, feedbackLogCacheDir(fileKey, root));
  const entry = { fileKey, sourceUrl: sourceKey, ...file, downloadedAt: new Date().toISOString() };
  writeFeedbackLogCache(root, entry);
  return entry;
}

async function addressFromTool(
  item: WorkItem,
  fileKey: string,
  { connection, logTool: tool = '' }: FeedbackBinding,
): Promise<string> {
  const cwd = item.workspacePathSnapshot;
  if (!cwd) throw new Error('日志 MCP 缺少项目目录');
  const { url } = fieldsOf(await callMcpTool({ connection, tool }, { fileKey, sourceKey: item.sourceKey }, { cwd }));
  if (typeof url !== 'string') throw new Error('日志 MCP 必须返回 url');
  if (!isSafeAddress(url)) throw new Error('日志 MCP 返回的下载地址不合法');
  return url;
}

function isSafeAddress(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  return isProtectedUrl(url) && !url.username && !url.password;
}
