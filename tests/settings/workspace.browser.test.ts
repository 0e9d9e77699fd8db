/*
 * Tests two pages of the settings window against the real configuration file and the running agent
 * server. The first test writes a commented file, edits it in the window and compares the bytes on
 * the disk after each refused, cancelled or successful save. Its steps build on each other, since
 * the text in the editor and the file are carried from one to the next. The second test moves
 * through the tabs by keyboard and makes a status request fail on purpose.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { until } from '../../shared/testing/until.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { kill } from '../testing/test-home.ts';
import { userAtWork } from '../testing/work-window.ts';

const PATTERNS = ['src/**/*.ts', 'docs/*/notes/*.md', 'https://example.com/rules//a.md'];
/**
 * In JSON the quotes in this address are escaped. A reader that ignores the escape would take the
 * string as ended just before the comment mark.
 */
const MCP = { docs: { type: 'remote', url: 'https://example.com/mcp?q="/*"', enabled: false } };

it('loads a configuration with comments and saves all its values, also across a restart of the server', async () => {
  const { home, program, page, work } = await userAtWork();
  const file = join(home.defaultWorkspace, '.zarn', 'zarn.jsonc');
  // The host's own entries stay in front, because the host would otherwise write a new file.
  const written = JSON.parse(readFileSync(file, 'utf8'));
  const values = { ...written, instructions: [...written.instructions, ...PATTERNS], mcp: MCP };
  // Covers a line comment at the start, a block comment over two lines with quotes in it, and a
  // line comment that ends with the file and not with a line break.
  const commented = `// The user's own notes\n${JSON.stringify(values)} // see https://example.com`.replace(
    '"instructions":',
    '/* Read first:\n "src" */ "instructions":',
  );
  writeFileSync(file, commented);
  const settings = new SettingsWindow(page);
  const editor = settings.panel.getByRole('textbox');
  const save = settings.panel.getByRole('button', { name: '保存' });

  await page.keyboard.press('Control+,');
  await settings.dialog.getByText('任务', { exact: true }).waitFor();
  await settings.show('配置');
  const loaded = await until('the configuration', () => editor.inputValue());
  expect(loaded).toBe(JSON.stringify(values, null, 2));
  expect(await save.isDisabled()).toBe(true);
  // The trailing comma makes the text invalid, so saving is blocked in the editor already.
  await editor.fill(`${loaded},`);
  await settings.panel.getByText('JSON 无效').waitFor();
  expect(await save.isDisabled()).toBe(true);

  // An array is valid JSON, so the button works and the refusal comes only after the click. The
  // file must keep its exact bytes, comments included.
  await editor.fill('[]');
  await save.click();
  await program.notice('not a valid JSON object');
  await settings.panel.getByText('未保存').waitFor();
  expect(readFileSync(file, 'utf8')).toBe(commented);
  const waysOut = [
    () => page.keyboard.press('Escape'),
    () => page.keyboard.press('Control+,'),
    () => settings.show('Agent 专家'),
    () => settings.panel.getByRole('button', { name: '重载' }).click(),
  ];
  // Every way out must ask first, and staying must keep the text. Waiting for the question to
  // disappear ensures that the next round meets a new one.
  for (const leave of waysOut) {
    await leave();
    await settings.confirmation.getByRole('button', { name: '继续填写' }).click();
    await settings.confirmation.waitFor({ state: 'detached' });
  }
  expect(await editor.inputValue()).toBe('[]');

  const edited = loaded.replace('"src/**/*.ts"', '"src/**/*.ts", "lib/**/*.js"');
  await editor.fill(edited);
  // The file now changes behind the editor's back. Saving has to ask, and cancelling must leave
  // this outside change in place.
  const changed = JSON.stringify({ ...values, mcp: { ...MCP, added: MCP.docs } });
  writeFileSync(file, changed);
  await save.click();
  await settings.confirmation.getByRole('button', { name: '取消' }).click();
  await settings.confirmation.waitFor({ state: 'detached' });
  expect(readFileSync(file, 'utf8')).toBe(changed);
  // Puts back the content that the editor has loaded, so that the save after the restart meets no
  // outside change.
  writeFileSync(file, commented);
  const before = home.recordedServer();
  for (const pid of home.servers()) kill(pid);
  // The record can be absent between two servers, so undefined does not count as a new one.
  await until('a new agent server', () => ![before, undefined].includes(home.recordedServer()));
  await work.reaches('ready');
  await save.click();
  await settings.panel.getByText('未保存').waitFor({ state: 'detached' });
  const instructions = values.instructions.toSpliced(written.instructions.length + 1, 0, 'lib/**/*.js');
  const saved = { ...values, instructions };
  // The parse itself shows that the saved file is plain JSON. Extra properties are tolerated, but
  // arrays must agree in length and order.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject(saved);
});

it("shows the server's status, and replaces it with the message of a failed refresh", async () => {
  const { page } = await userAtWork();
  const settings = new SettingsWindow(page);
  await page.keyboard.press('Control+,');
  await settings.isOn('Agent 专家');
  await page.keyboard.press('ArrowRight');
  await settings.isOn('配置');
  await page.keyboard.press('ArrowRight');
  await settings.isOn('关于 / 诊断');
  await settings.panel.getByText(/^127\.0\.0\.1:\d+$/).waitFor();
  await settings.panel.getByText('Plugins').waitFor();

  await page.route('**/status', (route) => route.abort());
  await settings.panel.getByRole('button', { name: '刷新' }).click();
  await settings.panel.getByRole('alert').getByText('加载失败').waitFor();
  // The abort would otherwise also hit the second refresh, which has to bring the status back.
  await page.unrouteAll();
  await settings.panel.getByRole('button', { name: '刷新' }).click();
  await settings.panel.getByText('Uptime').waitFor();
  await page.keyboard.press('Control+,');
  await settings.dialog.waitFor({ state: 'detached' });
});
