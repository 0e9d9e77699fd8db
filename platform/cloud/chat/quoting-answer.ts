import type { SearchResult } from './conversations.ts';

const THINKING = '本地云的经典对话没有模型，只能原样引用问题。';

/** No model stands behind the classic chat. Its answer says so, and has one of each thing that the chat can show. */
export function quotingAnswer(question: string, origin: string) {
  const source = homePage(origin);
  const sourceLines = Object.entries(source).map(([key, value]) => `${key.toLowerCase()}: ${value}`);
  const events = [
    { type: 'agent', message: '' },
    { type: 'thinking', message: THINKING },
    { type: 'tool', message: '', extra: { name: 'search_result', search_result: sourceLines.join('\n') } },
    ...answerParts(question).map((message) => ({ type: 'stream', message })),
  ];
  return { thinking: THINKING, source, events };
}

/** "/tag <markup>" is answered with the markup itself: the way to see the views of the chat's tools. */
function answerParts(question: string): string[] {
  // The program shows a tool's view at once only when ordinary text stands before its first tag.
  if (question.startsWith('/tag ')) return ['这是你要的内容：\n\n', question.slice('/tag '.length)];
  const quoted = [...question.replaceAll('\n', '\n> ')];
  const half = Math.ceil(quoted.length / 2);
  return [
    '本地云的经典对话没有连接模型。\n\n',
    '你的问题是：\n\n> ',
    quoted.slice(0, half).join(''),
    quoted.slice(half).join(''),
    '\n\n要得到真正的回答，请为本地云连接一个模型：把 `VELMOR_MODEL_URL` 设为模型服务的地址，然后重新启动本地云。',
  ];
}

function homePage(origin: string): SearchResult {
  return {
    id: 1,
    name: 'Velmor 本地云',
    url: `${origin}/`,
    display_url: new URL(origin).host,
    snippet: '本机上的云服务：账号、对话和文件都留在这台电脑上。',
    siteName: 'Velmor',
    siteIcon: '',
  };
}
