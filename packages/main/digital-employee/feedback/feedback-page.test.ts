/*
 * Checks the way of a feedback answer from the page reader to the bug made of an entry. The
 * functions under test need neither a tool nor a store, so plain objects suffice.
 */
import { expect, it } from 'vitest';
import { feedbackItemToBug, isFeedbackNoise } from './feedback-bug.ts';
import { readFeedbackPage } from './feedback-page.ts';

/**
 * With afterId 5 here and nextAfterId 9 in `pageOf`, valid ids run from 6 to 9, at most two on a
 * page.
 */
const REQUEST = { afterId: 5, limit: 2, feedbackType: 1, latest: false };
const pageOf = (items: unknown, more: object = {}) => ({ items, nextAfterId: 9, hasMore: false, ...more });

it('keeps the known fields of an entry', () => {
  const item = { id: 6, content: '闪退', remark: null, priority: 2, secret: 'x' };
  expect(readFeedbackPage(pageOf([item]), REQUEST)).toEqual({
    items: [{ id: 6, content: '闪退', remark: null, priority: 2 }],
    nextAfterId: 9,
    hasMore: false,
  });
  // Id 1 lies below the cursor and passes only because `latest` lifts the lower bound.
  expect(readFeedbackPage(pageOf([{ id: 1 }]), { ...REQUEST, latest: true }).items).toHaveLength(1);
});

// Each row passes the checks before the one it names. In the last, nextAfterId 5 equals the
// cursor, which is valid until hasMore promises further entries.
it.each<[string, unknown]>([
  ['MCP 反馈结果不是有效分页对象', []],
  ['MCP 反馈分页字段不合法', pageOf({})],
  ['MCP 反馈分页字段不合法', pageOf([{ id: 6 }, { id: 7 }, { id: 8 }])],
  ['MCP 反馈分页字段不合法', pageOf([], { nextAfterId: 4 })],
  ['MCP 反馈条目不合法', pageOf([null])],
  ['MCP 反馈编号或游标不合法', pageOf([{ id: 6 }, { id: 6 }])],
  ['MCP 反馈编号或游标不合法', pageOf([{ id: 5 }])],
  ['MCP 反馈编号或游标不合法', pageOf([{ id: 10 }])],
  ['MCP 反馈编号或游标不合法', pageOf([{ id: '6' }])],
  ['MCP 反馈 content 不合法', pageOf([{ id: 6, content: 'x'.repeat(16_001) }])],
  ['MCP 反馈 priority 不合法', pageOf([{ id: 6, priority: '1' }])],
  ['MCP 反馈游标未前进', pageOf([], { nextAfterId: 5, hasMore: true })],
])('refuses a page: %s', (message, answer) => {
  expect(() => readFeedbackPage(answer, REQUEST)).toThrow(message);
});

it('makes a bug of an entry', () => {
  expect(feedbackItemToBug({ id: 42, content: ' ' })).toMatchObject({
    sourceKey: 'FEEDBACK-42',
    title: '后台反馈 42',
    description: '无反馈内容',
    priority: null,
    detail: { feedbackId: 42, feedbackType: 1, fileKey: null, processStatus: 0 },
  });
  // The line break and spaces shrink to one space, so six characters and 74 more fill the 80.
  const long = feedbackItemToBug({ id: 1, content: `打开\n  报告 ${'长'.repeat(100)}`, remark: ' 常见 ', priority: 0 });
  expect(long).toMatchObject({ title: `打开 报告 ${'长'.repeat(74)}`, priority: '0' });
  expect(long.description).toMatch(/^打开\n {2}报告 长+\n\n备注：常见$/);
  expect(feedbackItemToBug({ id: 1, content: `${'长'.repeat(79)}😀😀` }).title).toBe(`${'长'.repeat(79)}😀`);
  expect(isFeedbackNoise({ id: 1, content: ' 启动上报 ' })).toBe(true);
});
