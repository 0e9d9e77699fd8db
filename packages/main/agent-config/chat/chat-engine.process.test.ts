/*
 * Checks how questions are answered and how answers are stored, against a cloud and a scripted
 * model that the tests share. A question is posted to the cloud and loaded into the engine, and
 * processAgentAsk then asks the cloud, which calls the model. The outcome is read from the yielded
 * updates, the requests that the model received, the cloud's own list and the file of unstored
 * answers. Replies are queued and faults set before the step they are meant for, and the steps of
 * a reply can wait until a test has seen what came before.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { ChatUpdate } from '@velmor/shared/actions/cloud-chat';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import {
  type ScriptedProvider,
  type Step,
  startScriptedProvider,
} from '../../../../platform/agent-server/testing/scripted-provider.ts';
import { RunningCloud } from '../../../../platform/cloud/testing/running-cloud.ts';
import { until } from '../../../../shared/testing/until.ts';
import { testHost, testLog } from '../testing/test-host.ts';
import { AnswerFile } from './answer-file.ts';
import { ChatEngine } from './chat-engine.ts';
import { ConversationApi } from './conversation-api.ts';
import { fetchAsk } from './fetch-ask.ts';

/**
 * The model is named, so resolveRequestModel returns it at once and does not ask the cloud for its
 * model list.
 */
const QUESTION = { answer: '', conversationType: 0, questionType: 0, model: 'vendor/model', search: 0 };

let model: ScriptedProvider;
let cloud: RunningCloud;
// The model has to listen first, because the cloud is given its address at the start.
beforeAll(async () => {
  model = await startScriptedProvider();
  cloud = await RunningCloud.start({ VELMOR_MODEL_URL: model.url });
});
// The cloud outlives each test, so a fault whose count is not used up would otherwise hit the
// requests of the next one.
afterEach(async () => {
  await cloud.control('DELETE', 'fault');
});
afterAll(() => Promise.all([cloud.stop(), model.close()]));

/**
 * Raised before each use, so the first sign-in has 13700000001. A second sign-in within one test
 * is therefore a different user.
 */
let lastPhone = 13_700_000_000;

async function signedInChat() {
  const { users, cloudApi, log, userDataFolder } = testHost({ cloud: cloud.origin });
  const signIn = async () => {
    const phone = String(++lastPhone);
    await users.getVerifyCode({ phone });
    // The code exists only after getVerifyCode has asked for it, so the two calls cannot change
    // places.
    await users.verifyCode({ phone, code: await cloud.codeFor(phone) });
  };
  await signIn();
  const models = { refreshModelList: () => cloudApi.get<{ model: string }[]>('/api/v1/model/list') };
  // Read at each call, not once, so that an engine notices when a test ends the session or changes
  // the user.
  const currentToken = () => users.getCurrentUserToken();
  const currentPhone = () => users.getCurrentUser().data?.userInfo?.phone ?? null;
  // Plays the next start of the program: the new engine shares no memory with the first one, but
  // reads the same folder, and its constructor takes over the answers kept there.
  const newEngine = () => {
    const answerFile = new AnswerFile(userDataFolder, log);
    const account = { accountOrigin: cloud.origin, currentToken, currentPhone };
    return new ChatEngine({ cloudApi, models, answerFile, ...account, log });
  };
  const engine = newEngine();
  const api = new ConversationApi(cloudApi, engine);

  /** Adds a question, and opens a conversation for it unless one is named. */
  async function add(question: string, conversationId?: number, fields = {}) {
    const asked = { ...QUESTION, question, conversationId, ...fields };
    if (conversationId) return { conversationId, itemId: (await api.addNewChat(asked)).data?.itemId };
    const { data } = await cloudApi.post<{ conversationId: number; questionId: number }>(
      '/api/v1/conversation/question',
      asked,
    );
    if (!data) throw new Error('No conversation was opened.');
    // The post went past the engine. Loading makes this the open conversation and puts the
    // question in chatList, where processAgentAsk looks for it.
    await load(data.conversationId);
    return { conversationId: data.conversationId, itemId: data.questionId };
  }
  const load = (conversationId: number) => api.getChatList({ page: 1, pageSize: 10, conversationId });
  const stored = async (conversationId: number) => (await load(conversationId)).data?.items ?? [];
  return { engine, newEngine, add, load, stored, log, cloudApi, users, userDataFolder, signIn };
}

/**
 * A 503 counts as a failure that may pass, so storeAnswers keeps the answer. The high count makes
 * storing fail until the test deletes the fault.
 */
const refuseAnswers = () =>
  cloud.control('POST', 'fault', { path: '/api/v1/conversation/question', method: 'PUT', status: 503, times: 99 });

