/*
 * Checks which accessibility nodes `outlineOf` writes, how deep it indents them, which get
 * references, and where it cuts a long page. The trees are flat lists built by hand, linked
 * through `childIds` as the outline reads them.
 */
import { expect, test } from 'vitest';
import { type AxNode, outlineOf } from './accessibility-outline.ts';

function node(nodeId: string, role: string, name = '', more: Partial<AxNode> = {}): AxNode {
  return { nodeId, role: { value: role }, name: { value: name }, backendDOMNodeId: 7, ...more };
}

// The root names itself as a child, so no node is without a parent and the walk falls back to the
// order of the list. The ignored button has no line but still counts as a level, which puts its
// heading at depth 2, four spaces in.
test('writes what has a meaning, and gives references to the controls', () => {
  const properties = ['focusable', 'required', 'checked'].map((name) => ({ name, value: { value: true } }));
  const { snapshot, references } = outlineOf(
    [
      node('root', 'RootWebArea', ' Shop ', { childIds: ['ignored', 'box', 'missing', 'root'] }),
      node('ignored', 'button', 'Hidden', { ignored: true, childIds: ['heading'] }),
      node('box', 'generic', 'Box', { childIds: ['field', 'text'] }),
      node('heading', 'heading'),
      node('field', 'textbox', 'Say "hi"', { value: { value: 5 }, description: { value: 'Hint' }, properties }),
      node('text', 'StaticText', 'Two words', { childIds: ['line'] }),
      node('line', 'InlineTextBox', 'Two words'),
    ],
    3,
  );
  expect(snapshot.text.split('\n')).toEqual([
    'RootWebArea "Shop"',
    '    heading',
    '    textbox "Say \\"hi\\"" value="5" description="Hint" (required=true, checked=true) [ref=e_3_1]',
    '    StaticText "Two words"',
  ]);
  expect([...references]).toEqual([
    ['e_3_1', { backendNodeId: 7, role: 'textbox', name: 'Say "hi"', snapshotVersion: 3 }],
  ]);
  expect(outlineOf([], 1).snapshot).toMatchObject({ text: '(page has no accessible content)', truncated: false });
});

// A row is a box and its text, so 999 rows and the root make 1999 nodes, just within the limit of
// 2000. In the last case a line takes 1018 characters with its line break: 78 lines come to
// 79,404, and the 79th would pass 80,000.
test.each([
  { rows: 999, length: 1, truncated: false },
  { rows: 3000, length: 1, truncated: true },
  { rows: 100, length: 1000, truncated: true },
])('a page of $rows texts of $length characters keeps its beginning', ({ rows, length, truncated }) => {
  const ids = Array.from({ length: rows }, (_, at) => String(at));
  // Level by level, as the engine lists them.
  const { snapshot } = outlineOf(
    [
      node('root', 'generic', '', { childIds: ids }),
      ...ids.map((id) => node(id, 'generic', '', { childIds: [`text${id}`] })),
      ...ids.map((id) => node(`text${id}`, 'StaticText', id.padEnd(length, 'x'))),
    ],
    1,
  );
  expect(snapshot.text).toMatch(/^ {4}StaticText "0/);
  expect(snapshot.text.length).toBeLessThan(80_100);
  const next = Number(
    /\n\.\.\. the page goes on: call snapshot with fromLine (\d+) \.\.\.$/.exec(snapshot.text)?.[1] ?? 0,
  );
  // The closing note stands in place of the first line left out, so the number it names equals its
  // own position.
  expect([snapshot.truncated, next]).toEqual([truncated, truncated ? snapshot.text.split('\n').length : 0]);
});
