import { act, renderHook } from '@testing-library/react';
import type { DragEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { lateAnswer } from '../../shell/testing/test-host.ts';
import { EditorField } from '../editor/editor-field.ts';
import { createEditorHandle, type MentionEditorHandle } from '../editor/editor-handle.ts';
import { KeptDrafts } from '../editor/kept-drafts.ts';
import { useAttachments } from './use-attachments.ts';

test('a dropped folder gets to its place, also when the user leaves, comes back and writes on before its path is known', async () => {
  const path = lateAnswer();
  vi.stubGlobal('hostBridge', { getFilePath: path.handler });
  const newField = () => new EditorField(document.body.appendChild(document.createElement('div')), () => {});
  const [left, shown, drafts] = [newField(), newField(), new KeptDrafts()];
  left.replaceAll('See now');
  document.caretPositionFromPoint = () =>
    ({ offsetNode: left.root.firstChild, offset: 'See '.length }) as unknown as CaretPosition;
  const editor: { current: MentionEditorHandle | null } = { current: createEditorHandle(left, undefined) };
  const { result } = renderHook(() => useAttachments(editor, false, () => {}));

  const folder = { getAsFile: () => new File([], 'reports'), webkitGetAsEntry: () => ({ isDirectory: true }) };
  const drop = { preventDefault() {}, dataTransfer: { types: ['Files'], items: [folder] }, clientX: 1, clientY: 2 };
  act(() => result.current.dropHandlers.onDrop(drop as unknown as DragEvent));
  editor.current = null;
  drafts.keep('a', left);
  left.root.remove();
  drafts.restore('a', shown);
  (shown.root.firstChild as Text).insertData(0, 'Please: ');
  shown.addLines('Thanks');
  await act(async () => path.give('/work/reports'));
  await vi.waitFor(() => expect(shown.root.textContent).toBe('Please: See reports\u00a0now\nThanks'));
});
