import type { WorkItemInput } from '@velmor/shared/digital-employee/work-item';
import type { FeedbackItem } from './feedback-page.ts';

const MAX_TITLE_CHARACTERS = 80;
/** Reports that the product sends by itself. They need no work. */
const NOISE = ['启动上报', '测试日志上报（不需处理）'];

export function isFeedbackNoise({ content }: FeedbackItem): boolean {
  return NOISE.includes(content?.trim() ?? '');
}

/** A feedback entry as the bug that it becomes. */
export function feedbackItemToBug(item: FeedbackItem): Omit<WorkItemInput, 'workspaceId' | 'type'> {
  const { id, priority } = item;
  return {
    sourceType: 'feedback',
    sourceKey: `FEEDBACK-${id}`,
    title: feedbackTitle(item),
    description: feedbackDescription(item),
    priority: priority == null ? null : String(priority),
    detail: {
      feedbackId: id,
      feedbackType: item.feedbackType ?? 1,
      questionId: item.questionId ?? null,
      fileKey: item.fileKey ?? null,
      deviceInfo: item.deviceInfo ?? null,
      appVersion: item.appVersion ?? null,
      processStatus: item.processStatus ?? 0,
      feedbackCreateTime: item.createTime ?? null,
      feedbackUpdateTime: item.updateTime ?? null,
    },
  };
}

function feedbackTitle({ id, content }: FeedbackItem): string {
  const text = content?.trim().replace(/\s+/g, ' ') || `后台反馈 ${id}`;
  // A cut by code units may leave half an emoji.
  return Array.from(text).slice(0, MAX_TITLE_CHARACTERS).join('');
}

function feedbackDescription({ content, remark }: FeedbackItem): string {
  const note = remark?.trim();
  return (content?.trim() || '无反馈内容') + (note ? `\n\n备注：${note}` : '');
}