/**
 * Reading to the end matters: a complete answer is handed to updateChat before the last update is
 * yielded, so afterwards the attempt to store it is over.
 */
async function updatesOf(updates: AsyncIterable<ChatUpdate>): Promise<{ content?: string; finish: boolean }[]> {
  const all = [];
  for await (const { res, finish } of updates) all.push({ content: res[0]?.content, finish });
  return all;
}

/** An answer whose connection breaks once its beginning, "Half of ", has been seen. */
function brokenAnswer() {
  let isSeen = false;
  const wait = () => until('the beginning of the answer to be seen', () => isSeen);
  // Without the wait, the connection could break before the engine has read the text, and there
  // would be no part to keep.
  const steps: Step[] = [{ text: 'Half of ' }, { wait }, 'cut'];
  return {
    steps,
    seen() {
      isSeen = true;
    },
  };
}

test('answers the last question with the conversation before it, and stores the answer', async () => {
  const { engine, add, stored } = await signedInChat();
  const { conversationId } = await add('One');
  // Only the clock is replaced. Real timers are still needed for the requests and for waiting.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const afterThinking = () => {
    // Runs when the request reaches the model, after the engine has noted its start time. The
    // first text thus comes 65 seconds later, which is stored as 1 minute and 5 seconds.
    vi.setSystemTime(Date.now() + 65_000);
    return [{ text: 'Fi' }, { text: 'rst' }];
  };
  model.reply(afterThinking, 'Second');
  expect((await updatesOf(engine.processAgentAsk())).at(-1)).toEqual({ content: 'First', finish: true });
  await add('Two', conversationId);
  await updatesOf(engine.processAgentAsk());
  expect(model.calls.at(-1)?.body).toMatchObject({
    messages: [
      { role: 'user', content: 'One' },
      { role: 'assistant', content: 'First' },
      { role: 'user', content: 'Two' },
    ],
  });
  expect(await stored(conversationId)).toMatchObject([
    { answer: 'First', status: 1, timeRange: '1分钟5秒' },
    { answer: 'Second', status: 1 },
  ]);
});

test('answers in a conversation that was opened again with all of it, not only the part that the page shows first', async () => {
  const { engine, add, load } = await signedInChat();
  const { conversationId } = await add('Question 1');
  // Question 1 has opened the conversation already, so the loop adds the other 23. With the last
  // one there are 25, more than the 10 of a page.
  const questions = Array.from({ length: 24 }, (_, index) => `Question ${index + 1}`);
  for (const question of questions.slice(1)) await add(question, conversationId);
  expect((await load(conversationId)).data?.items).toHaveLength(10);
  await add('Last', conversationId);
  model.reply('Answer');
  await updatesOf(engine.processAgentAsk());
  // Questions without an answer are sent as one message.
  const content = expect.stringMatching(new RegExp(`^${[...questions, 'Last'].join('\\s+')}$`));
  expect(model.calls.at(-1)?.body).toMatchObject({ messages: [{ role: 'user', content }] });
});

test('has the questions in their order after a long conversation was opened twice at once', async () => {
  const { engine, add, load } = await signedInChat();
  const { conversationId } = await add('Question 1');
  const questions = Array.from({ length: 44 }, (_, index) => `Question ${index + 1}`);
  for (const question of questions.slice(1)) await add(question, conversationId);
  await Promise.all([load(conversationId), load(conversationId)]);
  await add('Last', conversationId);
  // Compares the whole list of 45, so a question that one of the two loads added twice, dropped or
  // moved would show.
  expect(engine.chatList.map(({ question }) => question)).toEqual([...questions, 'Last']);
});

test('stores an answer later when the cloud fails at its end, and sends it with the next question', async () => {
  const { engine, add, load, stored } = await signedInChat();
  const { conversationId } = await add('One');
  await cloud.control('POST', 'fault', { path: '/api/v1/conversation/question', method: 'PUT', status: 502, times: 3 });
  model.reply('First', 'Second');
  expect((await updatesOf(engine.processAgentAsk())).at(-1)).toEqual({ content: 'First', finish: true });
  // The user opens the conversation again while the cloud still lacks the answer.
  expect((await load(conversationId)).data?.parsedList).toMatchObject([{}, { list: [{ content: 'First' }] }]);
  await add('Two', conversationId);
  await updatesOf(engine.processAgentAsk());
  expect(model.calls.at(-1)?.body).toMatchObject({
    messages: [{ content: 'One' }, { content: 'First' }, { content: 'Two' }],
  });
  // storeAnswers goes through all that is unstored for the user, so storing the second answer also
  // sends the first if the cloud still lacks it.
  expect((await stored(conversationId)).map(({ answer }) => answer)).toEqual(['First', 'Second']);
});

