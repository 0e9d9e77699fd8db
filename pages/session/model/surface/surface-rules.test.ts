import { formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { formatMcpMarker } from '@velmor/shared/mcp-marker';
import { expect, test } from 'vitest';
import type { SessionMessage } from '../runtime/message-model.ts';
import type { SessionWorkItem } from '../runtime/runtime-state.ts';
import { undeliveredReason } from './queue-hold.ts';
import { userQuestionsOf } from './user-questions.ts';

function message(text: string) {
  const part = { id: 'u:0', messageID: 'u', sessionID: 's', type: 'text', text };
  return { info: { id: 'u', sessionID: 's', role: 'user' }, parts: [part] } as SessionMessage;
}

test('the user’s questions are listed without markers and skill mentions', () => {
  const file = formatAttachmentMarker({ path: 'file:///a.txt', filename: 'a.txt', mime: 'text/plain' });
  const texts = [`Read${file}it${formatMcpMarker('db')}`, '/weekly for May', '/weekly', file];
  const messages = texts.map((text) => message(text));
  const [cutByFile, rest] = [message(file), message(' and sum it up')];
  messages.push({ ...cutByFile, parts: [...cutByFile.parts, ...rest.parts] });
  expect(userQuestionsOf(messages, [{ name: 'weekly' }], '(empty)').map(({ text }) => text)).toEqual([
    'Read it',
    'for May',
    '/weekly',
    '(empty)',
    'and sum it up',
  ]);
});

test.each([
  ['BLOCKED', 'No origin'],
  // The delivery is tried again, but it may need the user.
  ['MR_PENDING', 'No origin'],
  // Only reading the request has failed.
  ['REVIEW_REQUIRED', null],
])('the session of an item in %s with an error shows %s', (status, reason) => {
  const item = { status, error: 'No origin', isCurrentExecution: true } as SessionWorkItem;
  expect(undeliveredReason({ session: null, messages: [], digitalEmployeeWorkItem: item })).toBe(reason);
});
