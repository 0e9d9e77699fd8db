import { fieldsOf, isRecord } from '@velmor/shared/is-record';

/** What a user of a product reported. A field that the source did not send is absent. */
export interface FeedbackItem {
  id: number;
  content?: string | null;
  fileKey?: string | null;
  remark?: string | null;
  deviceInfo?: string | null;
  appVersion?: string | null;
  createTime?: string | null;
  updateTime?: string | null;
  feedbackType?: number | null;
  priority?: number | null;
  questionId?: number | null;
  processStatus?: number | null;
}

export interface FeedbackPage {
  items: FeedbackItem[];
  /** The highest id up to which the source has been read. */
  nextAfterId: number;
  hasMore: boolean;
}

export interface FeedbackPageRequest {
  afterId: number;
  limit: number;
  feedbackType: number;
  /** Asks for the latest entries, whatever their ids. */
  latest: boolean;
}

const MAX_TEXT_CHARACTERS = 16_000;
const TEXT_FIELDS = ['content', 'fileKey', 'remark', 'deviceInfo', 'appVersion', 'createTime', 'updateTime'];
const NUMBER_FIELDS = ['feedbackType', 'priority', 'questionId', 'processStatus'];

/** Reads the answer of a project's list tool. Anything that could confuse the cursor is refused. */
export function readFeedbackPage(answer: unknown, { afterId, limit, latest }: FeedbackPageRequest): FeedbackPage {
  if (!isRecord(answer)) throw new Error('MCP 反馈结果不是有效分页对象');
  const { items, hasMore, nextAfterId } = answer;
  const validPage =
    Array.isArray(items) &&
    items.length <= limit &&
    typeof hasMore === 'boolean' &&
    isSafeInteger(nextAfterId) &&
    nextAfterId >= afterId;
  if (!validPage) throw new Error('MCP 反馈分页字段不合法');

  const seen = new Set<number>();
  const read = items.map((item) => {
    if (!isRecord(item)) throw new Error('MCP 反馈条目不合法');
    const { id } = item;
    const validId = isSafeInteger(id) && id >= 1 && !seen.has(id) && (latest || id > afterId) && id <= nextAfterId;
    if (!validId) throw new Error('MCP 反馈编号或游标不合法');
    seen.add(id);
    return { id, ...readFields(item) };
  });
  if (hasMore && nextAfterId <= afterId) throw new Error('MCP 反馈游标未前进');
  return { items: read, nextAfterId, hasMore };
}

function readFields(item: Record<string, unknown>): Omit<FeedbackItem, 'id'> {
  const isText = (value: unknown) => typeof value === 'string' && value.length <= MAX_TEXT_CHARACTERS;
  const fields = [
    ...TEXT_FIELDS.map((name) => ({ name, isValid: isText })),
    ...NUMBER_FIELDS.map((name) => ({ name, isValid: Number.isFinite })),
  ].filter(({ name }) => item[name] !== undefined);
  for (const { name, isValid } of fields) {
    if (item[name] !== null && !isValid(item[name])) throw new Error(`MCP 反馈 ${name} 不合法`);
  }
  return fieldsOf(Object.fromEntries(fields.map(({ name }) => [name, item[name]])));
}

function isSafeInteger(value: unknown): value is number {
  return Number.isSafeInteger(value);
}
