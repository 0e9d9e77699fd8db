/*
 * Checks how files are attached to a chat question: a pasted picture up to its preview, and chosen
 * files that are too large, fail to upload or go through. Faults set in the cloud hold an upload
 * or break it, so that the state in between can be looked at. The temp folder in the user data
 * shows which copies exist meanwhile and who can read them.
 */
import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { until } from '../../shared/testing/until.ts';
import { userInChat } from './testing/chat-user.ts';

it('sends a pasted picture with its question, but only after the upload, and keeps no copy that others can read', async () => {
  const display = await startTestDisplay();
  onTestFinished(display.stop);
  const { page, home, cloud, chat, model } = await userInChat({ display: display.name });
  const temporaryFiles = () => {
    const folder = join(home.userData, 'temp');
    // The mask drops the bits for the kind of file, so 0o100600 becomes 0o600.
    return readdirSync(folder).map((name) => [name, statSync(join(folder, name)).mode & 0o777]);
  };
  // A canvas without a context cannot be converted to a blob, so one is requested although nothing
  // is drawn.
  await page.evaluate(`(async () => {
    const { canvas } = new OffscreenCanvas(8, 8).getContext('2d');
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })]);
  })()`);
  // Ten minutes, so that the upload stays under way until the fault is deleted below.
  await cloud.control('POST', 'fault', { path: '/api/v1/file/upload', delayMs: 600_000 });
  await chat.field.fill('What is this?');
  await chat.field.press('Control+v');
  await chat.field.press('Enter');
  const card = page.getByRole('button', { name: /^clipboard_\d+\.jpg/ });
  await card.waitFor();
  expect(temporaryFiles()).toEqual([[expect.stringMatching(/^clipboard_/), 0o600]]);
  // The upload is still held, so this must leave the question in the field.
  await chat.field.press('Enter');
  expect(await chat.field.inputValue()).toBe('What is this?');
  await cloud.control('DELETE', 'fault');
  await page.getByText(/^JPG /).waitFor();
  expect(temporaryFiles()).toEqual([]);

  model.reply('A dot.');
  await chat.field.press('Enter');
  await chat.says('A dot.');
  const content = [{ type: 'image_url', image_url: { url: expect.stringMatching(/^data:image\/jpeg;base64,/) } }];
  // As the first call to the model, this also proves that the earlier presses of Enter sent
  // nothing.
  expect(model.calls[0]?.body).toMatchObject({
    messages: [{ role: 'user', content: [...content, { type: 'text', text: 'What is this?' }] }],
  });
  const preview = page.getByRole('region', { name: /^clipboard_/ }).first();
  // The second opening must not leave a second copy in the folder.
  for (const _time of ['first', 'second']) {
    await chat.log.getByRole('button', { name: /^clipboard_/ }).click();
    await until('the picture', () => preview.getByRole('img').first().isVisible());
    expect(temporaryFiles()).toEqual([[expect.stringMatching(/\.jpg$/), 0o600]]);
  }
  // Typed without a click into the field, so the preview must not have kept the focus.
  await page.keyboard.type('And where?');
  expect(await chat.field.inputValue()).toBe('And where?');
});

it('refuses a file that is too large, says when an upload fails, and lets the user go on with the question', async () => {
  const { page, program, home, cloud, chat } = await userInChat();
  const choose = async (name: string, bytes: number) => {
    const file = join(home.folder, name);
    writeFileSync(file, Buffer.alloc(bytes));
    await chat.button('上传文件').click();
    await program.choosePath(file);
  };
  await chat.field.fill('And this?');
  // One byte more than 20 MiB, which is 20 × 1024 × 1024 = 20,971,520 bytes.
  await choose('large.pdf', 20_971_521);
  await program.notice('文件过大，请调整后重试');
  await cloud.control('POST', 'fault', { path: '/api/v1/file/upload', cut: true });
  await choose('small.pdf', 10);
  await program.notice('上传错误，请稍后重试');
  expect(await page.getByRole('button', { name: /\.pdf/ }).count()).toBe(0);
  // The same file can be chosen again after its failure.
  await choose('small.pdf', 10);
  await page.getByText('PDF 10B').waitFor();
  await page.keyboard.type(' Or that?');
  expect(await chat.field.inputValue()).toBe('And this? Or that?');
});
