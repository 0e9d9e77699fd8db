/*
 * Checks the pure rules behind the message views with small tables of input and expected output:
 * diffs, tool labels, token counts, reasoning blocks, file addresses and copied text. The cases
 * are mostly edge cases, so a changed expectation here means a change in what users see or copy.
 * The last test builds real elements and needs a DOM.
 */
import { FileCog, Plug, Sparkles, Wrench } from 'lucide-react';
import { expect, test } from 'vitest';
import { localPathOfAddress } from '../../shell/base/local-paths.ts';
import { fileUrlOfPart, toAppFileUrl } from '../model/file-addresses.ts';
import { splitThinkPrefix, stripThinkBlocks } from '../model/think-blocks.ts';
import { domToCopyText } from './copy-text.ts';
import { diffLinesOf } from './diff-lines.ts';
import { formatCost, formatTokenCount } from './token-badge.tsx';
import { formatToolInput, toolIconAndLabel } from './tool-labels.ts';

/**
 * Put before each line, so that the expected values read like a diff. A context line from a patch
 * keeps its own leading blank, which is why " x" is expected with two.
 */
const SIGNS = { add: '+', del: '-', ctx: ' ' };
/**
 * Each case overrides only the fields it is about. Without a `patch`, the two texts are compared.
 */
const entry = { path: 'a', deleted: false, additions: 0, deletions: 0, before: '', after: '', truncated: false };

// Several diffs can be equally short, and these cases fix which one is shown. For swapped lines,
// "-a" comes before "+a". In the patch, "--- a/f" stands before the first "@@" and stays context,
// while "--- note" after it is the removed line "-- note".
test.each([
  ['a changed line', { before: 'a\nb\nc', after: 'a\nx\nc' }, [' a', '-b', '+x', ' c']],
  ['an added line', { before: 'a\nc', after: 'a\nb\nc' }, [' a', '+b', ' c']],
  ['swapped lines, where the removal wins', { before: 'a\nb', after: 'b\na' }, ['-a', ' b', '+a']],
  [
    'a long insertion before lines that stay',
    { before: 'f {\n}\n\ng {\n}\n', after: `f {\n}\n\nh {\n${'x\n'.repeat(10)}}\n\ng {\n}\n` },
    [' f {', ' }', ' ', '+h {', ...Array(10).fill('+x'), '+}', '+', ' g {', ' }'],
  ],
  ['a new file', { after: 'a\nb\n' }, ['+a', '+b']],
  ['a deleted file', { before: 'a\n' }, ['-a']],
  ['a truncated entry', { truncated: true }, []],
  [
    'a patch whose changed lines look like file headers',
    { truncated: true, patch: '--- a/f\n+++ b/f\n@@ -1,2 +1,2 @@\n x\n--- note\n+++i\n' },
    [' --- a/f', ' +++ b/f', ' @@ -1,2 +1,2 @@', '  x', '--- note', '+++i'],
  ],
])('the diff lines of %s', (_name, fields, lines) => {
  expect(diffLinesOf({ ...entry, ...fields }).map(({ type, line }) => SIGNS[type] + line)).toEqual(lines);
});

test('the diff of two long texts has no more changed lines than necessary', () => {
  // Every seventh line is the same "}", and the inserted blocks contain one too, so there are many
  // tempting wrong matches.
  const before = Array.from({ length: 5000 }, (_, index) => `${index % 7 ? index : '}'}`);
  const inserted = ['{', ...Array(10).fill('new'), '}'];
  // A block of 12 lines goes in before every 40th line: 125 blocks, or 1500 added lines.
  const after = before.flatMap((line, index) => (index % 40 ? [line] : [...inserted, line]));
  const lines = diffLinesOf({ ...entry, before: before.join('\n'), after: after.join('\n') });
  // Leaving out one type must give back a whole text: without the additions the old one, without
  // the deletions the new one.
  const side = (left: string) => lines.flatMap(({ type, line }) => (type === left ? [] : [line]));
  expect([side('add'), side('del')]).toEqual([before, after]);
  // The new text only gains lines, so a single deletion would already be more than necessary.
  expect(lines.filter(({ type }) => type === 'del')).toEqual([]);
});

