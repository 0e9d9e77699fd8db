/*
 * Drives the chat store against a simulated host, and checks what the user would see and which
 * requests the host received. chatWith builds the host, the chat and its surroundings for one
 * test, and its answer helper plays the host's side of a stream. Timing is the usual subject: late
 * replies, stops and failures fall between two steps of the chat, so the order of calls within a
 * test matters. The last tests check the merging of messages and the texts for attachments as
 * plain functions.
 */
import type { ChatItem, ParsedEntry } from '@velmor/shared/actions/cloud-chat';
import { expect, test, vi } from 'vitest';
import { installPageShell } from '../../shell/host/page-shell.ts';
import { claimUnsentTexts, readUnsentText } from '../../shell/host/unsent-texts.ts';
import { failure, installTestHost, lateAnswer, success, toasts } from '../../shell/testing/test-host.ts';
import { fileTypeLabel, formatChatFileSize } from './attachment.ts';
import { ClassicChat } from './classic-chat.ts';
import { emptyChatItem, mergeParsedEntries } from './parsed-entries.ts';

type Handlers = Parameters<typeof installTestHost>[0];

function entry(itemId: number, role: 'user' | 'assistant', content: string, conversationId = 1): ParsedEntry {
  const list = [{ type: 'text' as const, name: '', params: {}, content, partial: false }];
  const rest = { questionType: 0, model: 'm', searchResultList: [], outline: '' };
  return { itemId, role, conversationId, list, status: 1, ...rest };
}

/**
 * Status 0 marks a question without an answer, which the chat asks when it comes last in the list.
 * Tests that want no answer stream use 1.
 */
const item = (itemId: number, status: number, conversationId = 1): ChatItem => ({
  ...emptyChatItem,
  itemId,
  status,
  conversationId,
});

const loaded = (items: ChatItem[], parsedList: ParsedEntry[]) => success({ items, parsedList, hasMore: false });

function chatWith(handlers: Handlers, fileKeys: string[] = []) {
  const host = installTestHost(handlers);
  installPageShell();
  const surroundings = {
    currentModel: () => 'm',
    // The keys stay the same for the whole test, because removeAttachments is only a spy. A
    // removal shows in its calls, not in a later question.
    attachedFileKeys: () => fileKeys,
    removeAttachments: vi.fn(),
    recordSentMessage: vi.fn(),
    currentVisit: () => 'start',
    // No word is being composed here, so sending never waits for an input method.
    compositionEnd: () => Promise.resolve(),
    showNewConversation: vi.fn(),
  };
  const chat = new ClassicChat(surroundings);
  const { store } = chat;
  // Comparing the first parts is enough, as the entries and answers built here have just one.
  const texts = () => store.getState().parsedList.map(({ list }) => list[0]?.content);
  /** Sends a piece of the answer that was asked for last. */
  const answer = (action: 'askQuestion' | 'feedbackChat', content: string, finish: boolean, fields: object = {}) => {
    const asked = host.got(action).at(-1) as { timestamp: number };
    const { list } = entry(0, 'assistant', content);
    // The chunk repeats the fields of the request it replies to. `fields` comes last, so that a
    // test can reply to an older request or set another item id, such as -1 for a failure.
    host.send(action, { res: list, finish, searchResultList: [], outline: '', ...asked, ...fields });
  };
  return { host, chat, store, surroundings, texts, answer };
}

test('questions that arrive after the user has left their conversation are ignored', async () => {
  const late = lateAnswer();
  const getChatList = vi
    .fn()
    .mockImplementationOnce(late.handler)
    .mockReturnValue(loaded([item(20, 1, 2)], [entry(20, 'user', 'Two', 2)]));
  const { host, chat, store, texts } = chatWith({ getChatList });
  chat.open(1);
  chat.open(2);
  await vi.waitFor(() => expect(texts()).toEqual(['Two']));
  // Question 10 would be asked if conversation 1 were still open. loadChatList stores its
  // messages, but returns before publishing because openId is 2 by now.
  late.give(loaded([item(10, 0)], [entry(10, 'user', 'One')]));
  // Nothing visible should happen, so there is no condition to wait for. One timer turn lets the
  // pending promise callbacks run first.
  await new Promise((resolve) => setTimeout(resolve));
  expect([texts(), store.getState().chatList[0]?.itemId, host.got('askQuestion')]).toEqual([['Two'], 20, []]);
});

