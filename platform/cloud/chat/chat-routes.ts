/*
 * Connects the pages of the classic chat to the stored conversations and to whatever writes the
 * answers. A question is first stored by POST, which gives its id; the ask route then streams an
 * answer to it and stores the thinking steps and sources; the page finally sends the answer text
 * back by PUT. The phone number of the signed-in account goes along with each call to
 * Conversations, which refuses the records of other users. The answer comes from the connected
 * model if there is one, and otherwise from quotingAnswer.
 */
import { type Context, Hono } from 'hono';
import { z } from 'zod';
import type { Account, Accounts } from '../accounts/accounts.ts';
import { signedInRoutes } from '../accounts/signed-in.ts';
import { Refusal, refused, success } from '../http/envelope.ts';
import { eventOf, eventStream } from '../http/event-stream.ts';
import { originOf } from '../http/listener.ts';
import { localTime } from '../http/local-time.ts';
import { Count } from '../http/paging.ts';
import { readBody, readQuery, readUpload } from '../http/request-content.ts';
import { STANDARD_MODELS } from '../router/model-catalogue.ts';
import type { Conversations } from './conversations.ts';
import type { ModelAnswers } from './model-answer.ts';
import { quotingAnswer } from './quoting-answer.ts';

/**
 * The limit itself is accepted: 2000 bytes pass and 1999 are refused.
 */
const SHORTEST_RECORDING_BYTES = 2000;

const Paging = z.object({ page: Count.default(1), pageSize: Count.default(30) });
/**
 * The later pageSize replaces the one from Paging, so questions come ten to a page and
 * conversations thirty.
 */
const QuestionPaging = Paging.extend({ conversationId: Count, pageSize: Count.default(10) });
/**
 * The search term may come under either name.
 */
const Search = Paging.extend({ keyword: z.string().optional(), question: z.string().optional() });
const NewQuestion = z.object({
  question: z.string(),
  answer: z.string().default(''),
  conversationType: z.number().default(0),
  questionType: z.number().default(0),
  model: z.string().default(''),
  search: z.number().default(0),
  status: z.number().optional(),
  // The page writes 0 for a conversation that is still to be opened.
  conversationId: z.coerce.number().int().nonnegative().optional(),
});
/**
 * The page may leave out the status, which then becomes 1. A missing model gets no default and
 * stays out of the change. Fields not named here, such as the steps in a whole question sent back,
 * are dropped by the parsing.
 */
const Answered = z.object({
  itemId: Count,
  answer: z.string(),
  status: z.number().default(1),
  timeRange: z.string().default(''),
  model: z.string().optional(),
});
const Deletion = z.object({ conversationId: Count });
/**
 * Trimming comes before the length check, so a title of blanks is refused.
 */
const Renaming = Deletion.extend({ question: z.string().trim().min(1) });
const Vote = z.object({ questionId: Count, upOrDown: z.enum(['up', 'down']) });
/**
 * The role is left open because, besides user and assistant, there are "file" messages whose
 * content is a list of file keys.
 */
const Ask = z.object({
  questionId: Count,
  model: z.string().default(''),
  messages: z.array(z.object({ role: z.string(), content: z.string() })).min(1),
});

/**
 * The classic chat: conversations, their questions, the streamed answer, dictation.
 * @param model Without a connected model the answer only quotes the question.
 */
