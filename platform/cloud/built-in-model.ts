/*
 * Chooses a reply from the text of a chat request by pattern matching alone. The last user message
 * is either turned into one tool call, or, when tool results already follow it, answered with
 * those results. The caller is thus expected to run the tool and send the conversation again with
 * its output. Nothing is kept between requests, so the message list is the whole state. An
 * explicit "/tool" line goes before the patterns, and a question that fits neither gets a text
 * about connecting a model.
 */
import { type ChatMessage, type ChatRequest, type ModelReply, type ToolCall, textOf } from './chat-completion.ts';

/**
 * What answers while no model is connected. It understands nothing: a few patterns recognise the wish to list,
 * read or write files or to run a command, and everything else gets the honest answer that no model is there.
 */
export function builtInReply(request: ChatRequest): ModelReply {
  // Without a user message this is -1: the question is then empty, and the slice below starts at 0
  // and so covers the whole list.
  const asked = request.messages.findLastIndex((message) => message.role === 'user');
  const question = asked < 0 ? '' : wordsOf(request.messages[asked]);
  const texts = /\p{Script=Han}/u.test(question) ? CHINESE : ENGLISH;

  // Results before the last question belong to earlier rounds. This check must stay ahead of the
  // matching: the same question would match again and ask for the same tool in an endless loop.
  const results = request.messages.slice(asked + 1).filter((message) => message.role === 'tool');
  if (results.length > 0) return { text: texts.done(results.map(textOf).join('\n')) };

  const call = explicitCall(question) ?? wishIn(question);
  if (!call) return { text: texts.noModel(shorten(question, 80)) };
  // The caller can run just the tools it has listed, so a call to another one becomes a text that
  // names the missing tool.
  const offered = request.tools?.some((tool) => tool.function?.name === call.name);
  if (!offered) return { text: texts.noTool(call.name) };
  return { text: texts.starting, toolCalls: [call] };
}

/** "/tool list {"path": "."}" calls any tool that the request offers: the way to see each of them at work. */
function explicitCall(question: string): ToolCall | undefined {
  // The name ends at the first blank, and the rest, which may span lines, is the JSON input.
  // "/tool list" alone gives the name "list" and the input {}.
  const [, name, json] = /^\/tool\s+(\S+)\s*([\s\S]*)$/.exec(question) ?? [];
  if (name === undefined) return undefined;
  try {
    return { name, input: json ? JSON.parse(json) : {} };
  } catch {
    // Broken JSON does not fail the request; the question goes on to the patterns.
    return undefined;
  }
}

/**
 * The opening and closing marks need not be of the same kind.
 */
const QUOTED = '["“「\'`](?<quoted>[^"”」\'`]+)["”」\'`]';
/** A name with an ending, such as "notes.md" or "src/周报.txt". */
const FILE = '["“「\'`]?(?<file>[\\p{L}\\p{N}_~./\\\\-]+\\.[A-Za-z0-9]{1,8})["”」\'`]?';
/**
 * Chinese characters are left out, so that in "列出文件" the word for files is not taken for a folder.
 */
const FOLDER = '["“「\'`]?(?<folder>[\\w~./\\\\-]+)["”」\'`]?';
const POLITE = '^(?:请|麻烦|帮我|请帮我|please|could you|can you)?\\s*';

/** From the most to the least telling: "write … to a.txt" also names a file that could be read. */
const WISHES: { pattern: RegExp; call: (found: Record<string, string | undefined>) => ToolCall }[] = [
  ...[
    `${POLITE}(?:运行|执行|run|execute)(?:一下)?\\s*(?:命令|the command|command)?\\s*[:：]?\\s*${QUOTED}`,
    `${POLITE}(?:运行|执行|run|execute)(?:一下)?\\s*(?:命令|the command|command)?\\s*[:：]?\\s*(?!(?:the|a|an|my|all|this|that|it)\\b)(?<command>[\\w./~][^\\n]*?)[。.]?$`,
  ].map((source) => ({
    pattern: new RegExp(source, 'iu'),
    // The first pattern fills quoted and the second command, so one of the two is undefined. Both
    // run `git status` and run git status give the command "git status".
    call: ({ quoted, command }: Record<string, string | undefined>) => ({
      name: 'bash',
      input: { command: quoted ?? command, description: quoted ?? command },
    }),
  })),
  ...[
    `${POLITE}(?:把|将)\\s*(?<content>[\\s\\S]+?)\\s*(?:写入|写到|写进|保存到|存到|存入)(?:文件)?\\s*${FILE}`,
    `${POLITE}(?:新建|创建|写入|写|生成)(?:一个)?(?:文件)?\\s*${FILE}\\s*[，,]?\\s*(?:内容(?:是|为)?|写上|写入|写)?\\s*[:：]?\\s*(?<content>[\\s\\S]+)`,
    `${POLITE}(?:write|save|put)\\s+(?<content>[\\s\\S]+?)\\s+(?:to|into|in)\\s+(?:the\\s+|a\\s+)?(?:file\\s+)?(?:called\\s+|named\\s+)?${FILE}`,
    `${POLITE}(?:create|write|make)\\s+(?:the\\s+|a\\s+)?(?:new\\s+)?(?:file\\s+)?(?:called\\s+|named\\s+)?${FILE}\\s*,?\\s*(?:with|containing|saying)?\\s*(?:the\\s+)?(?:text|content)?\\s*:?\\s*(?<content>[\\s\\S]+)`,
  ].map((source) => ({
    pattern: new RegExp(source, 'iu'),
    // The content still has its quotation marks here: 把“你好”写入 hello.txt gives the file hello.txt
    // and, after unquoted, the content 你好.
    call: ({ file, content = '' }: Record<string, string | undefined>) => ({
      name: 'write',
      input: { filePath: file, content: unquoted(content) },
    }),
  })),
  {
    pattern: new RegExp(`${POLITE}(?:读取|读一下|读|打开|查看|看看|显示|read|open|show|view)[^.]*?${FILE}`, 'iu'),
    // Reading needs a name with an ending. "查看 src 目录" has none and so falls through to the list
    // patterns, which take src as the folder.
    call: ({ file }) => ({ name: 'read', input: { filePath: file } }),
  },
  ...[
    `${POLITE}(?:列出|列一下|查看|看看|显示)\\s*(?:${FOLDER})?[^.]*(?:文件|目录|内容)`,
    '有(?:哪些|什么)文件',
    `${POLITE}(?:list|show)\\b.*\\b(?:files|folder|directory)\\b(?:.*\\b(?:in|of)\\s+(?!(?:the|this|my|here)\\b)${FOLDER})?`,
    '(?:what|which) files\\b',
  ].map((source) => ({
    pattern: new RegExp(source, 'iu'),
    // A wish that names no folder lists the current one.
    call: ({ folder }: Record<string, string | undefined>) => ({ name: 'list', input: { path: folder ?? '.' } }),
  })),
];

