import type { ChatPart } from '@velmor/shared/actions/cloud-chat';
import { parseToolTags, partsOfWholeText } from '@velmor/shared/tool-tags';
import { expect, test, vi } from 'vitest';
import { AnswerHolder } from './answer-holder.ts';
import { AnswerSender } from './answer-sender.ts';
import { formatDuration } from './duration-text.ts';

const text = (content: string, partial = false) => ({ type: 'text', name: '', params: {}, content, partial });
const tool = (name: string, params: object, partial = false) => ({ type: 'tool_use', name, params, partial });

test.each([
  ['', []],
  [' plain ', [text('plain', true)]],
  ['<answer> A </answer>', [text(''), tool('answer', { content: ' A ' })]],
  ['Why? <thinking>half <b>', [text('Why?'), tool('thinking', { content: 'half <b>' }, true)]],
  [
    'Run <execute_command>\n<command> ls </command><requires_approval>true</requires_approval></execute_command>\nthen',
    [text('Run'), tool('execute_command', { command: 'ls', requires_approval: 'true' }), text('then', true)],
  ],
  ['<read_file><path>/a', [text(''), tool('read_file', { path: '/a' }, true)]],
  [
    '<write_to_file><path>a</path><content>\n1</content>2</content></write_to_file>',
    [text(''), tool('write_to_file', { path: 'a', content: '1</content>2' })],
  ],
])('splits %j into text and tools', (source, parts) => {
  expect(parseToolTags(source)).toEqual(parts);
});

test('shows a tag that is only mentioned', () => {
  const prompt = 'Use `<answer>`:\n```\n<thinking>x</thinking>\n```\nor <answer> alone';
  expect(partsOfWholeText(prompt)).toEqual([text(prompt, true)]);
  expect(partsOfWholeText('<answer>A</answer> and <think> too')).toEqual([
    text(''),
    tool('answer', { content: 'A' }),
    text('and <think> too', true),
  ]);
});

test.each([
  [3_725_000, '1小时2分钟5秒'],
  [65_000, '1分钟5秒'],
  [999, '0秒'],
])('shows %i ms as %s', (ms, shown) => {
  expect(formatDuration(0, ms)).toBe(shown);
});

test('builds an answer from text, steps, pictures and sources', () => {
  const holder = new AnswerHolder({});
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

test('sends each update of a short answer, but of a long one only what the channel can carry', () => {
  vi.useFakeTimers();
  const send = vi.fn();
  const sender = new AnswerSender(send);
  const push = (content: string, finish = false) =>
    sender.push({ res: [text(content) as ChatPart], finish, searchResultList: [], outline: '' });
  const long = 'x'.repeat(50_000);
  for (const content of ['a', 'ab', `${long}1`, `${long}2`, `${long}3`]) push(content);
  expect(send).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(51);
  expect(send).toHaveBeenCalledTimes(4);
  expect(send.mock.lastCall?.[0].res[0].content).toBe(`${long}3`);
  push(`${long}4`);
  push(`${long}5`, true);
  vi.runAllTimers();
  expect(send).toHaveBeenCalledTimes(5);
  vi.useRealTimers();
});
