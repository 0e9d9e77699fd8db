import type { WorkItem } from '@velmor/shared/digital-employee/work-item';
import { trimmedText } from '../../core/base/json-texts.ts';

/** GitLab takes 255 characters and GitHub 256. */
const MAX_TITLE_LENGTH = 255;

/** The title of an item's merge request. */
export function mergeRequestTitle({ sourceKey, title }: WorkItem): string {
  const whole = `[${sourceKey}] ${title}`;
  if (whole.length <= MAX_TITLE_LENGTH) return whole;
  // Without half of a character that takes two code units.
  return `${whole.slice(0, MAX_TITLE_LENGTH - 1).replace(/[\uD800-\uDBFF]$/, '')}…`;
}

/** What reviewers read, from the sections of the agent's summary. */
export function describeMergeRequest(item: WorkItem, commit: string): string {
  const { sourceKey, title, description, detail } = item;
  const problem = trimmedText(detail.problem) || trimmedText(description) || title;
  const rootCause = trimmedText(detail.rootCause);
  const solution =
    trimmedText(detail.solution) || trimmedText(detail.assistantSummary) || '请结合本次提交内容进行审核。';
  return [
    `## 问题\n${sourceKey}：${title}`,
    description && `## 描述\n${description}`,
    `## 问题定位\n${problem}${rootCause && `\n\n根因：${rootCause}`}`,
    `## 解决方案\n${solution}`,
    `## 验证结果\n${trimmedText(detail.testResult) || '未提供独立验证结果，请人工审核。'}`,
    `## 提交\n${commit}`,
    '由Velmor数字员工创建，请人工审核后合并。',
  ]
    .filter(Boolean)
    .join('\n\n');
}
