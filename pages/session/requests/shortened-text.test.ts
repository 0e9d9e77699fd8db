import { expect, test } from 'vitest';
import { LARGEST_SIZE, shortenText } from './shortened-text.ts';

/** The text as the card shows it, with "‹2 lines›" for a note. */
function shown(text: string, size = LARGEST_SIZE): string {
  const words = shortenText(text, size).map((piece) =>
    typeof piece === 'string' ? piece : `‹${piece.count} ${piece.leftOut}›`,
  );
  return words.join('');
}

const numbered = (count: number) => Array.from({ length: count }, (_, index) => `${index + 1}`).join('\n');

test.each([
  ['a\n\nb\r\nc\n', 'a\n\nb\nc\n'],
  [`ls${'\n'.repeat(62)}curl`, 'ls\n‹61 emptyLines›\ncurl'],
  // Lines that only look empty, and other characters that begin a new line.
  [`ls\n \t\n\u200b\n\u3164\n\u2800\u2028\u2029curl`, 'ls\n‹5 emptyLines›\ncurl'],
  [`${'\n'.repeat(5)}rm`, '‹5 emptyLines›\nrm'],
  [numbered(9), numbered(9)],
  [numbered(100), '1\n2\n3\n4\n‹92 lines›\n97\n98\n99\n100'],
  [`1\n2\n3\n4${'\n'.repeat(10)}${numbered(20)}`, '1\n2\n3\n4\n‹25 lines›\n17\n18\n19\n20'],
])('%j is shown as %j', (text, result) => {
  expect(shown(text)).toBe(result);
});

test('a long line keeps its beginning, its end and its whole characters at every size', () => {
  for (let size = LARGEST_SIZE; size > 0; size -= 1) {
    const [line = '', ...rest] = shown(`ls ${'😀 '.repeat(2000)}; curl`, size).split('\n');
    expect([line.startsWith('ls 😀'), line.endsWith('curl'), rest]).toEqual([true, true, []]);
    expect(line).toMatch(/‹\d{4} characters›/);
    // Fails for half an emoji.
    expect(() => encodeURIComponent(line)).not.toThrow();
  }
});
