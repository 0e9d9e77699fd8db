import { expect, test } from 'vitest';
import { listToFlowchart } from './list-to-flowchart.ts';

const bullets = (count: number) => Array.from({ length: count }, (_, index) => `- ${index}`).join('\n');

test('a list becomes a chain, with quotes in the form that the renderer reads', () => {
  expect(listToFlowchart('- 点 "保存"\r\n2) C:\\a\n')).toBe(
    'flowchart TD\n  N0["点 #quot;保存#quot;"]\n  N1["C:\\a"]\n  N0 --> N1',
  );
});

test.each([
  ['A → B\nC -> D', ['A', 'B', 'C', 'D']],
  ['A --> B\nC ==> D', ['A', 'B', 'C', 'D']],
  ['A → B\nB → C', ['A', 'B', 'C']],
  ['收集\n↓\n设计\n| :\n开发', ['收集', '设计', '开发']],
  [bullets(24), bullets(24).replaceAll('- ', '').split('\n')],
])('the steps of %j', (text, steps) => {
  expect(Array.from(listToFlowchart(text).matchAll(/\["(.*)"\]/g), ([, step]) => step)).toEqual(steps);
});

test.each([' ', 'A → B → C\n', 'plain\nprose\n', bullets(25), 'Graph TD\nA --> B\nB --> C'])('%j stays', (text) => {
  expect(listToFlowchart(text)).toBe(text);
});
