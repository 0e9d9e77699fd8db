/*
 * Checks which texts listToFlowchart turns into a chain of nodes and which it gives back. The
 * cases fall into two groups: texts meant as a diagram, where the second argument is left out, and
 * texts without that hint, where false demands clearer evidence of steps. Most positive cases
 * compare only the node labels, and the first also fixes the whole output.
 */
import { expect, test } from 'vitest';
import { listToFlowchart } from './list-to-flowchart.ts';

/**
 * Makes lists around the limit of 24 steps: 24 still become a chart, 25 stay text.
 */
const bullets = (count: number) => Array.from({ length: count }, (_, index) => `- ${index}`).join('\n');

test('a list becomes a chain, with quotes in the form that the renderer reads', () => {
  // The carriage return and both kinds of list marker disappear, and the single backslash stays as
  // it is.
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
  // Only the node lines hold a label in brackets, so the lines with the links add nothing here.
  expect(Array.from(listToFlowchart(text).matchAll(/\["(.*)"\]/g), ([, step]) => step)).toEqual(steps);
});

/** The first lines of the diagram library's own examples. */
const SOURCE_STARTS =
  `C4Context|C4Container|C4Component|C4Dynamic|C4Deployment|architecture-beta|block|block-beta|cynefin-beta
  eventmodeling|gitGraph|gitGraph TB:|info|ishikawa-beta|kanban|packet|packet-beta|radar-beta|railroad-beta
  railroad-ebnf-beta|requirementDiagram|sankey-beta|stateDiagram-v2|swimlane-beta|treemap-beta|treeView-beta|venn-beta
  wardley-beta|xychart-beta|xychart horizontal|---\ntitle: Grades\n---\nradar-beta|%%{init: {}}%%\nflowchart LR`.split(
    /\||\n {2}/,
  );

test.each(SOURCE_STARTS)('the source that begins with %j stays', (start) => {
  // The two lines with arrows would make this a list of steps if its beginning were not recognised
  // as diagram source.
  const source = `${start}\n  y-axis "Revenue" 4000 --> 11000\n  A --> B`;
  expect(listToFlowchart(source)).toBe(source);
});

test('a step may begin with a word that also names a kind of diagram', () => {
  // "info" and "block" count as diagram source only when alone on their line. Here the arrows
  // split the lines into four steps, the last being N3.
  expect(listToFlowchart('info → plan\nblock → end')).toContain('N3["end"]');
});

/** Fences without a language word, from documents of packages and from answers. */
test.each([
  '┌───┐\n│ A │\n└───┘\n  ↓\n┌───┐\n│ B │\n└───┘',
  '+---+     +---+\n| A | --> | B |\n+---+     +---+',
  'client\n  |\n  v\nserver',
  'src/\n├── a.ts → entry\n└── b.ts → rules',
  'src/\n  a.ts → entry\n  b.ts → rules',
  'bright cyan    bright yellow\n|              |\n▼              ▼\nmy-cool-module deprecated',
  'resolve ➝ parsed-resolve\n  ➝ relative      (the target)',
  '{a,b,c}       => a b c\n{a,b,c}{1,2}  => a1 a2',
  '➜ npm test\n12 passed',
  'old.ts → new.ts\na.ts → b.ts',
  '- Page URL: https://example.com/\n- 2 tools available',
  '- name: web\n- name: db',
  '- Root start\n  - Child start\n- Root end',
])('%j is no list of steps', (text) => {
  // In "old.ts → new.ts" and "a.ts → b.ts" the second line does not begin where the first ended,
  // so they are no chain. Meant as a diagram, the same lines would give four steps.
  expect(listToFlowchart(text, false)).toBe(text);
});

test.each([
  ['- 登录\n- 下单', ['登录', '下单']],
  ['收集\n  ↓\n设计 → 评审\n  ↓\n开发', ['收集', '设计', '评审', '开发']],
  ['登录\n→ 选择商品\n→ 支付', ['登录', '选择商品', '支付']],
  ['A → B\nB → C', ['A', 'B', 'C']],
])('%j shows its steps even without a language word', (text, steps) => {
  // A line that begins with an arrow continues the line before it, and a line with only an arrow
  // joins its neighbours.
  expect(Array.from(listToFlowchart(text, false).matchAll(/\["(.*)"\]/g), ([, step]) => step)).toEqual(steps);
});

test.each([' ', 'A → B → C\n', 'plain\nprose\n', bullets(25), 'Graph TD\nA --> B\nB --> C'])('%j stays', (text) => {
  // The blank and the trailing line breaks must survive, which shows that rejected text comes back
  // untrimmed.
  expect(listToFlowchart(text)).toBe(text);
});