// A name in the input is trimmed and wins over the tool's own name. "skillful" shows that the
// prefix alone does not make a skill, and "mcp_" that an empty rest falls back to the given label
// but keeps the plug.
test.each([
  ['skill', { name: ' pdf ' }, 'pdf', Sparkles],
  ['skill', undefined, 'skill', Sparkles],
  ['skill:report', undefined, 'report', Sparkles],
  ['skillful', undefined, 'given', Wrench],
  ['mcp__github__create_issue', undefined, 'github / create_issue', Plug],
  ['MCP_files', undefined, 'files', Plug],
  ['mcp_', undefined, 'given', Plug],
  ['Edit', undefined, 'given', FileCog],
])('the label and icon of the tool %s with the input %j', (name, input, label, Icon) => {
  expect(toolIconAndLabel(name, 'given', input)).toEqual({ label, Icon });
});

// Only the whole name directly after `tools.` is replaced: a longer name and a longer object name
// both stay.
test('the code of an "execute" call shows other tools under their shown names', () => {
  const code = 'tools.halden_query(); tools.halden_query2(); mytools.halden_query()';
  expect(JSON.parse(formatToolInput('execute', { code })).code).toBe(
    'tools.velmor_query(); tools.halden_query2(); mytools.halden_query()',
  );
});

// The unit is chosen before rounding, so 999,999 becomes "1000k" and not "1M". A cost of zero
// shows nothing, just like a missing one.
test('token counts and costs', () => {
  expect([999, 1000, 1234, 999_999, 12_345_678].map(formatTokenCount)).toEqual(['999', '1k', '1.2k', '1000k', '12.3M']);
  expect([undefined, 0, 0.0042, 1.5].map(formatCost)).toEqual(['', '', '$0.0042', '$1.500']);
});

// Adjacent blocks are joined by a line break whatever the case of their tags, and an unclosed one
// runs to the end. A block after the answer has begun stays in the body.
test.each([
  [' <think>a</think>\n<THINK> b </THINK> answer', 'a\nb', 'answer'],
  ['<think>still going', 'still going', ''],
  ['answer <think>a</think>', '', 'answer <think>a</think>'],
])('the leading think blocks of %j', (text, thinking, body) => {
  expect(splitThinkPrefix(text)).toEqual({ thinking, body });
});

// An unfinished tag such as "<thi" is hidden as well, so it does not show up while a text is still
// arriving.
test.each([
  [' <think>a</think> answer', 'answer'],
  ['<think>still going', ''],
  ['<thi', ''],
  ['One.\n<think>\na\n</think>\nTwo.\n<think>\nb', 'One.\n\nTwo.'],
])('%j without the reasoning', (text, answer) => {
  expect(stripThinkBlocks(text)).toBe(answer);
});

// Inline code, a tag in the middle of a sentence and a fenced block must all come through
// unchanged, or parts of an answer about the tag would vanish.
test.each([
  'The opening tag is `<think>`. Everything after it counts.',
  'Models write <think>a</think> first, or only <think>.',
  'As in:\n```\n<think>\na\n```\nEverything after it counts.',
])('%j only mentions the tag', (text) => {
  expect(stripThinkBlocks(text)).toBe(text);
});

// "#", "%" and "?" have a meaning in addresses and would cut or change the path if left unencoded.
// The drive letter covers a path without a leading slash.
test.each(['/tmp/a#1 100%?.png', 'C:/Users/a b.png'])('the path %s survives the way through an address', (path) => {
  const url = fileUrlOfPart({ source: { path } });
  expect([localPathOfAddress(url), localPathOfAddress(toAppFileUrl(url))]).toEqual([path, path]);
});

// The first markup is split at runs of breaks, so only the order and separation of the lines
// count. The second is compared exactly: the break between the paragraphs is not doubled, and one
// is added before the `pre`, where the markup has none.
test('copied markup has one line break between its blocks', () => {
  const root = document.createElement('div');
  root.innerHTML = '<p>a<br>b</p>\n<ul>\n<li>c</li>\n<li>d <b>e</b></li></ul>';
  expect(domToCopyText(root).trimEnd().split(/\n+/)).toEqual(['a', 'b', 'c', 'd e']);
  root.innerHTML = '<p>a</p>\n<p>b</p><pre>c</pre>';
  expect(domToCopyText(root)).toBe('a\nb\nc');
});
