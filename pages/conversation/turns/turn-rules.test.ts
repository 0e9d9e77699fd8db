/*
 * Checks how the parts of messages become what a turn or a prompt shows. One group of cases reads
 * assistant messages into steps, answer, failure and elapsed time. The other takes prompts apart
 * into text, MCP name, skills, files and answered questions. Sample parts have ids made of their
 * message and their position, such as `b.1`, and many cases name by id the parts that they expect
 * to remain.
 */
import { formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { formatMcpMarker } from '@velmor/shared/mcp-marker';
import { expect, test } from 'vitest';
import { file, message, type PartDraft, partsOf, reasoning, tool } from '../testing/sample-messages.ts';
import { formatElapsed, spanOfMessages } from './elapsed-time.ts';
import { readQuestionAnswer, splitMessageMarkers, textsOf, withoutMarkedFiles } from './message-markers.ts';
import { groupPartsIntoBlocks, wrapLogText } from './part-blocks.ts';
import { readTurn } from './turn-content.ts';

const marker = (path: string) => formatAttachmentMarker({ path, filename: 'a.txt', mime: 'text/plain' });

test('a turn shows its last text as the answer, and everything before it as steps', () => {
  const turn = readTurn([
    message('assistant', 'a', [reasoning('why'), 'Done', tool('todowrite'), tool('read')]),
    message('assistant', 'b', ['<think>so</think> Done', { type: 'text', text: 'Stopped', _error: 'aborted' }, ' ']),
  ]);
  expect(turn).toMatchObject({ answer: 'Done', hasAnswer: true, answerPart: { id: 'b.0' } });
  expect(turn.steps.map(({ id }) => id)).toEqual(['a.0', 'a.1', 'a.3']);
  expect(turn.errorParts.map(({ id }) => id)).toEqual(['b.1']);
});

// The text is still handed out as `answer`, but `hasAnswer` is false, so both have to be looked
// at.
test('the text of a failed message is no answer that the steps may fold behind', () => {
  const turn = readTurn([message('assistant', 'a', [tool('read'), 'Half'], { error: { message: 'Cut off' } })]);
  expect(turn).toMatchObject({ answer: 'Half', hasAnswer: false, failure: { text: 'Cut off' } });
});

test('a stopped turn still says so when the next prompt has removed its card', () => {
  const error = { name: 'MessageAbortedError', data: { message: 'The run was interrupted' } };
  const card: PartDraft = { type: 'text', text: '会话已取消', _error: 'aborted' };
  // The message carries the error in both cases; just the card differs. With the card the failure
  // is null, so the stop is not reported twice. Without it the failure has the card's wording, not
  // the message of the error.
  const turnOf = (...parts: PartDraft[]) => readTurn([message('assistant', 'a', ['Half', ...parts], { error })]);
  expect(turnOf(card).failure).toBeNull();
  expect(turnOf().failure).toEqual({ text: '会话已取消', kind: 'aborted' });
});

test('adjacent parts of one kind form one step', () => {
  // The blank text `m.3` does not separate `x` from `y`, but the file `m.5` separates `y` from
  // `z`. A joined block takes the id of its first part.
  const parts = partsOf(reasoning('a '), reasoning(' b'), tool('x'), ' ', tool('y'), file('f'), tool('z'), '[info] x');
  expect(groupPartsIntoBlocks(parts)).toMatchObject([
    { kind: 'reasoning', id: 'm.0', text: 'ab' },
    { kind: 'tool-group', parts: [{ tool: 'x' }, { tool: 'y' }] },
    { kind: 'file' },
    { kind: 'tool-group', parts: [{ tool: 'z' }] },
    { kind: 'text', text: '```log\n[info] x\n```' },
  ]);
});

test.each([
  ['at run (a.js:1:2)', true],
  ['  at com.a.Main.run(Main.java:12)', true],
  ['at 10:30', false],
  ['[info] started', true],
  ['2026-01-31 12:03:11 Starting', true],
  ['a.js:1:2 failed', true],
  ['const a = 1;', true],
  ['a_b.js:1:2 failed', false],
  ['Next: the tests', false],
  ['✅ 测试全部通过', false],
  ['下一步 → 写文件 (a.md)', false],
  ['Let me look at the config (package.json) first.', false],
  ['for now, the job at 10:30 stays [as it is].', false],
  ['See [the page](https://example.com)', false],
  ['[info] one\n\ntwo', false],
  ['Run (again):\n```sh\nls\n```', false],
])('the step text %j becomes a code block: %s', (text, wrapped) => {
  // Text that already holds a fence or a blank line has to come back unchanged.
  expect(wrapLogText(text)).toBe(wrapped ? `\`\`\`log\n${text}\n\`\`\`` : text);
});

test('elapsed times', () => {
  // Fractions of a second are cut off, not rounded: 59,999 ms gives 59 seconds. 3,725,000 ms are
  // 3,725 seconds, which is 62 times 60 plus 5.
  expect([0, 999, 59_999, 120_000, 3_725_000].map(formatElapsed)).toEqual(['', '0秒', '59秒', '2分钟', ' 62分 5秒']);
  const span = (created: number, updated?: number) =>
    spanOfMessages([message('assistant', 'a', [], { time: { created, updated } })]);
  // A creation time of 2e9 counts as seconds and becomes 2e12 ms, which leaves 500. A span of over
  // an hour, a missing end and an implausible start each give 0.
  expect([span(2e9, 2e12 + 500), span(2e12, 2e12 + 3_600_001), span(2e12), span(5, 2e12)]).toEqual([500, 0, 0, 0]);
});

test('a prompt loses its MCP marker and its skill mentions, and keeps its attachments in place', () => {
  const skills = [{ name: 'pdf' }];
  const attached = marker('file:///a%20b.txt');
  // Of two MCP markers the last one wins. `/pdf` counts at the start and after a space, so twice,
  // while `a/pdf` is ordinary text.
  const text = `${formatMcpMarker('old')}/pdf read\n\n${attached}\n\na/pdf /pdf /other${formatMcpMarker('财务 db')}`;
  const { body, ...rest } = splitMessageMarkers(partsOf(text), skills);
  expect(rest).toEqual({
    mcp: '财务 db',
    skills: [skills[0], skills[0]],
    visibleText: '/pdf read\n\n\n\na/pdf /pdf /other',
    textToResend: `/pdf read\n\n${attached}\n\na/pdf /pdf /other`,
  });
  expect(textsOf(body)).toEqual([`read\n\n${attached}\n\na/pdf /other`]);
  // `%zz` cannot be percent-decoded; the marker then gives no name instead of an exception.
  expect(splitMessageMarkers(partsOf('<!--vl-mcp name="%zz"-->hi'), [])).toMatchObject({ mcp: undefined });
});

test('a file that is both a marker and a part shows once', () => {
  // The two spellings of `a.txt` differ in scheme, slashes and case and still count as one file,
  // so `m.1` goes.
  const parts = partsOf(marker('C:\\Work\\a.txt'), file('file:///c:/work/a.txt'), file('file:///c:/work/b.txt'));
  expect(withoutMarkedFiles(parts).map(({ id }) => id)).toEqual(['m.0', 'm.2']);
});

test('a sentence that an attached file has cut in two is whole again, and other texts stay apart', () => {
  const parts = partsOf(`Read ${marker('file:///a.txt')}`, file('file:///a.txt'), ' first.', 'Then go on.');
  expect(textsOf(withoutMarkedFiles(parts))).toEqual([`Read ${marker('file:///a.txt')} first.`, 'Then go on.']);
});

test.each([
  ['Answer to your question “ Keep it? ” ： yes\nall ', { question: 'Keep it?', answer: 'yes\nall' }],
  ['Answer to your question "Say "a"?": no', { question: 'Say "a"?', answer: 'no' }],
  [`Answer to your question "Keep it?": yes${marker('file:///a')}`, undefined],
  ['Answer to your question " ": yes', undefined],
])('the answer to a question in %j', (text, expected) => {
  const parts = partsOf(text);
  // Curly quotes and a full-width colon are accepted, and quotes may occur inside the question. An
  // attachment or a blank question makes it an ordinary prompt.
  expect(readQuestionAnswer(parts, splitMessageMarkers(parts, []).visibleText)).toEqual(expected);
});
