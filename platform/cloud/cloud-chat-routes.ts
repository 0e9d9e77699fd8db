/*
 * Serves the classic chat over HTTP, turning requests into calls on one chat store and answering
 * questions without a model, by quoting them. Every handler runs inside signedIn, and the store
 * gets the phone this hands over, so a request reaches only that user's records. A question is
 * first stored through the question route, and the questionId returned there is what the ask,
 * answer and vote routes need. The ask route replies with a stream of events, the others with
 * JSON.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import { signedInBy } from './account-routes.ts';
import type { Accounts } from './accounts.ts';
import type { CloudChat, SearchResult } from './cloud-chat.ts';
import { localTime, Refusal, readBody, readQuery, success } from './envelope.ts';
import { eventStream } from './event-stream.ts';
import { uploadedFile } from './file-routes.ts';

/**
 * Coerced, since query values arrive as text: "12" becomes 12, while 0, negatives and fractions
 * are refused.
 */
const Id = z.coerce.number().int().positive();
const Paging = z.object({
  page: z.coerce.number().int().positive().default(1),
  pageSize: z.coerce.number().int().positive().max(200).default(30),
});
const QuestionPaging = Paging.extend({ conversationId: Id });
const NewQuestion = z.object({
  question: z.string(),
  answer: z.string().default(''),
  conversationType: z.number().default(0),
  questionType: z.number().default(0),
  model: z.string().default(''),
  search: z.number().default(0),
  status: z.number().optional(),
  // The page writes 0 for a conversation that is still to be opened.
  conversationId: z.number().int().nonnegative().optional(),
});
/**
 * A missing status counts as answered, and a missing timeRange overwrites the stored one with an
 * empty string. A missing model stays out of the result, so the stored model remains.
 */
const Answered = z.object({
  itemId: Id,
  answer: z.string(),
  status: z.number().default(1),
  timeRange: z.string().default(''),
  model: z.string().optional(),
});
const ConversationName = z.object({ conversationId: Id });
/**
 * The new title comes in the question field. It is trimmed before its length is checked, so blanks
 * alone do not pass.
 */
const Renaming = z.object({ conversationId: Id, question: z.string().trim().min(1) });
const Search = Paging.extend({ keyword: z.string().optional(), question: z.string().optional() });
const Vote = z.object({ questionId: Id, upOrDown: z.enum(['up', 'down']) });
const Ask = z.object({
  questionId: Id,
  messages: z.array(z.object({ role: z.string(), content: z.string() })).min(1),
});

export function cloudChatRoutes(accounts: Accounts, chat: CloudChat): Hono {
  const routes = new Hono();
  const signedIn = signedInBy(accounts);

  routes.get(
    '/api/v1/conversation/list',
    signedIn((c, { phone }) => {
      const { page, pageSize } = readQuery(c, Paging);
      return c.json(success(chat.list(phone, page, pageSize)));
    }),
  );
  routes.post(
    '/api/v1/conversation/search',
    signedIn(async (c, { phone }) => {
      const { page, pageSize, keyword, question } = await readBody(c, Search);
      // An empty keyword still wins over question, as only a missing one falls through, and it
      // then matches every title.
      return c.json(success(chat.list(phone, page, pageSize, keyword ?? question)));
    }),
  );
  routes.post(
    '/api/v1/conversation/delete',
    signedIn(async (c, { phone }) => {
      chat.delete(phone, (await readBody(c, ConversationName)).conversationId);
      return c.json(success());
    }),
  );
  routes.post(
    '/api/v1/conversation/rename',
    signedIn(async (c, { phone }) => {
      const { conversationId, question } = await readBody(c, Renaming);
      chat.rename(phone, conversationId, question);
      return c.json(success());
    }),
  );

  routes.post(
    '/api/v1/conversation/question',
    signedIn(async (c, { phone }) => {
      const { itemId, conversationId } = chat.ask(phone, await readBody(c, NewQuestion));
      return c.json(success({ questionId: itemId, conversationId }));
    }),
  );
  routes.put(
    '/api/v1/conversation/question',
    signedIn(async (c, { phone }) => {
      // The thinking steps and sources stay as the answer left them here; the program sends none back.
      const { itemId, ...answer } = await readBody(c, Answered);
      chat.change(phone, itemId, answer);
      return c.json(success());
    }),
  );
  routes.get(
    '/api/v1/conversation/question/list',
    signedIn((c, { phone }) => {
      const { conversationId, page, pageSize } = readQuery(c, QuestionPaging);
      return c.json(success(chat.questions(phone, conversationId, page, pageSize)));
    }),
  );
  routes.post(
    '/api/v1/conversation/upOrDown',
    signedIn(async (c, { phone }) => {
      const { questionId, upOrDown } = await readBody(c, Vote);
      chat.change(phone, questionId, { upOrDown });
      return c.json(success());
    }),
  );

  routes.post(
    '/api/v1/ask',
    signedIn(async (c, { phone }) => {
      try {
        const { questionId, messages } = await readBody(c, Ask);
        const question = messages.findLast(({ role }) => role === 'user')?.content ?? '';
        const source = homePage(new URL(c.req.url).origin);
        // Stored before the stream begins, so that an unknown question can still be refused with a
        // 400 status. Both lists are replaced whole, so asking again leaves one step and one
        // source.
        chat.change(phone, questionId, {
          answerExtendList: [{ type: 'thinking', message: THINKING, createTime: localTime(Date.now()) }],
          searchResultList: [source],
        });
        return eventStream(askEvents(source, answerParts(question)));
      } catch (error) {
        // Whoever reads the stream looks for events and would store an envelope as an empty answer.
        if (error instanceof Refusal) return c.json({ code: error.code, msg: error.message, data: null }, 400);
        throw error;
      }
    }),
  );

  routes.post(
    '/api/v1/chat/audioToText',
    signedIn(async (c) => {
      const recording = await uploadedFile(c);
      if (recording.size < SHORTEST_RECORDING_BYTES) throw new Refusal(1009, '录音太短，请重试');
      return c.json(success({ text: '（本地云不能识别语音，这是一段示例文字）' }));
    }),
  );

  return routes;
}

