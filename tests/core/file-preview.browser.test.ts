import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { newUser } from '../testing/new-user.ts';

it('opens one preview window for a data URL, even at a double click, and a new one after a close', async () => {
  const { home, start } = await newUser();
  const { program } = await start({ environment: { TMPDIR: home.makeFolder('t#1') } });
  const request = { url: 'data:text/plain;base64,SGVsbG8=', name: '100% #1.txt' };
  const open = () => program.request('filePreview:open', request);

  const [first, second] = await Promise.all([open(), open()]);
  expect([first.msg, second.msg]).toEqual(['success', 'focused existing window']);
  expect(second.data).toEqual(first.data);

  const pages = () => program.page.context().pages();
  const preview = await until('the preview window', () => pages().find((page) => page.url().includes('file-preview?')));
  const query = new URLSearchParams(preview.url().split('file-preview?')[1]);
  expect(decodeURIComponent(query.get('name') ?? '')).toBe(request.name);
  expect(readFileSync(fileURLToPath(decodeURIComponent(query.get('url') ?? '')), 'utf8')).toBe('Hello');

  await preview.evaluate('hostBridge.sendToHost({ action: "window:close" })');
  await until('the window to close', () => preview.isClosed());
  expect((await open()).msg).toBe('success');
});
