/*
 * Checks how the user's messages turn into a list of questions, and how a work item's status,
 * request status and error decide between a visible problem and a held prompt. The functions are
 * called directly with plain objects, so no host or rendering is involved. Those objects are cast
 * to the full types and set just the fields that the tested code reads.
 */
import { formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { formatMcpMarker } from '@velmor/shared/mcp-marker';
import { expect, test } from 'vitest';
import type { SessionMessage } from '../runtime/message-model.ts';
import type { SessionWorkItem } from '../runtime/runtime-state.ts';
import { deliveryProblem, promptBarrier } from './queue-hold.ts';
import { userQuestionsOf } from './user-questions.ts';

/**
 * Each message gets the same ids, so a test can tell results apart only by their text and order.
 */
function message(text: string) {
  const part = { id: 'u:0', messageID: 'u', sessionID: 's', type: 'text', text };
  return { info: { id: 'u', sessionID: 's', role: 'user' }, parts: [part] } as SessionMessage;
}

test('the user’s questions are listed without markers and skill mentions', () => {
  const file = formatAttachmentMarker({ path: 'file:///a.txt', filename: 'a.txt', mime: 'text/plain' });
  const texts = [`Read${file}it${formatMcpMarker('db')}`, '/weekly for May', '/weekly', file];
  const messages = texts.map((text) => message(text));
  const [cutByFile, rest] = [message(file), message(' and sum it up')];
  // This message has two text parts, a marker alone and then words with a leading space. Its
  // question must come out as one trimmed text.
  messages.push({ ...cutByFile, parts: [...cutByFile.parts, ...rest.parts] });
  // The mention goes when words follow it. For '/weekly' alone, nothing would remain, so the whole
  // text is kept. A marker alone leaves no text at all and gets the placeholder.
  expect(userQuestionsOf(messages, [{ name: 'weekly' }], '(empty)').map(({ text }) => text)).toEqual([
    'Read it',
    'for May',
    '/weekly',
    '(empty)',
    'and sum it up',
  ]);
});

test.each([
  ['BLOCKED', null, 'session.undelivered'],
  // The delivery is tried again, but it may need the user.
  ['MR_PENDING', null, 'session.undelivered'],
  // Only reading the request has failed.
  ['REVIEW_REQUIRED', 'open', undefined],
  // The check after the merge has failed.
  ['BLOCKED', 'merged', 'session.mergedButBlocked'],
])('the session of an item in %s with an error and the request %s shows %s', (status, mrStatus, text) => {
  const item = { status, mrStatus, error: 'No origin', isCurrentExecution: true } as SessionWorkItem;
  // Without a session and messages, no run counts as failed, which would otherwise give null for
  // each row. REVIEW_REQUIRED is not an undelivered status, so its row ends in undefined.
  expect(deliveryProblem({ session: null, messages: [], digitalEmployeeWorkItem: item })?.text).toBe(text);
});

test.each([
  ['MR_PENDING', null, null, 'delivery'],
  // It is tried again, but may fail for ever.
  ['MR_PENDING', null, 'No origin', null],
  ['MR_PENDING', 'merged', 'No origin', null],
  ['SETTLING', null, 'No origin', 'delivery'],
])('an item in %s with the request %s and the error %s holds prompts back: %s', (status, mrStatus, error, barrier) => {
  const item = { status, mrStatus, error, isCurrentExecution: true } as SessionWorkItem;
  // The run must be over here, because a running session returns null before the delivery is
  // looked at. An error lifts the barrier for MR_PENDING but not for SETTLING.
  expect(promptBarrier(item, false)).toBe(barrier);
});
