// NOT A MODEL. It answers while no model is connected, says so, and demonstrates the agent's tools on simple requests.
import { parsedJson } from '../http/request-content.ts';
import { type ChatRequest, FixedEnding, type ModelReply, type ToolCall, textOf } from './chat-completion.ts';
import { wishIn } from './plain-wishes.ts';

const QUOTED_QUESTION_LENGTH = 80;
const QUOTED_RESULT_LENGTH = 4000;

export function builtInReply({ messages, tools }: ChatRequest): ModelReply {
  const asked = messages.findLastIndex(({ role }) => role === 'user');
  const question = textOf(messages[asked]).trim();
  const texts = isChinese(question) ? CHINESE : ENGLISH;

  const results = messages.slice(asked + 1).filter(({ role }) => role === 'tool');
  if (results.length > 0) return { text: texts.result(fenced(results.map(textOf).join('\n'))) };

  const explicit = explicitCall(question);
  if (explicit) return { text: '', toolCalls: [explicit] };
  const wish = wishIn(question);
  if (wish && tools?.some((tool) => tool.function?.name === wish.name)) return { text: '', toolCalls: [wish] };
  const quoted = shortened(question, QUOTED_QUESTION_LENGTH).replaceAll('\n', ' ');
  return { text: texts.noModel(quoted) + texts.advice.text, ending: texts.advice };
}

/** Quoted words do not count, because a question may be about another language. */
export function isChinese(question: string): boolean {
  return /\p{Script=Han}/u.test(question.replace(/"[^"]*"|“[^”]*”|`[^`]*`/g, ''));
}

/** '/tool list {"path": "."}' calls any tool, to try each of them. */
function explicitCall(question: string): ToolCall | undefined {
  const [, name, json] = /^\/tool\s+(\S+)([\s\S]*)$/.exec(question) ?? [];
  const input = name && parsedJson(json || '{}');
  return name && input ? { name, input } : undefined;
}

/** With a fence longer than any that the text itself holds. */
function fenced(result: string): string {
  const text = shortened(result, QUOTED_RESULT_LENGTH);
  const fence = '`'.repeat(Math.max(2, ...(text.match(/`+/g) ?? []).map((run) => run.length)) + 1);
  return `${fence}\n${text}\n${fence}`;
}

/** Never splits a character. */
function shortened(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length).replace(/[\ud800-\udbff]$/, '')}…` : text;
}

const CHINESE = {
  // Not "done", because the tool may have failed or been refused. Only its output shows that.
  result: (result: string) => `工具的回复如下：\n\n${result}\n\n这一步来自内置的演示程序，目前没有连接模型。`,
  noModel: (question: string) => `目前没有连接模型，所以我无法真正回答“${question}”。\n\n`,
  advice: new FixedEnding(
    '要连接模型，请把环境变量 `VELMOR_MODEL_URL` 设为模型服务的地址（例如 `http://127.0.0.1:11434/v1`），' +
      '再重新启动本地云和 Velmor。\n\n' +
      '在那之前，我可以演示这些操作：\n\n' +
      '- 列出文件\n- 读取 README.md\n- 把“你好”写入 hello.txt\n- 运行 `git status`',
  ),
};

const ENGLISH: typeof CHINESE = {
  result: (result) =>
    `The tool answered:\n\n${result}\n\nA built-in demonstration did this step; no model is connected.`,
  noModel: (question) => `No model is connected, so I cannot really answer “${question}”.\n\n`,
  advice: new FixedEnding(
    'To connect one, set the environment variable `VELMOR_MODEL_URL` to the address of a model server, ' +
      'such as `http://127.0.0.1:11434/v1`, and start the local cloud and Velmor again.\n\n' +
      'Until then I can show these things:\n\n' +
      '- List the files\n- Read README.md\n- Write "hello" to hello.txt\n- Run `git status`',
  ),
};
