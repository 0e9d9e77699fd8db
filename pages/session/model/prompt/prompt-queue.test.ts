/*
 * Runs PromptQueue against the page's storage. Some tests fill that storage or a queue and then
 * build a new queue from readQueues, as a page does when it starts again. The others edit or
 * reorder prompts and check that files and other chips keep their place among the words.
 */
import { beforeEach, expect, it } from 'vitest';
import { claimUnsentTexts, readUnsentText, writeUnsentText } from '../../../shell/host/unsent-texts.ts';
import type { EditorPart } from './editor-parts.ts';
import { PromptQueue, readQueues } from './prompt-queue.ts';

const text = (value: string) => ({ type: 'text', text: value }) as const;

// readQueues loads whatever is stored, so prompts left by one test would turn up in the next.
beforeEach(() => localStorage.clear());

function queued(...prompts: string[]) {
  const queue = new PromptQueue(readQueues(), 'a');
  for (const prompt of prompts) queue.enqueue([text(prompt)]);
  return { queue, waiting: () => queue.items.map((item) => item.text) };
}

it('reads what the last versions have stored: the prompts, an open edit, and whether one was refused', () => {
  claimUnsentTexts('user');
  const choices = { agent: 'plan', model: { provider: 'p', model: 'p/m', displayName: 'M' } };
  const item = (id: string) => ({ id, text: id, editorParts: [text(id)], createdAt: 1, choices });
  const run = { busy: false, due: false, suppressed: false, held: false };
  // Only held is read back from run: it marks q-1, the first prompt, as refused and leaves q-2 as
  // it is.
  writeUnsentText('queue.a', { items: [item('q-1'), item('q-2')], run: { ...run, busy: true, held: true } });
  writeUnsentText('queue.b', { items: [item('q-3')], run });
  writeUnsentText('queue-edit.b', { itemId: 'q-3', text: 'Changed' });
  const lists = readQueues();
  expect(new PromptQueue(lists, 'a').items).toEqual([{ ...item('q-1'), refused: 'refused' }, item('q-2')]);
  expect(new PromptQueue(lists, 'b').items).toEqual([{ ...item('q-3'), edited: 'Changed' }]);
  expect(readUnsentText('queue-edit.b')).toBeUndefined();
  // The earlier entry is gone by now, so the edit can only come from the prompt itself, where the
  // first read stored it.
  expect(new PromptQueue(readQueues(), 'b').items, 'the next start').toEqual([{ ...item('q-3'), edited: 'Changed' }]);
});

it('holds a prompt that was being sent when the page was closed', () => {
  claimUnsentTexts('user');
  const { queue } = queued('1', '2');
  // This post never settles, so the prompt stays in sending. sendOne stores that state before it
  // waits, and the stored copy has refused in place of sending.
  void queue.sendOne(queue.items[0]?.id ?? '', () => new Promise(() => {}));
  expect(new PromptQueue(readQueues(), 'a').items).toMatchObject([{ text: '1', refused: 'refused' }, { text: '2' }]);
});

it('names a prompt without text by its chips, and keeps the chips during an edit and a move', () => {
  // Blank text without chips or attachments is not queued, so items[0] below is the prompt that
  // starts with "read ".
  const { queue, waiting } = queued('   ');
  const file: EditorPart = { type: 'file', path: '/w/a/b.md' };
  const mcp: EditorPart = { type: 'mcp', name: 'db' };
  queue.enqueue([text('read '), file, text(' now'), mcp]);
  queue.enqueue([file, { type: 'directory', path: 'C:\\docs\\' }, { type: 'agent', name: 'plan' }]);
  queue.edit(queue.items[0]?.id ?? '', 'skim');
  queue.reorder(0, 1);
  expect(waiting()).toEqual(['@b.md docs @plan', 'skim']);
  expect(queue.items[1]?.editorParts).toEqual([text('skim'), file, mcp]);
});

const MOVE = 'Move the hooks of @a to @b and leave @c alone';

it.each([
  [MOVE, 'Move the hooks of   to   and leave   alone!', 'Move the hooks of @a to @b and leave @c alone!'],
  [MOVE, 'Please move the hooks in to and leave alone', 'Please move the hooks in @a to @b and leave @c alone'],
  [MOVE, 'Move the hooks of   to', 'Move the hooks of @a to @b @c'],
  [MOVE, 'Copy', 'Copy@a@b@c'],
  ['@a copies @b and @c', 'I think copies   and, but why?', 'I think @a copies @b and @c, but why?'],
])('a file in "%s" stays between its words when the text becomes "%s"', (prompt, edited, sent) => {
  const { queue } = queued();
  const partOf = (piece: string): EditorPart => (piece.startsWith('@') ? { type: 'file', path: piece } : text(piece));
  // The capturing group keeps the @ pieces in the split, and the filter drops the empty piece
  // before a prompt that starts with one.
  queue.enqueue(prompt.split(/(@\w)/).filter(Boolean).map(partOf));
  queue.edit(queue.items[0]?.id ?? '', edited);
  const parts = queue.items[0]?.editorParts.map((part) =>
    'path' in part ? part.path : part.type === 'text' && part.text,
  );
  expect(parts?.join('')).toBe(sent);
});
