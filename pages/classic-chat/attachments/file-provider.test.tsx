/*
 * Checks the attachment list of the file provider against a fake host: repeated uploads, pasted
 * pictures, the waiting state and the restoring after a reload. Replies are often held back as
 * unresolved promises, so that a test can settle them in an order of its choice. The hook is
 * rendered with the real provider as its wrapper.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { fieldsOf } from '@velmor/shared/is-record';
import { afterEach, expect, test, vi } from 'vitest';
import { claimUnsentTexts } from '../../shell/host/unsent-texts.ts';
import { installTestHost, success, toasts } from '../../shell/testing/test-host.ts';
import { FileProvider, useFileContext } from './file-provider.tsx';

afterEach(cleanup);

const copied = (name: string, bytes = 1) => new File([new Uint8Array(bytes)], name, { type: 'image/png' });

test('a file that is chosen again is uploaded again, and its earlier version is not sent', async () => {
  const file = { filePath: '/photo.png', fileExtension: 'png', fileSize: 1, originalName: 'photo.png' };
  // Collects the resolver of each upload, so that the replies can come in reverse.
  const uploads: ((reply: unknown) => void)[] = [];
  installTestHost({
    // The size grows with the uploads begun so far: 1, 2, then 3. It tells the versions of the
    // same path apart.
    chooseChatFile: () => success({ ...file, fileSize: 1 + uploads.length }),
    chatUploadFile: () => new Promise((reply) => uploads.push(reply)),
  });
  const { result } = renderHook(useFileContext, { wrapper: FileProvider });
  const attached = () => result.current.fileList.map(({ status, fileKey, fileSize }) => [status, fileKey, fileSize]);
  for (const uploaded of [1, 2]) {
    await act(async () => void result.current.handleFileUpload());
    // The second choice must come after the first upload has begun, or both would have size 1.
    await waitFor(() => expect(uploads).toHaveLength(uploaded));
  }
  // The newer upload answers first. The older reply then has to be ignored, which leaves one entry
  // with the key `new` and size 2.
  await act(async () => uploads[1]?.(success({ fileKey: 'new' })));
  await act(async () => uploads[0]?.(success({ fileKey: 'old' })));
  expect(attached()).toEqual([[1, 'new', 2]]);
  // A third choice puts the entry back to uploading, with an empty key, though it was already
  // uploaded.
  await act(async () => void result.current.handleFileUpload());
  expect(attached()).toEqual([[0, '', 3]]);
});

test('a copied picture file is attached from its path, and any other picture as the clipboard has it', async () => {
  const image = {
    filePath: '/temp/clipboard_1.jpg',
    fileExtension: 'jpg',
    fileSize: 1,
    originalName: 'clipboard_1.jpg',
  };
  const host = installTestHost({
    clipboardUpload: () => success(image),
    chatUploadFile: () => success({ fileKey: 'key' }),
  });
  vi.stubGlobal('hostBridge', {
    ...window.hostBridge,
    // An empty path stands for a picture that is not a file on the disk.
    getFilePath: async ({ name }: File) => (name === 'image.png' ? '' : `/pictures/${name}`),
  });
  const { result } = renderHook(useFileContext, { wrapper: FileProvider });
  // The first passes in spite of its upper-case extension, the second has the wrong type, and the
  // third is one byte above the limit of 20,971,520.
  await act(() =>
    result.current.handleClipboardUpload([copied('a.PNG'), copied('b.gif'), copied('c.png', 20_971_521)]),
  );
  // One message covers both refused files.
  expect(toasts()).toEqual(['每个文件最多20M，仅支持pdf、jpg、png格式']);
  await act(() => result.current.handleClipboardUpload([copied('image.png')]));
  // The refused files never reach the upload. The picture without a path is replaced by the image
  // that the host reads from the clipboard.
  expect(host.got('chatUploadFile')).toEqual([{ filePath: '/pictures/a.PNG' }, { filePath: image.filePath }]);
});

test('a question has to wait until the list shows a pasted file, but for no dialog', async () => {
  const replies: ((reply: unknown) => void)[] = [];
  // Paste and dialogs share one queue, so replies are given in the order of the calls.
  const later = () => new Promise((reply) => replies.push(reply));
  installTestHost({ clipboardUpload: later, chooseChatFile: later, chatUploadFile: () => new Promise(() => {}) });
  const { result } = renderHook(useFileContext, { wrapper: FileProvider });
  const state = () => [result.current.uploading, result.current.fileList.length];
  const find = (filePath: string) =>
    act(async () => replies.shift()?.(success({ filePath, fileExtension: 'jpg', fileSize: 1 })));

  // Not awaited inside `act`, because the paste stays open until its reply is given.
  await act(async () => void result.current.handleClipboardUpload([]));
  expect(state()).toEqual([true, 0]);
  // Two dialogs are opened while the paste is pending. The queue now holds the paste, then
  // `hidden`, then `used`.
  for (const _ of ['hidden', 'used']) await act(async () => void result.current.handleFileUpload());
  await find('/temp/pasted.jpg');
  // The upload itself never ends here, yet `uploading` is false: it covers only the time until the
  // file is listed.
  expect(state()).toEqual([false, 1]);
  // Throws away the resolver of the first dialog, which thus stays open for good and must not hold
  // up the second.
  replies.shift();
  await find('/chosen.jpg');
  expect(state()).toEqual([false, 2]);
});

test('uploaded files are still attached after a reload, except those that are gone', async () => {
  claimUnsentTexts('13800138000');
  const chosen = ['/kept.pdf', '/gone.pdf', '/unread.pdf'].map((filePath) => {
    return { filePath, fileExtension: 'pdf', fileSize: 1, originalName: filePath.slice(1) };
  });
  const image = {
    filePath: '/temp/clipboard_1.jpg',
    fileExtension: 'jpg',
    fileSize: 1,
    originalName: 'clipboard_1.jpg',
  };
  installTestHost({
    // Each choice takes the next file, in the order kept, gone, unread.
    chooseChatFile: () => success(chosen.shift() ?? null),
    clipboardUpload: () => success(image),
    chatUploadFile: (params) => {
      const { filePath } = fieldsOf(params);
      // The upload of the third file never finishes, so it is never stored.
      return filePath === '/unread.pdf' ? new Promise(() => {}) : success({ fileKey: `key of ${filePath}` });
    },
    'fileOps:infoBatch': () => success({ '/kept.pdf': true, '/gone.pdf': false }),
  });
  const open = () => renderHook(useFileContext, { wrapper: FileProvider });
  const before = open();
  await act(() => before.result.current.handleClipboardUpload([]));
  for (const _ of [1, 2]) await act(() => before.result.current.handleFileUpload());
  // Awaiting this call would hang, since its upload gets no reply.
  await act(async () => void before.result.current.handleFileUpload());
  expect(before.result.current.fileList).toHaveLength(4);
  before.unmount();

  const { result } = open();
  const keys = () => result.current.fileList.map(({ fileKey }) => fileKey);
  // The unfinished upload was not stored, and the file reported as missing is removed after the
  // check. The clipboard image is temporary and exempt from that check, so it stays although the
  // host's reply does not name it.
  await waitFor(() => expect(keys()).toEqual(['key of /temp/clipboard_1.jpg', 'key of /kept.pdf']));
  // Emptying the list also clears what is stored, so the next provider starts with nothing.
  act(() => result.current.setFileList([]));
  expect(open().result.current.fileList).toEqual([]);
});
