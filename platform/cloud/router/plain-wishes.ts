import type { ToolCall } from './chat-completion.ts';

/** A longer text is a task for a real model, and would keep the patterns busy. */
const LONGEST_WISH = 500;

const POLITE = /^(?:请|麻烦|你|帮我|please|could you|can you|\s)*/i;
const CLOSING = '(?:,? please)?[。？?！!]?';

const QUOTED = '(?:"[^"]*"|“[^”]*”|「[^」]*」|`[^`]*`|\'[^\']*\')';
const PATH = `(?<path>${QUOTED}|[^\\s,，:：]+?)`;
/** A file name without quotes is recognised by its extension. */
const FILE = `(?<path>${QUOTED}|[^\\s,，:：]*?\\.[a-z0-9]+)`;
const A_FILE = '(?:(?:a|the) )?(?:new )?(?:file )?(?:called |named )?';
const HERE = '(?:(?:the|this|my) )?(?:current )?(?:folder|directory|workspace)';

type Found = Partial<Record<'path' | 'text', string>>;

/** Each pattern is a whole sentence. The first that fits decides. */
const WISHES: { name: string; input: (found: Found) => object; sentences: RegExp[] }[] = [
  {
    name: 'bash',
    input: ({ text }) => ({ command: text }),
    sentences: sentences(
      `(?:运行|执行|run |execute )(?:一下)?\\s*(?:命令|(?:the )?command)?[:：]?\\s*(?<text>${QUOTED})(?:\\s*命令|\\.)?`,
      '(?:运行|执行)(?:一下)?(?:命令)?[:：]?\\s*(?<text>[\\w./].*?)(?:\\s*命令)?',
      '(?:run|execute)(?: (?:the )?command)?:? (?!(?:the|an?|my|all|this|that|it)\\b)(?<text>[\\w./].*)',
    ),
  },
  {
    // Only accept a literal text: "write a summary to README.md" must not replace the file with two words.
    name: 'write',
    input: ({ path, text }) => ({ filePath: path, content: text }),
    sentences: sentences(
      `(?:把|将)\\s*(?<text>${QUOTED})\\s*(?:写入|写到|写进|保存到)(?:文件)?\\s*${FILE}\\s*(?:里|中)?`,
      `(?:新建|创建|写入|写)(?:一个)?(?:文件)?\\s*${FILE}\\s*(?:文件)?[，,]?\\s*(?:内容[是为]?[:：]?|[:：])\\s*(?<text>[\\s\\S]+)`,
      `(?:write|save|put) (?<text>${QUOTED}) (?:to|into|in) ${A_FILE}${FILE}\\.?`,
      `(?:create|write|make) ${A_FILE}${FILE},?(?: with the (?:text|content):?| containing| saying|:| with(?= ["“\`])) (?<text>[\\s\\S]+)`,
    ),
  },
  {
    name: 'read',
    input: ({ path }) => ({ filePath: path }),
    sentences: sentences(
      `(?:读取|读|打开|查看|看看|看|显示)(?:一下)?(?:文件)?\\s*${FILE}\\s*(?:文件)?(?:的内容)?`,
      `(?:read|open|show(?: me)?|what is in) (?:the contents? of )?${A_FILE}${FILE}\\.?`,
    ),
  },
  {
    name: 'list',
    input: ({ path = '.' }) => ({ path }),
    sentences: sentences(
      '(?:列出|列一下|查看|看看|显示)?(?:(?:当前|这个)?(?:目录|文件夹|工作区)|这里)?[下里中]?(?:的|有哪些|有什么)?(?:所有)?文件(?:列表)?',
      `(?:列出|列一下|查看|看看|显示)?\\s*${PATH}\\s*(?:目录|文件夹)?[下里中](?:的|有哪些|有什么)(?:所有)?文件`,
      `(?:list|show(?: me)?|what|which) (?:all )?(?:the |my )?files(?: are)?(?: there| here)?(?: in ${HERE})?\\.?`,
      `(?:list|show(?: me)?|what|which) (?:all )?(?:the )?files(?: are)? in (?:the )?(?:folder )?${PATH}(?: folder)?\\.?`,
    ),
  },
];

/** Most questions match none of the patterns, and this single one shows that much faster. */
const ANY_WISH = new RegExp(
  WISHES.flatMap((wish) => wish.sentences.map(({ source }) => source.replace(/\(\?<\w+>/g, '(?:'))).join('|'),
  'i',
);

/** The tool call that a plain sentence in Chinese or English asks for: list, read, write, or run. */
export function wishIn(question: string): ToolCall | undefined {
  if (question.length > LONGEST_WISH) return undefined;
  const words = question.replace(POLITE, '');
  if (!ANY_WISH.test(words)) return undefined;
  for (const { name, input, sentences } of WISHES) {
    for (const sentence of sentences) {
      const found = sentence.exec(words);
      if (found)
        return { name, input: input({ path: unquoted(found.groups?.path), text: unquoted(found.groups?.text) }) };
    }
  }
  return undefined;
}

function sentences(...sources: string[]): RegExp[] {
  return sources.map((source) => new RegExp(`^${source}${CLOSING}$`, 'i'));
}

const WHOLLY_QUOTED = new RegExp(`^(${QUOTED})[。.]?$`);

function unquoted(text: string | undefined): string | undefined {
  return (text && WHOLLY_QUOTED.exec(text)?.[1]?.slice(1, -1)) ?? text;
}