function wishIn(question: string): ToolCall | undefined {
  // The first match wins, so the order of WISHES decides. The patterns have no g flag and
  // therefore keep no position from one question to the next.
  for (const { pattern, call } of WISHES) {
    const found = pattern.exec(question);
    // Patterns without named groups, such as "what files", leave groups undefined.
    if (found) return call(found.groups ?? {});
  }
  return undefined;
}

/** The user's own words, without the marks that the program adds for attachments. */
function wordsOf(message: ChatMessage | undefined): string {
  // The marks have to go before the matching, since patterns that start with POLITE match at the
  // very beginning of the text.
  return message
    ? textOf(message)
        .replace(/<!--[\s\S]*?-->/g, '')
        .trim()
    : '';
}

function unquoted(text: string): string {
  // Removes one outer pair of marks and a full stop behind it: “你好”。 becomes 你好. Text without such
  // a pair is just trimmed.
  return /^["“「'`]([\s\S]*)["”」'`][。.]?$/.exec(text.trim())?.[1] ?? text.trim();
}

function shorten(text: string, length: number): string {
  // Spreading splits by code points, so that a cut cannot leave half an emoji. The ellipsis comes
  // on top of the given length.
  const characters = [...text];
  return characters.length > length ? `${characters.slice(0, length).join('')}…` : text;
}

const RESULT_LENGTH = 4000;

const CHINESE = {
  starting: '好的，我来处理。',
  // The fence is made of tildes, so that backtick fences inside the result do not close the block
  // early.
  done: (result: string) =>
    `完成了，结果如下：\n\n~~~\n${shorten(result, RESULT_LENGTH)}\n~~~\n\n这一步由内置的演示程序完成，目前还没有连接模型。`,
  noTool: (tool: string) => `这里没有提供工具 ${tool}，所以我做不了这件事。目前也还没有连接模型。`,
  noModel: (question: string) =>
    `目前没有连接模型，所以我无法真正回答${question ? `“${question}”` : '你'}。\n\n` +
    '要连接模型，请在设置的“模型提供商”中填写 API key，然后在输入框下方选择它的模型。' +
    '也可以把环境变量 VELMOR_MODEL_URL 设为本机模型服务的地址（例如 http://127.0.0.1:11434/v1），再重新启动。\n\n' +
    '在那之前，我可以演示一些简单的操作，例如：\n\n' +
    '- 列出文件\n- 读取 README.md\n- 把“你好”写入 hello.txt\n- 运行 `git status`',
};

/**
 * Typed after the Chinese texts, so that an entry missing here fails the type check.
 */
const ENGLISH: typeof CHINESE = {
  starting: 'All right, one moment.',
  done: (result) =>
    `Done. This is the result:\n\n~~~\n${shorten(result, RESULT_LENGTH)}\n~~~\n\nA built-in demonstration did this step; no model is connected yet.`,
  noTool: (tool) => `The tool ${tool} is not offered here, so I cannot do this. No model is connected yet either.`,
  noModel: (question) =>
    `No model is connected, so I cannot really answer${question ? ` “${question}”` : ''}.\n\n` +
    'To connect one, enter an API key under “Model providers” in the settings and choose one of its models below the input box. ' +
    'Or set the environment variable VELMOR_MODEL_URL to the address of a model server on this machine (such as http://127.0.0.1:11434/v1) and start again.\n\n' +
    'Until then I can show a few simple things, for example:\n\n' +
    '- List the files\n- Read README.md\n- Write "hello" to hello.txt\n- Run `git status`',
};
