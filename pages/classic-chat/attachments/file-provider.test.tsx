import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { installTestHost, success } from '../../shell/testing/test-host.ts';
import { FileProvider, useFileContext } from './file-provider.tsx';

afterEach(cleanup);

test('a file that is chosen again is uploaded again, and its earlier version is not sent', async () => {
  const file = { filePath: '/photo.png', fileExtension: 'png', fileSize: 1, originalName: 'photo.png' };
  const uploads: ((reply: unknown) => void)[] = [];
  installTestHost({
    chooseChatFile: () => success({ ...file, fileSize: 1 + uploads.length }),
    chatUploadFile: () => new Promise((reply) => uploads.push(reply)),
  });
  const { result } = renderHook(useFileContext, { wrapper: FileProvider });
  const attached = () => result.current.fileList.map(({ status, fileKey, fileSize }) => [status, fileKey, fileSize]);
  for (const uploaded of [1, 2]) {
    await act(async () => void result.current.handleFileUpload());
    await waitFor(() => expect(uploads).toHaveLength(uploaded));
  }
  await act(async () => uploads[1]?.(success({ fileKey: 'new' })));
  await act(async () => uploads[0]?.(success({ fileKey: 'old' })));
  expect(attached()).toEqual([[1, 'new', 2]]);
  await act(async () => void result.current.handleFileUpload());
  expect(attached()).toEqual([[0, '', 3]]);
});
