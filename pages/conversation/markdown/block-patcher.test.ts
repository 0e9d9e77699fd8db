/*
 * Each write must leave exactly the joined HTML in the root, whatever the patcher reused.
 */
import { expect, test } from 'vitest';
import { pieceHtml } from '../model/html-pieces.ts';
import { BlockPatcher } from './block-patcher.ts';

test('a piece keeps its element while the block grows, and its content when the block is replaced', () => {
  const root = document.createElement('div');
  const patcher = new BlockPatcher(root);
  const write = (tag: string, ...pieces: string[]) => {
    const htmls = [`<${tag}>${pieces.map(pieceHtml).join('')}</${tag}>`, '<p>after</p>'];
    patcher.write(htmls);
    expect(root.innerHTML).toBe(htmls.join(''));
  };
  // The last piece grows, then another is added; `toBe` demands the same element, not an equal
  // one.
  write('pre', '<b>one</b>', 'tw');
  const first = root.querySelector('b');
  write('pre', '<b>one</b>', 'two');
  write('pre', '<b>one</b>', 'two', 'three');
  expect(root.querySelector('b')).toBe(first);
  // Another tag rules out patching in place.
  write('div', '<b>one</b>', 'two', 'three!');
});
