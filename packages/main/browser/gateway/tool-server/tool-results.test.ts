/*
 * Checks how resultOf lays out answers as text: repeated names are dropped, long outlines can be
 * read on in parts, and long records keep their end. The tests go through linesOf, which also
 * holds each answer below 32 KiB.
 */
import { expect, test } from 'vitest';
import { resultOf } from './tool-results.ts';

function linesOf(answer: object, args: object = {}): string[] {
  const [entry] = resultOf(answer, { pageHandle: 'pg_1', ...args }).content;
  const text = entry?.type === 'text' ? entry.text : '';
  expect(Buffer.byteLength(text)).toBeLessThan(32 * 1024);
  return text.split('\n');
}

test('an outline follows the page handle as plain lines, without the texts that only repeat a name', () => {
  const text = ['link "Home" [ref=e_1_1]', '  StaticText "Home"', 'StaticText "1"', 'StaticText "1"'].join('\n');
  expect(linesOf({ matched: true, snapshot: { text } })).toEqual([
    '{"pageHandle":"pg_1","matched":true}',
    'link "Home" [ref=e_1_1]',
    'StaticText "1"',
    'StaticText "1"',
  ]);
});

test('a long outline can be read to its end in parts, which are numbered as in the host', () => {
  const rows = Array.from({ length: 1500 }, (_, at) => {
    // Each of these characters takes three bytes in UTF-8, so a limit that counted characters
    // would let too much through.
    const text = `"第 ${at} 行${'字'.repeat(10)}"`;
    return [`heading ${text}`, `  StaticText ${text}`];
  }).flat();
  const read: string[] = [];
  for (let fromLine = 1; fromLine > 0; ) {
    const [, ...lines] = linesOf({ text: rows.slice(fromLine - 1).join('\n') }, { fromLine });
    const next = Number(/fromLine (\d+)/.exec(lines.at(-1) ?? '')?.[1] ?? 0);
    // A hint that did not lead forward would keep this loop running for ever.
    expect(next === 0 || next > fromLine).toBe(true);
    read.push(...(next ? lines.slice(0, -1) : lines));
    fromLine = next;
  }
  expect(read).toEqual(rows.filter((row) => row.startsWith('heading')));
});

test('of a long record the latest entries are kept', () => {
  // About 400000 bytes in all, far above what one answer holds, so older entries have to go.
  const lines = linesOf({ entries: Array.from({ length: 200 }, (_, at) => ({ at, text: 'x'.repeat(2000) })) });
  expect(lines[1]).toMatch(/^\.\.\. \d+ older entries/);
  expect(lines.at(-1)).toContain('"at":199');
});
