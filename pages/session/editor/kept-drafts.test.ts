import { expect, test, vi } from 'vitest';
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
  path.give('/work/notes.txt');
  expect(await attaching).toBe(1);
  expect(shown.root.textContent).toMatch(/^See .*notes\.txt/);
});
