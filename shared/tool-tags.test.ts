import { expect, test } from 'vitest';
import { parseToolTags, partsOfWholeText } from './tool-tags.ts';

const text = (content: string, partial = false) => ({ type: 'text', name: '', params: {}, content, partial });
const tool = (name: string, params: object, partial = false) => ({ type: 'tool_use', name, params, partial });

test.each([
  ['', []],
  [' plain ', [text('plain', true)]],
  ['<think> A <path> </think>', [text(''), tool('think', { content: ' A <path> ' })]],
  ['<thinking>half <b>', [text(''), tool('thinking', { content: 'half <b>' }, true)]],
  [
    'Run <execute_command>\n<command> ls </command><requires_approval>true</requires_approval></execute_command>\nthen',
    [text('Run'), tool('execute_command', { command: 'ls', requires_approval: 'true' }), text('then', true)],
  ],
  ['<read_file><path>/a', [text(''), tool('read_file', { path: '/a' }, true)]],
  [
    '<write_to_file><path>a</path><content>\n1</content>2</content></write_to_file>',
    [text(''), tool('write_to_file', { path: 'a', content: '1</content>2' })],
  ],
  ['Which? <ask_follow', [text('Which?', true)]],
  [
    '<ask_followup_question><question>Red?</ques',
    [text(''), tool('ask_followup_question', { question: 'Red?' }, true)],
  ],
  ['1 < 2 and a <ba', [text('1 < 2 and a <ba', true)]],
  ['Call <read_file> with a path', [text('Call <read_file> with a path', true)]],
])('splits %j into text and tools', (source, parts) => {
  expect(parseToolTags(source)).toEqual(parts);
});

test('shows a tag that is only mentioned', () => {
  const prompt = 'Use `<answer>`:\n```\n<thinking>x</thinking>\n```\nor <answer> alone';
  expect(partsOfWholeText(prompt)).toEqual([text(prompt, true)]);
  const document = '````markdown\n```xml\n<answer>A</answer>\n```\n````';
  expect(partsOfWholeText(document)).toEqual([text(document, true)]);
  expect(partsOfWholeText('<search_result>A</search_result> and <read_file><path> too')).toEqual([
    text(''),
    tool('search_result', { content: 'A' }),
    text('and <read_file><path> too', true),
  ]);
});

test.each([
  '<answer>42</answer>',
  'The plan stands in <thinking>…</thinking>, the result in <answer>…</answer>.',
  '<thinking>All that was written</thinking>',
  '<attempt_completion>Done</attempt_completion>',
  '~~~xml\n<execute_command><command>ls</command></execute_command>\n~~~',
])('shows the whole answer %j', (answer) => {
  expect(partsOfWholeText(answer)).toEqual([text(answer, true)]);
});

test('hides the reasoning before an answer, and finds a call after a sentence that ends with tildes', () => {
  const answer = '<think>Hm</think>\n<answer>好的~~~</answer>';
  const call = '<execute_command><command>ls</command></execute_command>';
  expect(partsOfWholeText(answer + call)).toEqual([
    text(''),
    tool('think', { content: 'Hm' }),
    text('<answer>好的~~~</answer>'),
    tool('execute_command', { command: 'ls' }),
  ]);
});