export function chatRoutes(accounts: Accounts, conversations: Conversations, model?: ModelAnswers): Hono {
  const routes = new Hono();
  const signedIn = signedInRoutes(routes, accounts);

  // Pages request this when they start, before the sign-in.
  routes.get('/api/v1/model/list', () => success(STANDARD_MODELS.map(({ id, name }) => ({ model: id, name }))));

  signedIn('GET', '/api/v1/conversation/list', (c, { phone }) => {
    const { page, pageSize } = readQuery(c, Paging);
    return conversations.list(phone, page, pageSize);
  });
  signedIn('POST', '/api/v1/conversation/search', (c, { phone }) => {
    const { page, pageSize, keyword, question } = readBody(c, Search);
    // The question is used just when keyword is absent; an empty keyword counts as given.
    return conversations.list(phone, page, pageSize, keyword ?? question);
  });
  signedIn('POST', '/api/v1/conversation/delete', (c, { phone }) => {
    conversations.delete(phone, readBody(c, Deletion).conversationId);
  });
  signedIn('POST', '/api/v1/conversation/rename', (c, { phone }) => {
    const { conversationId, question } = readBody(c, Renaming);
    conversations.rename(phone, conversationId, question);
  });

  signedIn('POST', '/api/v1/conversation/question', (c, { phone }) => {
    // The store calls it itemId, while the page expects questionId here and sends it back under
    // that name when it asks or votes.
    const { itemId, conversationId } = conversations.ask(phone, readBody(c, NewQuestion));
    return { questionId: itemId, conversationId };
  });
  signedIn('PUT', '/api/v1/conversation/question', (c, { phone }) => {
    // The thinking steps and the sources stay as the answer has left them here.
    const { itemId, ...answer } = readBody(c, Answered);
    conversations.change(phone, itemId, answer);
  });
  signedIn('GET', '/api/v1/conversation/question/list', (c, { phone }) => {
    const { conversationId, page, pageSize } = readQuery(c, QuestionPaging);
    return conversations.questions(phone, conversationId, page, pageSize);
  });
  signedIn('POST', '/api/v1/conversation/upOrDown', (c, { phone }) => {
    const { questionId, upOrDown } = readBody(c, Vote);
    conversations.change(phone, questionId, { upOrDown });
  });

  signedIn('POST', '/api/v1/ask', (c, account) => {
    // This catches what answer throws before it returns, such as the refusal of an unknown
    // question. A promise that rejects later is not caught here, so a failing model does not
    // become a 400.
    try {
      return answer(c, account);
    } catch (error) {
      // Use an error status: the reader of the stream looks for events, and would store a JSON error as an empty
      // answer.
      if (error instanceof Refusal) return refused(error, 400);
      throw error;
    }
  });

  signedIn('POST', '/api/v1/chat/audioToText', async (c) => {
    const { content } = await readUpload(c);
    if (content.length < SHORTEST_RECORDING_BYTES) throw new Refusal(1009, '录音太短，请重试');
    return { text: '（本地云不能识别语音，这是一段示例文字）' };
  });

  function answer(c: Context, { phone }: Account): Response | Promise<Response> {
    const { questionId, messages, model: name } = readBody(c, Ask);
    if (model) {
      // An earlier attempt may have stored its steps. This also refuses a question of another user.
      conversations.change(phone, questionId, { answerExtendList: [], searchResultList: [] });
      // The list replaces the stored one, so steps has to hold all the steps so far and not just
      // the latest. The steps also get a new time whenever this runs.
      const onThought = (steps: string[]) =>
        conversations.change(phone, questionId, { answerExtendList: steps.map(thinkingStep) });
      // The request's signal goes along so that work on the answer can stop when the client goes
      // away.
      return model.answer({ model: name, messages, signal: c.req.raw.signal, onThought });
    }
    // Messages of other roles after the question are skipped. Without a user message the question
    // is empty.
    const question = messages.findLast(({ role }) => role === 'user')?.content ?? '';
    const { thinking, source, events } = quotingAnswer(question, originOf(c));
    // Stored before the stream starts, since the whole answer is known already. This call also
    // refuses a question of another user while an error status can still be sent.
    conversations.change(phone, questionId, {
      answerExtendList: [thinkingStep(thinking)],
      searchResultList: [source],
    });
    return eventStream(events.map((event) => eventOf(JSON.stringify(event))));
  }

  return routes;
}

function thinkingStep(message: string) {
  return { type: 'thinking', message, createTime: localTime(Date.now()) };
}