test('earlier messages are loaded page by page, also after new questions, and never into another conversation', async () => {
  const late = lateAnswer();
  const page = (ids: number[], hasMore: boolean) =>
    success({ items: ids.map((id) => item(id, 1)), parsedList: ids.map((id) => entry(id, 'user', `Q${id}`)), hasMore });
  // The replies in order: page 1, page 2 failing, page 2 again, page 3 held back, then page 1 of
  // conversation 2. Q4 is in two pages, as when a newly added question has moved the earlier ones,
  // and must be shown once.
  const getChatList = vi
    .fn()
    .mockReturnValueOnce(page([4, 5], true))
    .mockReturnValueOnce(failure('offline'))
    .mockReturnValueOnce(page([3, 4], true))
    .mockImplementationOnce(late.handler)
    .mockReturnValue(loaded([item(20, 1, 2)], [entry(20, 'user', 'Two', 2)]));
  const { host, chat, store, texts } = chatWith({ getChatList });
  chat.open(1);
  await vi.waitFor(() => expect(store.getState().hasMore).toBe(true));
  await store.getState().loadEarlier();
  // The failure left loadedPages at 1, so page 2 is requested again. The second of these calls
  // finds loadingEarlier set and returns without a request.
  await Promise.all([store.getState().loadEarlier(), store.getState().loadEarlier()]);
  expect(texts()).toEqual(['Q3', 'Q4', 'Q5']);
  const last = store.getState().loadEarlier();
  // Opening replaces the `loading` promise that loadEarlier remembered. By this difference the
  // late page is dropped.
  chat.open(2);
  late.give(page([1, 2], false));
  await last;
  await vi.waitFor(() => expect(texts()).toEqual(['Two']));
  expect(host.got('getChatList').map((params) => Reflect.get(params as object, 'page'))).toEqual([1, 2, 2, 3, 1]);
});

test('an open question is asked once, and the choice in its answer is sent right afterwards, or again after a failure', async () => {
  const getChatList = () => loaded([item(10, 0)], [entry(10, 'user', 'Q')]);
  const { host, chat, store, texts, answer } = chatWith({ getChatList });
  chat.open(1);
  await vi.waitFor(() => expect(host.got('askQuestion').length).toBe(1));
  answer('askQuestion', 'Which?', true);
  await vi.waitFor(() => expect(texts()).toEqual(['Q', 'Which?']));
  // The item still has status 0, as if the cloud had not stored the answer. Only answeredHere
  // holds back a second request.
  store.getState().setChatList([item(10, 0)]);
  expect(host.got('askQuestion').length).toBe(1);

  const choice = { ...entry(10, 'assistant', 'Which?'), value: 'This', type: 'plan_mode_respond' };
  void store.getState().handleFeedback(choice);
  await vi.waitFor(() => expect(host.got('feedbackChat').length).toBe(1));
  // A negative item id ends the stream before anything is added, so the choice is not among the
  // messages and can be sent again.
  answer('feedbackChat', 'Failed', true, { itemId: -1 });
  await vi.waitFor(() => expect(store.getState().isTyping).toBe(false));
  expect([texts(), toasts()]).toEqual([['Q', 'Which?'], ['请求失败']]);

  void store.getState().handleFeedback(choice);
  // The first call registers its running answer before it awaits anything, so this one returns at
  // once. The two requests are the failed one and one retry.
  void store.getState().handleFeedback(choice);
  await vi.waitFor(() => expect(host.got('feedbackChat').length).toBe(2));
  // The choice is shown only with the first valid chunk, because its item id, here 11, comes from
  // there.
  answer('feedbackChat', 'Fine', true, { itemId: 11 });
  await vi.waitFor(() => expect(texts()).toEqual(['Q', 'Which?', 'This', 'Fine']));
});

