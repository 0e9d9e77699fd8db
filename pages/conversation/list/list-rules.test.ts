/*
 * Pins down the rules by which the conversation list groups messages into turns, keeps items in
 * stable blocks and finds search hits. Expected keys, block ids and text offsets are written out,
 * so a change to any of these schemes shows up here.
 */
import { formatAttachmentMarker } from '@velmor/shared/attachment-marker';
import { formatMcpMarker } from '@velmor/shared/mcp-marker';
import { expect, test } from 'vitest';
import { message, reasoning, tool } from '../testing/sample-messages.ts';
import { BLOCK_SIZE, BlockLayout } from './block-layout.ts';
import { groupMessageItems } from './message-groups.ts';
import { findMatches } from './message-search.ts';

const messages = (['assistant', 'assistant', 'user', 'assistant', 'system', 'assistant'] as const).map((role, index) =>
  message(role, `m${index}`, []),
);

// The question for m1 follows the whole turn of m0 and m1, whose key comes from its first message.
// The system message m4 separates m3 from m5.
test.each([
  ['after the turn that asked', { messageID: 'm1' }, 'a:m0 q:ask m2 a:m3 m4 a:m5'],
  ['last when its message is unknown', { messageID: 'gone' }, 'a:m0 m2 a:m3 m4 a:m5 q:ask'],
  ['last without a tool call', undefined, 'a:m0 m2 a:m3 m4 a:m5 q:ask'],
])('assistant messages form turns, and a question stands %s', (_name, tool, keys) => {
  const items = groupMessageItems(messages, { id: 'ask', sessionID: '', questions: [], tool });
  expect(items.map(({ key }) => key).join(' ')).toBe(keys);
});

test('a turn keeps its key when its beginning is loaded after its end', () => {
  const turn = ['a1', 'a2', 'a3'].map((id) => message('assistant', id, [], { parentID: 'u' }));
  const keysOf = (list: typeof turn) => groupMessageItems(list).map(({ key }) => key);
  expect(keysOf(turn.slice(1))).toEqual(['a:u']);
  expect(keysOf([message('user', 'u', []), ...turn])).toEqual(['u', 'a:u']);
  // The system message splits the turn. The second part cannot reuse a:u, since keys must differ
  // within a list, so it takes the id of its own first message.
  expect(keysOf([...turn.slice(0, 2), message('system', 's', []), ...turn.slice(2)])).toEqual(['a:u', 's', 'a:a3']);
});

test('an answer stays a turn of its own when the prompt after it is deleted', () => {
  const answers = ['u1', 'u1', 'u2'].map((parentID, index) => message('assistant', `a${index}`, [], { parentID }));
  // Without a parent, the notice joins the turn before it.
  const notice = message('assistant', 'stopped', []);
  expect(groupMessageItems([...answers, notice])).toMatchObject([
    { key: 'a:u1', messages: answers.slice(0, 2) },
    { key: 'a:u2', messages: [answers[2], notice] },
  ]);
});

test('earlier items get blocks below the others, as if the list had begun with them', () => {
  const items = Array.from({ length: BLOCK_SIZE * 2 + 4 }, (_, index) => ({ key: `k${index}` }));
  // The layout starts with the last 2 of 20 items, which get block 0. The 18 earlier ones fill
  // blocks from the end backwards, so the remainder of 2 lands in the first block, -3, and block 0
  // is not topped up.
  const layout = new BlockLayout(items.slice(-2));
  const blocks = layout.arrange(items);
  expect(blocks.map(({ id, items }) => [id, items.length])).toEqual([
    [-3, 2],
    [-2, BLOCK_SIZE],
    [-1, BLOCK_SIZE],
    [0, 2],
  ]);
  expect([layout.firstId, layout.isInitial('k0'), layout.isInitial('new')]).toEqual([-3, true, false]);
});

test('items stay in their blocks while others are deleted, appended and moved', () => {
  const items = Array.from({ length: BLOCK_SIZE * 2 + 1 }, (_, index) => ({ key: `k${index}` }));
  const layout = new BlockLayout(items);
  // All calls share one layout, which remembers each item's block. The order of the steps below
  // therefore matters.
  const sizes = (list: typeof items) => layout.arrange(list).map(({ id, items }) => [id, items.length]);
  expect(sizes(items)).toEqual([
    [0, 1],
    [1, BLOCK_SIZE],
    [2, BLOCK_SIZE],
  ]);

  // Removing k1 leaves a gap in block 1 that nothing fills. Block 2 is full, so the new item opens
  // block 3.
  const changed = [...items.toSpliced(1, 1), { key: 'new' }];
  expect(sizes(changed)).toEqual([
    [0, 1],
    [1, BLOCK_SIZE - 1],
    [2, BLOCK_SIZE],
    [3, 1],
  ]);

  // At its new place, k2 cannot return to block 1, because that block has already been passed. It
  // joins block 3, which has room.
  const moved = [...changed.toSpliced(1, 1), { key: 'k2' }];
  expect(sizes(moved)).toEqual([
    [0, 1],
    [1, BLOCK_SIZE - 2],
    [2, BLOCK_SIZE],
    [3, 2],
  ]);
});

test('the search finds what the conversation shows, each hit with the text that shows it and the anchor of its turn', () => {
  const file = formatAttachmentMarker({ path: 'file:///aa.txt', filename: 'aa.txt', mime: 'text/plain' });
  // Much of the text here must give no hit: markers, the skill name, the synthetic part, thinking
  // inside the answer, the link target, the fence language and the svg source.
  const messages = [
    message('user', 'u1', [
      `aAa${formatMcpMarker('aa')} ${file}/aa-skill -aa`,
      { type: 'text', text: 'aa', synthetic: true },
    ]),
    message('assistant', 'a1', [reasoning('-'), reasoning('aa'), tool('read')]),
    message('assistant', 'a2', ['<THINK>aa\n</think>-aa [x](aa) `aa`\n```aa\naa\n```\n```svg\naa\n```\n<think>\naa']),
    message('user', 'u2', ['Answer to your question “aa?”: aa']),
  ];
  const hits = findMatches(messages, 'Aa', [{ name: 'aa-skill' }]);
  // Offsets count in the text after removals. The first prompt becomes "aAa", two spaces and
  // "-aa", so hits are at 0, 1 and 6, overlapping ones included. Adjacent reasoning parts are
  // searched as one text under the first part's id, and hits in a2 carry the anchor a1 because
  // both messages form one turn.
  expect(hits.map(({ partId, offset, anchorId }) => [partId, offset, anchorId])).toEqual([
    ['u1.0', 0, 'u1'],
    ['u1.0', 1, 'u1'],
    ['u1.0', 6, 'u1'],
    ['a1.0', 1, 'a1'],
    ['a2.0', 1, 'a1'],
    ['a2.0', 13, 'a1'],
    ['a2.0', 23, 'a1'],
    ['u2.0', 0, 'u2'],
    ['u2.0', 4, 'u2'],
  ]);
  // A query of blanks finds nothing, even where the text contains a blank.
  expect(findMatches([message('user', 'u', ['a b'])], ' ')).toEqual([]);
});
