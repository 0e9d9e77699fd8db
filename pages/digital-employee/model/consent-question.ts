import { i18n } from '../../shell/base/translation.ts';

/** The host's own words in its questions, which it knows only in Chinese. */
const WORDS = [
  [
    /^需要您先确认：任务将从本地分支 (.+) 开始，其中尚未推送的提交会在交付代码时随任务分支一起推送到 origin：$/m,
    'halden.digitalEmployeeText.text200',
  ],
  [
    /^需要您先确认：上次分支包含本地分支 (.+) 未推送的提交，这些提交会随任务分支一起推送到 origin$/m,
    'halden.digitalEmployeeText.text204',
  ],
  [/^另有 (\d+) 个提交$/m, 'halden.digitalEmployeeText.text201'],
  [
    /^需要您先允许该项目使用以下程序或服务（来自 \.velmor\/digital-employee\.json）：$/m,
    'halden.digitalEmployeeText.text202',
  ],
  [/（读取环境变量 (.+)）$/gm, 'halden.digitalEmployeeText.text203'],
] as const;

/** What the host asks before an action, in the user's language. */
export function translatedQuestion(question: string): string {
  return WORDS.reduce(
    (text, [pattern, key]) => text.replace(pattern, (_, value: unknown) => i18n.t(key, { value: String(value) })),
    question,
  );
}
