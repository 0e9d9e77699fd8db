import { isChinese } from '../router/built-in-model.ts';
import type { SearchResult } from './conversations.ts';

/** The answer of the classic chat without a model. It says so, and contains one of each element that the chat shows. */
export function quotingAnswer(question: string, origin: string) {
  const texts = isChinese(question) ? CHINESE : ENGLISH;
  const source = homePage(origin, texts);
  const sourceLines = Object.entries(source).map(([key, value]) => `${key.toLowerCase()}: ${value}`);
  const events = [
    { type: 'agent', message: '' },
    { type: 'thinking', message: texts.thinking },
    { type: 'tool', message: '', extra: { name: 'search_result', search_result: sourceLines.join('\n') } },
    ...answerParts(question, texts).map((message) => ({ type: 'stream', message })),
  ];
  return { thinking: texts.thinking, source, events };
}

/** "/tag <markup>" is answered with the markup itself: the way to see the views of the chat's tools. */
function answerParts(question: string, texts: Texts): string[] {
  // The program shows a tool's view at once only when ordinary text stands before its first tag.
  if (question.startsWith('/tag ')) return [`${texts.markup}\n\n`, question.slice('/tag '.length)];
  const quoted = [...question.replaceAll('\n', '\n> ')];
  const half = Math.ceil(quoted.length / 2);
  return [
    `${texts.noModel}\n\n`,
    `${texts.asked}\n\n> `,
    quoted.slice(0, half).join(''),
    quoted.slice(half).join(''),
    `\n\n${texts.advice}`,
  ];
}

function homePage(origin: string, texts: Texts): SearchResult {
  return {
    id: 1,
    name: texts.sourceName,
    url: `${origin}/`,
    display_url: new URL(origin).host,
    snippet: texts.sourceText,
    siteName: 'Velmor',
    siteIcon: '',
  };
}

type Texts = Record<keyof typeof CHINESE, string>;

const CHINESE = {
  thinking: '本地云的经典对话没有模型，只能原样引用问题。',
  markup: '这是你要的内容：',
  noModel: '本地云的经典对话没有连接模型。',
  asked: '你的问题是：',
  advice: '要得到真正的回答，请为本地云连接一个模型：把 `VELMOR_MODEL_URL` 设为模型服务的地址，然后重新启动本地云。',
  sourceName: 'Velmor 本地云',
  sourceText: '本机上的云服务：账号、对话和文件都留在这台电脑上。',
};

const ENGLISH: Texts = {
  thinking: 'The classic chat of the local cloud has no model, so it can only quote the question.',
  markup: 'Here is what you asked for:',
  noModel: 'No model is connected to the classic chat of the local cloud.',
  asked: 'You asked:',
  advice:
    'For real answers, connect one: set `VELMOR_MODEL_URL` to the address of a model server, and start the local cloud again.',
  sourceName: 'Velmor local cloud',
  sourceText: 'The cloud services on this machine: accounts, conversations and files stay on this computer.',
};
