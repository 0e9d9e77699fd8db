/*
 * Checks that a draft follows its text between fields, which workspace a new task belongs to, and
 * how often typing reaches storage. The tests drive `KeptDrafts` with real `EditorField` objects.
 * The second is one long sequence: each expectation builds on the text, selection and workspace
 * left by the steps before it.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { claimUnsentTexts, readUnsentText } from '../../shell/host/unsent-texts.ts';
import { lateAnswer } from '../../shell/testing/test-host.ts';
import { EditorField } from './editor-field.ts';
import { createEditorHandle } from './editor-handle.ts';
import { KeptDrafts } from './kept-drafts.ts';

test('a file that is attached slowly is added to its draft, also when the user has left and come back', async () => {
  const path = lateAnswer();
  vi.stubGlobal('hostBridge', { getFilePath: path.handler });
  const newField = () => new EditorField(document.body.appendChild(document.createElement('div')), () => {});
  const [left, shown, drafts] = [newField(), newField(), new KeptDrafts()];
  left.replaceAll('See ');
  const attaching = createEditorHandle(left, undefined).insertFileBlocks([new File(['1'], 'notes.txt')]);

  drafts.keep('a', left);
  expect(left.current.root.parentNode, 'what else the draft keeps in memory').toBeNull();
  left.root.remove();
  drafts.restore('a', shown);
  // The path arrives only after `keep` and `restore` have moved the content twice, so the chip has
  // to find the field that holds the draft now.
  path.give('/work/notes.txt');
  expect(await attaching).toBe(1);
  expect(shown.root.textContent).toMatch(/^See .*notes\.txt/);
});

test('a new task belongs to the selected workspace again once its text is deleted, and an undo brings back both', () => {
  const drafts = new KeptDrafts();
  const field: EditorField = new EditorField(document.body.appendChild(document.createElement('div')), () =>
    drafts.noteChange(null, field),
  );
  const workspace = () => drafts.task.getState().workspaceId;
  const undo = () => {
    field.step('undo');
    drafts.noteUndo(null, field);
    return [field.root.textContent, workspace()];
  };
  drafts.restore(null, field);
  drafts.show(null, field);
  drafts.noteSelection('a', null);
  field.replaceAll('/fo');
  // The field has text, so this selection only sets `heldByText`; the task stays with "a" until
  // that text is deleted.
  drafts.noteSelection('b', null);
  field.replaceAll('For a');
  expect(workspace(), 'after a suggestion has replaced what was typed for it').toBe('a');
  field.replaceAll();
  expect(workspace()).toBe('b');
  field.replaceAll('For b');
  expect([undo(), undo()]).toEqual([
    ['', 'b'],
    ['For a', 'a'],
  ]);

  field.replaceAll();
  // Choosing clears `heldByText`, so emptying the field below does not fall back to "b", which is
  // still selected.
  drafts.chooseWorkspace('c');
  field.replaceAll('x');
  field.replaceAll();
  expect(workspace(), 'a workspace that the user has chosen since').toBe('c');

  // Replaces everything as typing over a full selection would: the field is never empty in
  // between, so `noteChange` has to rely on `takeOverwriting`.
  const overwrite = (text: string) => {
    getSelection()?.selectAllChildren(field.root);
    field.noteWriting();
    field.replaceAll(text);
  };
  field.replaceAll('For c');
  drafts.noteSelection('a', null);
  overwrite('For a');
  expect(workspace()).toBe('a');
  drafts.pickWorkspace('c');
  drafts.noteSelection('b', null);
  overwrite('For c');
  expect(workspace(), 'a workspace that the user has picked for the text').toBe('c');
});

test('a draft is stored after a pause, and about once a second while the user types without one', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  claimUnsentTexts('13800138000');
  const store = vi.spyOn(Storage.prototype, 'setItem');
  onTestFinished(() => store.mockRestore());
  const drafts = new KeptDrafts();
  const field = new EditorField(document.createElement('div'), () => drafts.noteChange('a', field));
  for (let key = 1; key <= 50; key += 1) {
    // Each append makes a text node of its own, and storing writes one entry per node, so the
    // stored length counts the keys.
    field.root.append('x');
    drafts.noteChange('a', field);
    vi.advanceTimersByTime(100);
    const stored = readUnsentText('draft.a');
    // Keys 1 to 10 fall at 0 to 900 ms and each restarts the timer, but the limit of 1000 ms
    // forces a store after key 10. At key 19 the stored length is still 10, which is above 7.
    // Fifty keys thus give five stores.
    expect(Array.isArray(stored) ? stored.length : 0).toBeGreaterThan(key - 12);
  }
  expect(store.mock.calls.length).toBeLessThanOrEqual(5);
  vi.advanceTimersByTime(300);
  expect(readUnsentText('draft.a')).toHaveLength(50);
});
