/*
 * Checks that a dropped folder whose path arrives late still lands where it was dropped. An
 * `EditorField` is driven through `useAttachments`, and the answer with the path is held back
 * until the field has been hidden, shown again and edited on both sides of the drop point.
 */
import { act, renderHook } from '@testing-library/react';
import type { DragEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { lateAnswer } from '../../shell/testing/test-host.ts';
import { EditorField } from '../editor/editor-field.ts';
import { createEditorHandle } from '../editor/editor-handle.ts';
import { useAttachments } from './use-attachments.ts';

test('a dropped folder gets to its place, also when the user leaves, comes back and writes on before its path is known', async () => {
  const path = lateAnswer();
  vi.stubGlobal('hostBridge', { getFilePath: path.handler });
  const field = new EditorField();
  field.show(document.body);
  field.replaceAll('See now');
  document.caretPositionFromPoint = () =>
    ({ offsetNode: field.root.firstChild, offset: 'See '.length }) as unknown as CaretPosition;
  const editor = createEditorHandle(field, undefined);
  const { result } = renderHook(() => useAttachments(editor, false, () => {}));

  const folder = { getAsFile: () => new File([], 'reports'), webkitGetAsEntry: () => ({ isDirectory: true }) };
  const drop = { preventDefault() {}, dataTransfer: { types: ['Files'], items: [folder] }, clientX: 1, clientY: 2 };
  act(() => result.current.dropHandlers.onDrop(drop as unknown as DragEvent));
  field.hide();
  field.show(document.body);
  // The drop was at offset 4, after "See ". Eight characters put in front move that place to 12,
  // so an offset kept as a plain number would now point into "Please: ".
  (field.root.firstChild as Text).insertData(0, 'Please: ');
  field.addLines('Thanks');
  await act(async () => path.give('/work/reports'));
  await vi.waitFor(() => expect(field.root.textContent).toBe('Please: See reports\u00a0now\nThanks'));
});
