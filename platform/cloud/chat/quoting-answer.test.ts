/*
 * Checks that, without a model, the answer says so in the question's language, even around a
 * quotation in the other.
 */
import { expect, it } from 'vitest';
import { quotingAnswer } from './quoting-answer.ts';

it.each([
  ['“Hello” 是什么意思？', '没有连接模型'],
  ['What does “你好” mean?', 'No model is connected'],
])('answers %s in the language of the question', (question, answer) => {
  const { events } = quotingAnswer(question, 'http://127.0.0.1:1');
  expect(events.map(({ message }) => message).join('')).toContain(answer);
});
