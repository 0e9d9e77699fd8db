import { formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { formatMcpMarker } from '@velmor/shared/mcp-marker';
import { expect, test } from 'vitest';
import type { SessionMessage } from '../runtime/message-model.ts';
import { findMatches } from './message-search.ts';
import { userQuestionsOf } from './user-questions.ts';

function message(id: string, role: 'user' | 'assistant', text: string, type: 'text' | 'reasoning' = 'text') {
  const part = { id: `${id}:0`, messageID: id, sessionID: 's', type, text };
  return { info: { id, sessionID: 's', role }, parts: [part] } as SessionMessage;
}

test('the search finds overlapping matches outside think blocks, each with the anchor of its turn', () => {
  const messages = [
    message('u1', 'user', 'aAa'),
    message('a1', 'assistant', '<think>aa</think>', 'reasoning'),
    message('a2', 'assistant', '<THINK>aa\n</think>-aa\n<think>\naa'),
    message('u2', 'user', 'aa'),
  ];
  expect(findMatches(messages, 'Aa').map(({ messageId, offset, anchorId }) => [messageId, offset, anchorId])).toEqual([
    ['u1', 0, 'u1'],
    ['u1', 1, 'u1'],
    ['a1', 7, 'a1'],
    ['a2', 1, 'a1'],
    ['u2', 0, 'u2'],
  ]);
  expect(findMatches([message('u', 'user', 'a b')], ' ')).toEqual([]);
});

test('the user’s questions are listed without markers and skill mentions', () => {
  const file = formatAttachmentMarker({ path: 'file:///a.txt', filename: 'a.txt', mime: 'text/plain' });
  const texts = [`Read${file}it${formatMcpMarker('db')}`, '/weekly for May', '/weekly', file];
  const messages = texts.map((text) => message('u', 'user', text));
  const [cutByFile, rest] = [message('u', 'user', file), message('u', 'user', ' and sum it up')];
  messages.push({ ...cutByFile, parts: [...cutByFile.parts, ...rest.parts] });
  expect(userQuestionsOf(messages, [{ name: 'weekly' }], '(empty)').map(({ text }) => text)).toEqual([
    'Read it',
    'for May',
    '/weekly',
    '(empty)',
    'and sum it up',
  ]);
});