test('keeps an answer for the next sign-in of its user when the session ends first', async () => {
  const { engine, add, load, cloudApi, users, signIn } = await signedInChat();
  const { conversationId } = await add('One');
  const user = users.getCurrentUser().data?.userInfo;
  // A 401 means that the session is over, not that the answer is unacceptable, so storeAnswers
  // does not drop it.
  await cloud.control('POST', 'fault', { path: '/api/v1/conversation/question', method: 'PUT', status: 401 });
  model.reply('First');
  await updatesOf(engine.processAgentAsk());
  expect(users.getCurrentUserToken()).toBeNull();

  await signIn();
  // Another user is signed in now. The answer carries the phone of the one who asked, so this call
  // skips it and leaves it waiting.
  await engine.storeAnswers();
  // With the first user back, currentPhone equals the phone kept with the answer again, and it may
  // be sent.
  if (user) users.saveUserInfo(user);
  await load(conversationId);
  // Without the answers that the engine adds.
  const params = { conversationId, page: 1, pageSize: 10 };
  const listed = await cloudApi.get('/api/v1/conversation/question/list', { params });
  expect(listed.data).toMatchObject({ items: [{ answer: 'First', status: 1 }] });
});

test('keeps an answer that the cloud refuses to store for the next start', async () => {
  const { add, engine, newEngine, cloudApi, userDataFolder } = await signedInChat();
  const file = join(userDataFolder, 'unstored-answers.json');
  const { conversationId } = await add('One');
  await refuseAnswers();
  model.reply('First');
  await updatesOf(engine.processAgentAsk());
  // The mask removes the bits for the file type: 0o100600 becomes 0o600, which lets only the owner
  // read and write the answers.
  expect(statSync(file).mode & 0o777).toBe(0o600);

  const next = newEngine();
  // The cloud still has no answer here. The one shown comes from the file, through the new engine.
  const reopened = await new ConversationApi(cloudApi, next).getChatList({ page: 1, pageSize: 10, conversationId });
  expect(reopened.data?.items).toMatchObject([{ answer: 'First', status: 1 }]);
  await cloud.control('DELETE', 'fault');
  await next.storeAnswers();
  // Once nothing is left to store, the file has to be gone, not merely empty.
  expect(existsSync(file)).toBe(false);
});

test('keeps the answers of every user until the cloud has them, and shows and sends them only for their own', async () => {
  const { add, stored, engine, newEngine, cloudApi, users, userDataFolder, signIn } = await signedInChat();
  const { conversationId } = await add('One');
  // Taken before there is an answer, to show later that the engine adds nothing to it for another
  // user.
  const asked = await stored(conversationId);
  await refuseAnswers();
  model.reply('First', 'Second');
  await updatesOf(engine.processAgentAsk());
  const firstUser = users.getCurrentUser().data?.userInfo;
  await signIn();
  await add('Two');
  await updatesOf(engine.processAgentAsk());
  await cloud.control('DELETE', 'fault');

  const next = newEngine();
  // The second user is signed in, so the phones differ and the first user's question comes back
  // unchanged.
  expect(next.withUnstoredAnswers(asked)).toEqual(asked);
  await next.storeAnswers();
  const file = join(userDataFolder, 'unstored-answers.json');
  const kept = JSON.parse(readFileSync(file, 'utf8'));
  // Only the second user's answer was sent. The first one's has to survive the rewriting of the
  // file, together with its phone, or it could not be matched to its user again.
  expect(kept).toEqual({ phone: firstUser?.phone, questions: [expect.objectContaining({ answer: 'First' })] });

  if (firstUser) users.saveUserInfo(firstUser);
  await newEngine().storeAnswers();
  expect(existsSync(file)).toBe(false);
  const params = { conversationId, page: 1, pageSize: 10 };
  const listed = await cloudApi.get('/api/v1/conversation/question/list', { params });
  expect(listed.data).toMatchObject({ items: [{ answer: 'First', status: 1 }] });
});

test('begins an answer anew after its stream broke, and stores it whole and once', async () => {
  const { engine, add, stored, log } = await signedInChat();
  const { conversationId } = await add('Q');
  const broken = brokenAnswer();
  // Both attempts begin with the same words. Were the second added to the first, the result would
  // be "Half of Half of the answer".
  model.reply(broken.steps, [{ text: 'Half of ' }, { text: 'the answer' }]);
  const contents: unknown[] = [];
  for await (const { res } of engine.processAgentAsk()) {
    contents.push(res[0]?.content);
    if (contents.at(-1) === 'Half of ') broken.seen();
  }
  expect(contents.at(-1)).toBe('Half of the answer');
  expect((await stored(conversationId))[0]?.answer).toBe('Half of the answer');
  // Two retries are the limit, so a question gets three attempts at most. Other tests rely on that
  // number for their faults.
  expect(log.text).toContain('[fetchAsk] Retry attempt 1/2');
});

