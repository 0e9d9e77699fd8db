import { act, renderHook } from '@testing-library/react';
import type { DragEvent } from 'react';
import { expect, test, vi } from 'vitest';
import { lateAnswer } from '../../shell/testing/test-host.ts';
import type { MentionEditorHandle } from '../editor/editor-handle.ts';
import { useAttachments } from './use-attachments.ts';

test('a dropped folder reaches its draft, also when the user has left the session before its path was known', async () => {
  const path = lateAnswer();
  vi.stubGlobal('hostBridge', { getFilePath: path.handler });
  const insertDirectoryPaths = vi.fn();
  const editor = { current: { insertDirectoryPaths } as Partial<MentionEditorHandle> as MentionEditorHandle | null };
  const { result } = renderHook(() => useAttachments(editor, false, () => {}));

  const folder = { getAsFile: () => new File([], 'reports'), webkitGetAsEntry: () => ({ isDirectory: true }) };
  const drop = { preventDefault() {}, dataTransfer: { types: ['Files'], items: [folder] }, clientX: 1, clientY: 2 };
  act(() => result.current.dropHandlers.onDrop(drop as unknown as DragEvent));
  editor.current = null;
  await act(async () => path.give('/work/reports'));
  await vi.waitFor(() => expect(insertDirectoryPaths.mock.calls).toEqual([[['/work/reports'], { x: 1, y: 2 }]]));
});