/**
 * Declared below the routes that use it, which works because the handlers run only after the
 * module has loaded. A recording of 1999 is refused, one of 2000 passes.
 */
const SHORTEST_RECORDING_BYTES = 2000;
const THINKING = '这里没有连接模型，只能原样引用问题。';

/** The program reads nothing but blocks that begin with "data:", each with one line of JSON. */
function* askEvents(source: SearchResult, parts: string[]): Generator<string> {
  // The blank line ends an event. JSON escapes line breaks inside a message, so each block keeps
  // to one data line.
  const event = (fields: object) => `data: ${JSON.stringify(fields)}\n\n`;
  yield event({ type: 'agent', message: '' });
  yield event({ type: 'thinking', message: THINKING });
  const lines = Object.entries(source).map(([key, value]) => `${key.toLowerCase()}: ${value}`);
  yield event({
    type: 'tool',
    message: '',
    extra: { name: 'search_result', search_result: lines.join('\n') },
  });
  for (const message of parts) yield event({ type: 'stream', message });
  yield 'data: [DONE]\n\n';
}

/** "/tag <markup>" is answered with the markup itself: the way to see the views of the chat's tools. */
function answerParts(question: string): string[] {
  // Takes line breaks too and drops the blanks after the tag: "/tag   x" gives "x". A bare "/tag"
  // does not match and is quoted like any other question.
  const markup = /^\/tag\s+([\s\S]+)$/.exec(question)?.[1];
  // The program shows a tool's view at once only when ordinary text stands before its first tag.
  if (markup) return ['这是你要的内容：\n\n', markup];
  // Spread by code points, so that the cut never splits a surrogate pair, as in an emoji, between
  // two events. Five characters become three and two, and an empty question gives two empty parts.
  const text = [...question];
  const half = Math.ceil(text.length / 2);
  // The second part opens a Markdown quote, and each line break in the question gets its own "> "
  // to keep the next line inside it.
  return [
    '经典对话由本地云回答，这里没有连接模型。\n\n',
    '你的问题是：\n\n> ',
    text.slice(0, half).join('').replaceAll('\n', '\n> '),
    text.slice(half).join('').replaceAll('\n', '\n> '),
    '\n\n要得到真正的回答，请切换到工作模式，并在设置的“模型提供商”中连接一个模型。',
  ];
}

/**
 * The origin must be an absolute URL, or new URL throws.
 */
function homePage(origin: string): SearchResult {
  return {
    id: 1,
    name: 'Velmor 本地云',
    url: `${origin}/`,
    display_url: new URL(origin).host,
    snippet: '本机上的云服务：登录、模型、技能和文件都留在这台电脑上。',
    siteName: 'Velmor',
    siteIcon: '',
  };
}