test('keeps the part of an answer that arrived before the connection was lost for good', async () => {
  const { engine, add, stored } = await signedInChat();
  const { conversationId } = await add('Q');
  const broken = brokenAnswer();
  // The second reply is left for "Go on": the further attempts are cut at the cloud and use up
  // none.
  model.reply(broken.steps, 'the answer');
  let shown: string | undefined;
  for await (const { res } of engine.processAgentAsk()) {
    shown = res[0]?.content;
    if (shown !== 'Half of ') continue;
    // Set only now, so that the first attempt gets through and the two retries fail.
    await cloud.control('POST', 'fault', { path: '/api/v1/ask', cut: true, times: 2 });
    broken.seen();
  }
  expect(shown).toBe('Half of \n\n网络连接异常，请检查网络后重试~');
  // A lost connection does not lead to updateChat, so for the cloud the question is still open.
  expect(await stored(conversationId)).toMatchObject([{ answer: '', status: 0 }]);
  // Asked again, it gets nothing.
  await cloud.control('POST', 'fault', { path: '/api/v1/ask', cut: true, times: 3 });
  expect((await updatesOf(engine.processAgentAsk())).at(-1)?.content).toBe(shown);

  // Going on settles the interrupted question: addChat stores the part with its failure line as
  // the answer, with status 1.
  await add('Go on', conversationId);
  await updatesOf(engine.processAgentAsk());
  expect(model.calls.at(-1)?.body).toMatchObject({
    messages: [{ content: 'Q' }, { content: shown }, { content: 'Go on' }],
  });
  expect((await stored(conversationId)).map(({ answer }) => answer)).toEqual([shown, 'the answer']);
});

test('says below a code block that the connection was lost within it', async () => {
  const { engine, add } = await signedInChat();
  await add('Q');
  // The block stands in a list item, so the closing fence needs the same three spaces. Otherwise
  // the message would be shown as code.
  const code = '1. Run this:\n\n   ```sh\n   ls';
  model.reply([{ text: code }, 'cut'], [{ text: code }, 'cut'], [{ text: code }, 'cut']);
  const last = (await updatesOf(engine.processAgentAsk())).at(-1);
  expect(last?.content).toBe(`${code}\n   \`\`\`\n\nAI 服务异常，请稍后重试~`);
});

test('keeps the part that arrived when the user stops the next attempt before its first word', async () => {
  const { engine, add, stored } = await signedInChat();
  const { conversationId } = await add('Q');
  const broken = brokenAnswer();
  // Called when the second attempt reaches the model, so the stop falls between the new start and
  // its first word.
  const answerOfNextAttempt = async () => {
    engine.abort();
    return 'never read';
  };
  model.reply(broken.steps, answerOfNextAttempt);
  let last: ChatUpdate | undefined;
  for await (const update of engine.processAgentAsk()) {
    last = update;
    broken.seen();
  }
  expect(last).toMatchObject({ res: [{ content: 'Half of ' }], finish: true });
  expect(await stored(conversationId)).toMatchObject([{ answer: 'Half of ', status: 1 }]);
});

test('stores no text for an answer that the user stops before its first word', async () => {
  const { engine, add, stored } = await signedInChat();
  const { conversationId } = await add('One');
  model.reply(['silence'], 'Second');
  const updates = updatesOf(engine.processAgentAsk());
  // Makes sure that the stop hits a request under way at the model.
  await until('the request', () => model.open === 1);
  engine.abort();
  expect(await updates).toEqual([{ content: '', finish: true }]);
  expect(await stored(conversationId)).toMatchObject([{ answer: '', status: 1 }]);
  await add('Two', conversationId);
  await updatesOf(engine.processAgentAsk());
  // An empty answer is left out of the messages, so the two questions follow each other and arrive
  // as one.
  expect(model.calls.at(-1)?.body).toMatchObject({ messages: [{ role: 'user', content: 'One\n\nTwo' }] });
});