test('the rest of a stopped answer comes before the next question, which is then answered', async () => {
  const getChatList = () => loaded([item(10, 0)], [entry(10, 'user', 'Q')]);
  const { host, chat, store, texts, answer } = chatWith({ getChatList, addNewChat: () => success({ itemId: 11 }) });
  chat.open(1);
  await vi.waitFor(() => expect(host.got('askQuestion').length).toBe(1));
  // Kept now, because `answer` would later take the fields of the newer request.
  const stopped = host.got('askQuestion')[0] as object;
  store.getState().abortChat();
  expect(store.getState().isTyping).toBe(false);
  expect(await store.getState().addChat('Next')).toBe(true);
  // The stopped stream is still read, and its finished text is added as item 10, ahead of item 11.
  // Its RunningAnswer is no longer the current one, so the new answer keeps running and isTyping
  // stays true.
  answer('askQuestion', 'Stopped', true, stopped);
  await vi.waitFor(() => expect(texts()).toEqual(['Q', 'Stopped', 'Next']));
  expect([store.getState().isTyping, host.got('askQuestion').length]).toEqual([true, 2]);
});

test('a question is sent only with the earlier ones: after a failed load they are loaded again', async () => {
  const getChatList = vi
    .fn()
    .mockReturnValueOnce(failure('offline'))
    .mockReturnValueOnce(failure('offline'))
    .mockReturnValue(loaded([item(10, 1)], [entry(10, 'user', 'Q')]));
  const { host, chat, store, texts } = chatWith({ getChatList, addNewChat: () => success({ itemId: 11 }) });
  chat.open(1);
  await vi.waitFor(() => expect(store.getState().phase).toBe('failed'));
  // After a failed load, addChat opens the conversation anew. This second load fails too, so
  // nothing is sent; the third succeeds.
  expect(await store.getState().addChat('Next')).toBe(false);
  expect([store.getState().phase, host.got('addNewChat')]).toEqual(['failed', []]);
  expect(await store.getState().addChat('Next')).toBe(true);
  expect([store.getState().phase, texts()]).toEqual(['ready', ['Q', 'Next']]);
});

test('a question that was sent during the load waits in the composer while an earlier one is answered', async () => {
  const late = lateAnswer();
  const { host, chat, store } = chatWith({ getChatList: late.handler, addNewChat: () => success({ itemId: 11 }) });
  chat.open(1);
  // addChat waits for the load, which finds question 10 open and asks it. It then sees that
  // running answer and gives up.
  const sent = store.getState().addChat('Next');
  late.give(loaded([item(10, 0)], [entry(10, 'user', 'Q')]));
  expect([await sent, host.got('addNewChat'), host.got('askQuestion').length]).toEqual([false, [], 1]);
});

test('a question that was not sent keeps its attachments, and the user is told', async () => {
  const addNewChat = vi.fn().mockReturnValue(failure('error', -1));
  const createConversation = () => ({ code: -1, data: null, msg: '' });
  const { store, surroundings } = chatWith({ addNewChat, createConversation }, ['key']);
  expect(await store.getState().saveChat('Q')).toBe(false);
  expect(toasts()).toEqual(['请求失败']);
  // The attachments go first, as a question of their own. Their failure ends addChat, so
  // addNewChat has one call and the text itself was not tried.
  expect(await store.getState().addChat('Q')).toBe(false);
  expect([surroundings.removeAttachments.mock.calls, addNewChat.mock.calls.length]).toEqual([[], 1]);
});

