import { expect, it } from 'vitest';
import type { EditorPart } from './editor-parts.ts';
import { PromptQueue } from './prompt-queue.ts';

const text = (value: string) => ({ type: 'text', text: value }) as const;

/** A running session "a" with these prompts queued. Each send waits for `answer`. */
function queued(...prompts: string[]) {
  const sent: string[] = [];
  const editing: { id?: string } = {};
  let finish: (accepted: boolean | Promise<never>) => void = () => {};
  const queue = new PromptQueue({
    send([first]) {
      sent.push(first?.type === 'text' ? first.text : '');
      return new Promise((resolve) => (finish = resolve));
    },
    editedItemId: () => editing.id,
  });
  const show = (key: string, state: 'busy' | 'idle' | 'failed' | 'loading') =>
    queue.observe(key, { busy: state === 'busy', loading: state === 'loading', failed: state === 'failed' });
  show('a', 'busy');
  for (const prompt of prompts) queue.enqueue([text(prompt)]);
  return {
    queue,
    sent,
    editing,
    show,
    ids: queue.itemsOf('a').map(({ id }) => id),
    waiting: () => queue.itemsOf('a').map((item) => item.text),
    async answer(accepted: Parameters<typeof finish>[0]) {
      finish(accepted);
      await new Promise((resolve) => setTimeout(resolve));
    },
  };
}

it('sends one prompt after each run, also when a run ends before its request is answered', async () => {
  const { sent, show, answer, waiting } = queued('1', '2', '3');
  show('a', 'idle');
  await answer(true);
  expect(sent).toEqual(['1']);
  show('a', 'busy');
  show('a', 'idle');
  show('a', 'busy');
  show('a', 'idle');
  expect(sent).toEqual(['1', '2']);
  await answer(true);
  expect([sent, waiting()]).toEqual([['1', '2', '3'], []]);
});

it.each([
  ['refused', () => false],
  ['failed', () => Promise.reject(new Error('offline'))],
])('keeps every prompt in its place after a %s send, until the user sends again', async (_, result) => {
  const { sent, show, answer, waiting } = queued('1', '2', '3');
  show('a', 'idle');
  show('a', 'busy');
  await answer(result());
  show('a', 'idle');
  expect([sent, waiting()]).toEqual([['1'], ['1', '2', '3']]);
  show('a', 'busy');
  show('a', 'idle');
  expect(sent).toEqual(['1', '1']);
});

it('sends nothing after a stop, but after the next run; a stop without a run holds nothing back', () => {
  const { queue, sent, show } = queued('1');
  queue.suppressAutoSend();
  show('a', 'idle');
  queue.resumeAutoSend();
  expect(sent).toEqual([]);
  queue.suppressAutoSend();
  show('a', 'busy');
  show('a', 'idle');
  expect(sent).toEqual(['1']);
});

it('sends nothing after a failed run, also when the user has edited the prompt, but after the next one', () => {
  const { queue, sent, show, ids } = queued('1');
  show('a', 'failed');
  queue.edit(ids[0] ?? '', 'one');
  queue.resumeAutoSend();
  expect(sent).toEqual([]);
  show('a', 'busy');
  show('a', 'idle');
  expect(sent).toEqual(['one']);
});

it('takes neither a switch nor a reload for the end of a run, and notices one that ended unseen', () => {
  const { queue, sent, show } = queued('of a');
  show('a', 'loading');
  show('b', 'busy');
  queue.enqueue([text('of b')]);
  queue.suppressAutoSend();
  show('b', 'idle');
  show('a', 'busy');
  show('b', 'idle');
  show('a', 'loading');
  expect(sent).toEqual([]);
  show('a', 'idle');
  expect(sent).toEqual(['of a']);
});

it('goes on after a run that has begun and ended while another session was shown', async () => {
  const { sent, show, answer } = queued('1', '2');
  show('a', 'idle');
  show('b', 'idle');
  await answer(true);
  expect(sent).toEqual(['1']);
  show('a', 'idle');
  expect(sent).toEqual(['1', '2']);
});

it('waits for the edit of the first prompt, and sends what it left', () => {
  const { queue, sent, show, editing, ids } = queued('1', '2');
  editing.id = ids[0];
  show('a', 'idle');
  queue.edit(ids[0] ?? '', 'one');
  expect(sent).toEqual([]);
  editing.id = undefined;
  queue.resumeAutoSend();
  expect(sent).toEqual(['one']);
});

it('names a prompt without text by its chips, and keeps the chips during an edit and a move', () => {
  const { queue, waiting } = queued('   ');
  const file: EditorPart = { type: 'file', path: '/w/a/b.md' };
  const mcp: EditorPart = { type: 'mcp', name: 'db' };
  queue.enqueue([text('read '), file, text(' now'), mcp]);
  queue.enqueue([file, { type: 'directory', path: 'C:\\docs\\' }, { type: 'agent', name: 'plan' }]);
  queue.edit(queue.itemsOf('a')[0]?.id ?? '', 'skim');
  queue.reorder(0, 1);
  expect(waiting()).toEqual(['@b.md docs @plan', 'skim']);
  expect(queue.itemsOf('a')[1]?.editorParts).toEqual([text('skim'), file, mcp]);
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
  queue.enqueue(prompt.split(/(@\w)/).filter(Boolean).map(partOf));
  queue.edit(queue.itemsOf('a')[0]?.id ?? '', edited);
  const parts = queue
    .itemsOf('a')[0]
    ?.editorParts.map((part) => ('path' in part ? part.path : part.type === 'text' && part.text));
  expect(parts?.join('')).toBe(sent);
});