test('keeps the longest part when every attempt breaks off', async () => {
  const { engine, add } = await signedInChat();
  await add('Q');
  const broken = brokenAnswer();
  let isSeen = false;
  // Four characters against the eight of "Half of ", so the later part must not replace the longer
  // one.
  const shorter: Step[] = [{ text: 'Half' }, { wait: () => until('the text to be seen', () => isSeen) }, 'cut'];
  model.reply(broken.steps, shorter);
  let shown: string | undefined;
  for await (const { res } of engine.processAgentAsk()) {
    shown = res[0]?.content;
    if (shown === 'Half of ') broken.seen();
    if (shown !== 'Half') continue;
    await cloud.control('POST', 'fault', { path: '/api/v1/ask', cut: true });
    isSeen = true;
  }
  expect(shown).toBe('Half of \n\n网络连接异常，请检查网络后重试~');
});

test('an answer that begins anew shows no steps and sources of an earlier attempt', async () => {
  const { engine, add } = await signedInChat();
  await add('Q');
  const earlier = {
    answerExtendList: [{ type: 'thinking', message: 'Hm' }],
    searchResultList: [{ id: 1, name: 'Page', url: 'https://a.b' }],
  };
  // Has to happen before the ask, because processAgentAsk takes its question from the list when it
  // starts.
  engine.chatList = engine.chatList.map((question) => ({ ...question, ...earlier }));
  model.reply('A');
  for await (const { res, searchResultList } of engine.processAgentAsk()) {
    expect([res[0]?.answerExtendList, searchResultList]).toEqual([[], []]);
  }
});

test.each([
  ['a refusal', { status: 401 }, 'AI 服务异常，请稍后重试~', 1],
  ['a failing server', { status: 502, times: 3 }, 'AI 服务异常，请稍后重试~', 3],
  ['a lost connection', { cut: true, times: 3 }, '网络连接异常，请检查网络后重试~', 3],
  ['an empty answer', { status: 200, body: '', times: 3 }, 'AI 服务异常，请稍后重试~', 3],
  ['an answer without events', { status: 200, body: 'data: [DONE]\n\n' }, '似乎遇到点问题，请稍后重试~', 1],
])('says what is wrong after %s', async (_what, fault, content, attempts) => {
  const { engine, add, log, stored } = await signedInChat();
  const { conversationId } = await add('Q');
  await cloud.control('POST', 'fault', { path: '/api/v1/ask', ...fault });
  expect((await updatesOf(engine.processAgentAsk())).at(-1)).toEqual({ content, finish: true });
  // The first attempt logs no retry, so three attempts leave two lines. Without any, match gives
  // null, which counts as 0.
  expect(log.text.match(/Retry attempt/g)?.length ?? 0).toBe(attempts - 1);
  expect((await stored(conversationId)).length).toBe(1);
});

test('counts silence within an answer as a time-out, and tries again', async () => {
  model.reply([{ raw: 'data: {"message":"Half"}\n\n' }, 'silence'], [{ raw: 'data: {"message":"Whole"}\n\n' }]);
  // setImmediate stays real, since the loop below needs it to move the faked timers on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const messages: unknown[] = [];
  const events = fetchAsk(
    `${model.url}/chat/completions`,
    { stream: true, messages: [{ role: 'user', content: 'Q' }] },
    {
      token: 'token',
      signal: new AbortController().signal,
      onRetry: () => messages.push('retry'),
      log: testLog(),
    },
  );
  for await (const { message } of events) {
    if (message) messages.push(message);
    // The limit begins when the next event is awaited.
    if (message === 'Half') setImmediate(() => vi.advanceTimersByTime(120_000));
  }
  expect(messages).toEqual(['Half', 'retry', 'Whole']);
});

test('stops the answer of the open conversation alone, and keeps what has come of it', async () => {
  const { engine, add, load, stored } = await signedInChat();
  const first = await add('First');
  model.reply([{ text: 'Part one' }, 'silence'], [{ text: 'Part two' }, 'silence']);
  const updatesOfFirst = updatesOf(engine.processAgentAsk(first.itemId));
  // Replies go out in the order of the requests, so the first has to be open before the second
  // question is asked.
  await until('the first answer', () => model.open === 1);
  const second = await add('Second');
  const updatesOfSecond = updatesOf(engine.processAgentAsk(second.itemId));
  await until('the second answer', () => model.open === 2);

  // Adding the second question made its conversation the open one. Loading the first again directs
  // abort, which is given no id, to it.
  await load(first.conversationId);
  engine.abort();
  expect((await updatesOfFirst).at(-1)).toMatchObject({ finish: true });
  // One request remains of two, which shows that the second answer was not stopped along with the
  // first.
  await until('the request to end', () => model.open === 1);
  await load(second.conversationId);
  engine.abort();
  await updatesOfSecond;
  expect((await stored(first.conversationId))[0]).toMatchObject({ status: 1 });
});
