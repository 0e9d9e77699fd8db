/*
 * Checks that the element around a text file's content survives when the content is replaced,
 * since a new element would lose the reader's scroll position.
 */
import { Blob } from 'node:buffer';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { FilePreviewPane } from './file-preview-pane.tsx';

afterEach(cleanup);

test.each(['notes.md', 'notes.txt'])('the reader of %s keeps the place when the agent rewrites it', async (path) => {
  // That of jsdom cannot be read.
  vi.stubGlobal('Blob', Blob);
  // The host's handler reads this variable at each call, so a later assignment changes what the
  // next read returns.
  let text = 'First draft';
  installTestHost({
    'fileOps:info': () => success({ isFile: true, size: 20 }),
    'filePreview:readLocal': () => success({ buffer: [...new TextEncoder().encode(text)] }),
  });
  const { rerender } = render(<FilePreviewPane path={path} workspaceRoot="/work" version={0} />);
  const shown = await screen.findByText('First draft');
  // Taken before the rewrite, to be compared with the document after it.
  const scrolled = shown.closest('.overflow-y-auto, pre');
  text = 'Second draft';
  rerender(<FilePreviewPane path={path} workspaceRoot="/work" version={1} />);
  await screen.findByText('Second draft');
  expect(scrolled?.isConnected).toBe(true);
});