test('a question that failed after its attachments stays in the composer, also when the session ends', async () => {
  const createConversation = () => success({ conversationId: 7, questionId: 1 });
  const { chat, store, surroundings } = chatWith({ createConversation, addNewChat: () => failure('error') }, ['key']);
  store.getState().editTypedText(() => 'Q');
  await store.getState().sendTypedText(store.getState().saveChat);
  // The conversation exists although its question was not sent, so it is opened all the same.
  expect(surroundings.showNewConversation).toHaveBeenCalledWith(7, 'start');
  expect(store.getState()).toMatchObject({ typedText: 'Q', sendingText: '' });
  // Starts an answer in conversation 1, so that the reset has a running one to abort.
  store.getState().setChatList([item(10, 0)]);
  chat.reset();
  expect(store.getState()).toMatchObject({ parsedList: [], chatList: [], isTyping: false, typedText: 'Q' });
});

test.each([
  ['stays by itself once the question was sent', success({ conversationId: 7, questionId: 1 }), 'Next'],
  ['stays below the question, which returns if it was not sent', failure('offline'), 'Q\nNext'],
])('what is typed during the sending %s', async (_, reply, left) => {
  claimUnsentTexts('user');
  const late = lateAnswer();
  const { store } = chatWith({ createConversation: late.handler });
  const { editTypedText, sendTypedText, saveChat } = store.getState();
  editTypedText(() => 'Q');
  const sending = sendTypedText(saveChat);
  // The field has been empty since the sending began, so this gives "Next" alone, while the stored
  // text holds both.
  editTypedText((text) => `${text}Next`);
  expect([store.getState().typedText, readUnsentText('chat')]).toEqual(['Next', 'Q\nNext']);
  late.give(reply);
  await sending;
  expect([store.getState().typedText, readUnsentText('chat')]).toEqual([left, left]);
});

test('a question that was not sent does not return to the composer of another user', async () => {
  const late = lateAnswer();
  const { chat, store } = chatWith({ createConversation: late.handler });
  store.getState().editTypedText(() => 'Q');
  const sending = store.getState().sendTypedText(store.getState().saveChat);
  chat.reset();
  // The reset alone keeps sendingText. Once it is cleared here, sendTypedText no longer finds its
  // question there and does not put it back.
  chat.forgetTypedText();
  late.give(failure('offline'));
  await sending;
  expect(store.getState()).toMatchObject({ typedText: '', sendingText: '' });
});

test('a load is merged with the known messages: in order, and an empty text never replaces a known one', () => {
  const held = [
    entry(1, 'user', 'old'),
    entry(2, 'user', 'two'),
    entry(2, 'assistant', 'text'),
    entry(4, 'user', 'new'),
  ];
  // Item 2 gets its new question but keeps its answer, as the loaded one is blank. Item 3 goes
  // between 2 and 4, and items 1 and 4 stay although the load lacks them.
  const load = [entry(2, 'user', 'two!'), entry(2, 'assistant', ' '), entry(3, 'user', 'three')];
  const merged = mergeParsedEntries(held, load).map(({ list }) => list[0]?.content);
  expect(merged).toEqual(['old', 'two!', 'text', 'three', 'new']);
});

// The unit is chosen before rounding: 1_048_575 is one byte short of a megabyte, so 1023.999 is
// shown as 1024.0KB.
test.each([
  [0, '0B'],
  [1023, '1023B'],
  [1536, '1.5KB'],
  [1_048_575, '1024.0KB'],
  [1_048_576, '1.0MB'],
])('shows %i bytes as %s', (bytes, shown) => {
  expect(formatChatFileSize(bytes)).toBe(shown);
});

// An extension outside the known ones is taken from the path or name, after the last dot: the dot
// in the folder "a.b" does not count. A name without a dot gives TXT.
test.each([
  [{ fileExtension: 'jpeg' }, 'JPG'],
  [{ fileExtension: '', filePath: '/a.b/c.tiff' }, 'TIFF'],
  [{ originalName: 'x.md' }, 'MD'],
  [{ originalName: 'x' }, 'TXT'],
])('labels the type of %j as %s', (file, label) => {
  expect(fileTypeLabel(file)).toBe(label);
});
