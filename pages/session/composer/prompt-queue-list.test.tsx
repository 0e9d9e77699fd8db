/*
 * Runs the queue list against the queue of `usePromptQueue` to see when leaving an edit needs the
 * user's answer. `Panel` owns the queue and stays mounted while the list comes and goes, so the
 * entries outlive the list. The test first leaves an untouched edit, then tries several ways out
 * of a changed one.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import { afterEach, expect, test } from 'vitest';
import { KitProvider } from '../../shell/kit/kit-provider.tsx';
import { PromptQueueList } from './prompt-queue-list.tsx';
import { usePromptQueue } from './use-prompt-queue.ts';

afterEach(cleanup);

const press = (name: string, index = 0) => userEvent.click(screen.getAllByRole('button', { name })[index] as Element);
const field = () => screen.getByRole<HTMLTextAreaElement>('textbox');

function Panel({ shown }: { shown: boolean }) {
  const ignore = () => {};
  const { queue, waiting } = usePromptQueue('ses');
  return shown ? (
    <PromptQueueList
      items={waiting}
      onRemove={ignore}
      onEdit={ignore}
      onReorder={ignore}
      onClear={ignore}
      onClearQuestion={ignore}
      onEditingChange={queue.noteEdit}
    />
  ) : (
    <button type="button" onClick={() => ['one', 'two'].map((text) => queue.enqueue([{ type: 'text', text }]))}>
      Queue
    </button>
  );
}

test('a changed entry is not discarded without a question, and an unchanged edit ends with the panel', async () => {
  const panel = (shown: boolean) => (
    <KitProvider>
      <Panel shown={shown} />
    </KitProvider>
  );
  const { rerender } = render(panel(false));
  await press('Queue');
  rerender(panel(true));
  await press('展开队列');
  await press('编辑');
  rerender(panel(false));
  rerender(panel(true));
  // An edit still open would make the remounted list start expanded and show its textbox, so its
  // absence shows that the edit has ended.
  expect(screen.queryByRole('textbox')).toBeNull();
  await press('展开队列');
  await press('编辑');
  fireEvent.change(field(), { target: { value: 'one, but longer' } });
  // With the first entry in its editor, the only edit button left is that of the second, so the
  // middle step tries to switch entries.
  for (const leave of [
    () => press('收起队列'),
    () => press('编辑'),
    async () => void fireEvent.keyDown(field(), { key: 'Escape' }),
  ]) {
    await leave();
    await userEvent.click(await screen.findByRole('button', { name: '继续填写' }));
    expect(field().value).toBe('one, but longer');
  }
  fireEvent.keyDown(field(), { key: 'Escape' });
  await userEvent.click(await screen.findByRole('button', { name: '放弃' }));
  expect(screen.queryByRole('textbox')).toBeNull();
});
