/*
 * Drives the running program through `filePreview:open` and recognises the preview among the
 * browser's pages by its address. The first test follows a data URL to the file that holds its
 * content, then through closing, logout and a refused cloud call. The second keeps one window open
 * while the file behind it changes and finally disappears.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { newUser } from '../testing/new-user.ts';

it('opens one preview window for a data URL, even at a double click, and a new one after a close, until the user is signed out', async () => {
  const { cloud, start } = await newUser();
  const { program } = await start();
  // The percent and hash signs have a meaning in addresses, so the name survives only if it is
  // encoded properly.
  const request = { url: 'data:text/plain;base64,SGVsbG8=', name: '100%.t#1' };
  const open = () => program.request('filePreview:open', request);

  // Both requests leave before either is answered, so the second must find a window that may still
  // be opening.
  const [first, second] = await Promise.all([open(), open()]);
  expect([first.msg, second.msg]).toEqual(['success', 'focused existing window']);
  expect(second.data).toEqual(first.data);

  const pages = () => program.page.context().pages();
  const findPreview = () =>
    until('the preview window', () => pages().find((page) => page.url().includes('file-preview?')));
  const preview = await findPreview();
  const query = new URLSearchParams(preview.url().split('file-preview?')[1]);
  // `URLSearchParams` has already decoded once, so the value is encoded twice in the address:
  // `get` yields `100%25.t%231`, and this step yields `100%.t#1`. With a single encoding, the lone
  // percent sign would make this call throw.
  expect(decodeURIComponent(query.get('name') ?? '')).toBe(request.name);
  const file = fileURLToPath(decodeURIComponent(query.get('url') ?? ''));
  expect(readFileSync(file, 'utf8')).toBe('Hello');

  await preview.evaluate('hostBridge.sendToHost({ action: "window:close" })');
  await until('the window to close', () => preview.isClosed());
  expect((await open()).msg).toBe('success');
  const nextPreview = await findPreview();
  await nextPreview.getByText('Hello').waitFor();
  await program.request('logout');
  await until('the window to close', () => nextPreview.isClosed());

  await program.signIn();
  await open();
  const lastPreview = await findPreview();
  await lastPreview.getByText('Hello').waitFor();
  // Nobody asks for a logout this time. The cloud answers the balance call with 401, and the
  // preview has to close all the same.
  await cloud.control('POST', 'fault', { path: '/api/v1/account/plexa/balance', status: 401 });
  await program.request('plexa:balance');
  await until('the window to close', () => lastPreview.isClosed());
  await program.stop();
  // `file` is the path that the first window showed. It may exist while the program runs, but not
  // after its end.
  expect(existsSync(file)).toBe(false);
});

it('shows the new content when a changed file is opened again, and keeps the page of an unchanged one', async () => {
  const { home, start } = await newUser();
  const { program } = await start();
  const file = join(home.folder, 'a b.txt');
  const open = () => program.request('filePreview:open', { url: pathToFileURL(file).href, name: 'a b.txt' });
  writeFileSync(file, '');
  await open();
  const preview = await until('the preview window', () =>
    program.page
      .context()
      .pages()
      .find((page) => page.url().includes('file-preview?')),
  );
  await preview.getByText('文件是空的').waitFor();

  writeFileSync(file, 'Now there is text.');
  expect((await open()).msg).toBe('focused existing window');
  await preview.getByText('Now there is text.').waitFor();
  // The mark lives as long as the loaded document. A reload would lose it, and the check below
  // would get undefined.
  await preview.evaluate('globalThis.samePage = true');
  await open();
  expect(await preview.evaluate('globalThis.samePage')).toBe(true);

  rmSync(file);
  await open();
  await preview.getByText('读取文件失败').waitFor();
});
