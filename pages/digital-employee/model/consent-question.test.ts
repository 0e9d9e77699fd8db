/*
 * Checks that the host's Chinese questions stay unchanged in Chinese and leave no Chinese words in
 * English, with the same number of lines.
 */
import { afterEach, expect, test } from 'vitest';
import { i18n } from '../../shell/base/translation.ts';
import { translatedQuestion } from './consent-question.ts';

// The language is shared by the cases, and each one begins by expecting Chinese.
afterEach(() => i18n.changeLanguage('zh'));

test.each([
  '需要您先确认：任务将从本地分支 main 开始，其中尚未推送的提交会在交付代码时随任务分支一起推送到 origin：\na1b2c3d Draft\n另有 2 个提交',
  '需要您先确认：上次分支包含本地分支 main 未推送的提交，这些提交会随任务分支一起推送到 origin',
  '需要您先允许该项目使用以下程序或服务（来自 .velmor/digital-employee.json）：\nnpx bugs（读取环境变量 A、B）\nhttps://a.com/mcp',
])('the question %j is asked in the user’s language', async (question) => {
  expect(translatedQuestion(question)).toBe(question);
  await i18n.changeLanguage('en');
  const lines = translatedQuestion(question).split('\n');
  expect(lines).toHaveLength(question.split('\n').length);
  expect(lines.join(' ')).toMatch(/^[ -~、’]+$/);
});
