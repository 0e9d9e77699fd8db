/*
 * Lets the scripted model call tools that need the user's consent, and checks what the request
 * shows and how far one consent reaches. The tools are real enough to leave files in the
 * workspace, which the second test reads back.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { userWithScriptedModel } from './testing/scripted-user.ts';

it('shows the end of a long command at every width, and all of it on demand', async () => {
  const { page, model, view } = await userWithScriptedModel();
  // The lines grow with their number, from no filler to 39 repetitions, so the narrow window has
  // to wrap them and has room for fewer.
  const lines = Array.from({ length: 40 }, (_, index) => `echo ${index} ${'harmless '.repeat(index)}`);
  const command = [...lines, 'touch last'].join('\n');
  model.reply([{ call: 'bash', input: { command } }], 'Refused');
  await view.start('Work');
  const detail = view.main.getByRole('region', { name: '权限请求' }).locator('pre');
  for (const width of [1100, 400]) {
    await page.setViewportSize({ width, height: 800 });
    // Without scrolling.
    await expect.poll(() => detail.evaluate((box) => box.scrollHeight <= box.clientHeight)).toBe(true);
    // The beginning and the last line must both stay visible, with the number of omitted lines
    // between them. The s flag lets the dots match line breaks too.
    expect(await detail.textContent()).toMatch(/^echo 0 .*省略 \d+ 行.*\ntouch last$/s);
  }
  await view.button('显示全部').click();
  expect(await detail.textContent()).toBe(command);
});

it('asks once for the edits of many files', async () => {
  const { model, view, workspace } = await userWithScriptedModel();
  const files = Array.from({ length: 10 }, (_, index) => `src/${index}.txt`);
  // Each file is a reply of its own, so the model asks ten times in a row. The single click has to
  // cover all ten, or the final answer would not come.
  model.reply(...files.map((filePath) => [{ call: 'write', input: { filePath, content: 'New' } }]), 'Written');
  await view.start('Refactor');
  await view.main.getByText('始终允许的范围：编辑此项目的所有文件').waitFor();
  await view.button('始终允许').click();
  await view.says('Written');
  expect(files.map((file) => readFileSync(join(workspace.path, file), 'utf8'))).toEqual(files.map(() => 'New'));
});
