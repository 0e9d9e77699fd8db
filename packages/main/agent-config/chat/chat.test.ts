/*
 * Runs the parts of the chat that need neither cloud nor window on small inputs: duration texts,
 * the assembly of an answer from events, the pacing of its updates and the parsing of stored
 * questions. Events go into a holder one by one and the finished text is compared, while the
 * sender gets a mock function and fake timers so that its sends can be counted. The helper `text`
 * builds the plain part that both the sender's input and the parsed questions use.
 */
import type { ChatPart } from '@velmor/shared/actions/cloud-chat';
import { expect, test, vi } from 'vitest';
import { AnswerHolder } from './answer-holder.ts';
import { AnswerSender } from './answer-sender.ts';
import { parseChatList } from './chat-engine.ts';
import { formatDuration } from './duration-text.ts';

const text = (content: string): ChatPart => ({ type: 'text', name: '', params: {}, content, partial: false });

// 3,725,000 ms are 3725 s, which is 3600 + 2 * 60 + 5. Parts of a second are cut off, so 999 ms
// give 0 seconds.
test.each([
  [3_725_000, '1小时2分钟5秒'],
  [65_000, '1分钟5秒'],
  [999, '0秒'],
])('shows %i ms as %s', (ms, shown) => {
  expect(formatDuration(0, ms)).toBe(shown);
});

test('builds an answer from text, steps, pictures and sources', () => {
  const holder = new AnswerHolder({});
  // Only the first colon of a line separates name and value, and the id keeps the leading digits
  // of "7th". The block after the empty line has no usable field and must add no source.
  const source = ' ID: 7th\nname: A: b\nsiteName: S\n\n: none\nother: x';
  for (const event of [
    { type: 'agent' },
    { type: 'thinking', message: 'Hm' },
    { type: 'tool', extra: { name: 'search_result', search_result: source } },
    { type: 'tool', extra: { name: 'search_result', search_result: '' } },
    { type: 'tool', message: '', extra: { name: 'generate_image_result', imageUrl: 'https://a/b.png' } },
    { type: 'stream', message: 'One<a:b>note</a:c> two <a:b>' },
    { type: 'unknown', message: 'x' },
    { choices: [{}] },
  ])
    holder.parseAgentAnswer(event);
  // `toMatchObject` ignores extra fields but compares the length of arrays, so the search results
  // must not appear among the steps. The closing tag `</a:c>` ends `<a:b>` despite its other name;
  // the last tag has no end and stays.
  expect(holder.answer).toMatchObject({
    answerType: 'agent',
    content: 'One two <a:b>',
    answerExtendList: [
      { type: 'thinking', message: 'Hm' },
      { type: 'image', name: 'generate_image_result', message: '图片已生成', url: 'https://a/b.png' },
    ],
  });
  expect(holder.searchList).toEqual([{ id: 7, name: 'A: b', siteName: 'S' }]);
});

test.each([
  ['A block:\n```xml\n', '<a:b>x</a:b>\n', true],
  ['', '1. ~~~\n   <a:b>x</a:b>', true],
  ['', 'The element `<a:b>x</a:b>`', true],
  ['````md\n```xml\n```\n', '<a:b>x</a:b>', true],
  ['```xml\n<r/>\n```\n', 'Done<a:b>x</a:b>', false],
  ['Use `ls` or ```ls```\n', '<a:b>x</a:b>', false],
])('after %j, an event with %j keeps its XML: %s', (before, message, isKept) => {
  const holder = new AnswerHolder({});
  // Two events are needed because a code block opened in the first must still count in the second.
  // A fence of four backticks is not closed by one of three.
  for (const each of [before, message]) holder.parseAgentAnswer({ type: 'stream', message: each });
  expect(holder.answer.content).toBe(before + (isKept ? message : message.replace('<a:b>x</a:b>', '')));
});

test('sends each update of a short answer, but of a long one only what the channel can carry', () => {
  vi.useFakeTimers();
  const send = vi.fn();
  const sender = new AnswerSender(send);
  const push = (content: string, finish = false) =>
    sender.push({ res: [text(content)], finish, searchResultList: [], outline: '' });
  const long = 'x'.repeat(50_000);
  // Three of these five updates go out at once. The other two wait for the timer, which sends only
  // the newest.
  for (const content of ['a', 'ab', `${long}1`, `${long}2`, `${long}3`]) push(content);
  expect(send).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(51);
  expect(send).toHaveBeenCalledTimes(4);
  expect(send.mock.lastCall?.[0].res[0].content).toBe(`${long}3`);
  // These two updates may add just one send, even after all timers have run.
  push(`${long}4`);
  push(`${long}5`, true);
  vi.runAllTimers();
  expect(send).toHaveBeenCalledTimes(5);
  vi.useRealTimers();
});

test('shows a question as it was written, also with the tags that mark the choices and tool calls of a conversation', () => {
  const question = 'Improve:\n  <thinking>{{plan}}</thinking>\n  <answer></answer>';
  const [asked, answered, choice] = parseChatList([
    { itemId: 1, status: 1, question, answer: '<think>Hm</think>Done' },
    { itemId: 2, status: 1, question: '<answer>Red</answer>' },
  ]);
  expect(asked?.list).toEqual([text(question)]);
  // The parser puts a text part before each call, hence the empty first name. In the second item
  // the tag is the user's choice, so it does become a call.
  const names = [answered, choice].map((entry) => entry?.list.map(({ name }) => name));
  expect(names).toEqual([
    ['', 'think', ''],
    ['', 'answer'],
  ]);
});
