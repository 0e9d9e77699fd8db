/*
 * Runs scripted agent turns against a real workspace and checks what the conversation shows of
 * them. One test compares the displayed steps and changes with git's own output and opens a result
 * in another application. The others cover a question, a stopped run, a refused request, a picture
 * with an awkward file name and a very large tool output. Gates hold a run open where its running
 * state is checked.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, it } from 'vitest';
import { formatAttachmentMarker } from '../../shared/attachment-marker.ts';
import { until } from '../../shared/testing/until.ts';
import { gate, userWithScriptedModel } from '../session/testing/scripted-user.ts';
import type { TestHome } from '../testing/test-home.ts';
import { storeSession } from './testing/stored-sessions.ts';

/**
 * The second line begins with two dashes, so its removal reads "--- old note" in a diff. The
 * "++i;" that is added later reads "+++i;". Both look like file headers, and must still be shown
 * as changed lines.
 */
const SOURCE = 'int i = 0;\n-- old note\nkeep\nthese\nlines\nreturn i;\n';
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const call = (name: string, input: object) => ({ call: name, input });

/**
 * Two applications for text files. When one is started, it writes its name and the file's path into the returned file.
 */
function installEditors(home: TestHome): string {
  const [record, editor] = [join(home.folder, 'opened'), join(home.folder, 'editor')];
  // The script writes to a second name and then renames it, so the record appears with its full
  // content. The test reads it as soon as it exists.
  writeFileSync(editor, '#!/bin/sh\nprintf "%s %s" "$1" "$2" > ~/opened.new; mv ~/opened.new ~/opened\n', {
    mode: 0o755,
  });
  for (const name of ['notes', 'writer']) {
    const entry = `[Desktop Entry]\nType=Application\nName=${name}\nExec=sh "${editor}" ${name} %f\n`;
    writeFileSync(join(home.makeFolder('.local/share/applications'), `${name}.desktop`), entry);
  }
  const associations = '[Added Associations]\ntext/plain=notes.desktop;writer.desktop;\n';
  writeFileSync(join(home.makeFolder('.config'), 'mimeapps.list'), associations);
  return record;
}

it('shows the steps of a run, then its changes as git reports them, and opens its result', async () => {
  const { home, page, model, view, program, workspace } = await userWithScriptedModel();
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  const git = (...rest: string[]) => execFileSync('git', rest, { cwd: workspace.path, encoding: 'utf8' });
  writeFileSync(join(workspace.path, 'count.c'), SOURCE);
  git('init', '-q');
  // Nothing is committed. A plain git diff compares the files with the index, so this staged state
  // is what the changes are measured against.
  git('add', 'count.c');
  // The space, "#" and "%" have a meaning or need escaping in URLs, so a path that is not encoded
  // properly would fail here.
  const report = join(workspace.path, '报告 #1 100%.txt');

  // Keeps the last message unfinished, so that the steps are still unfolded and the session counts
  // as running.
  const ending = gate();
  model.reply(
    [{ reasoning: '先读代码。' }, call('read', { filePath: 'count.c' })],
    [
      { text: '再找别的文件。' },
      call('todowrite', { todos: [{ content: '改代码', status: 'completed' }] }),
      call('todoread', {}),
      call('glob', { pattern: '*.c' }),
      call('grep', { pattern: 'note' }),
      call('bash', { command: 'expr 40 + 2' }),
      call('read', { filePath: 'missing.c' }),
    ],
    [
      { reasoning: '现在动手。' },
      call('edit', { filePath: 'count.c', oldString: '-- old note\n', newString: '' }),
      call('edit', { filePath: 'count.c', oldString: 'return i;', newString: '++i;\nreturn i + 1;' }),
      call('write', { filePath: report, content: '第一行\n第二行\n' }),
      call('velmor-artifacts_present_files', { files: [report] }),
    ],
    [{ text: '改好了。' }, ending],
  );
  await view.start('改一下计数');
  await view.says('改好了。');
  const turn = view.items.last();
  const steps = turn.getByRole('listitem');
  // Calls in a row are grouped, and a single one shows its file. The second reply makes six calls
  // but the group counts five. The third makes four, and all are counted.
  const stepTexts = ['推理', 'count.c', '再找别的文件。', '调用了 5 个工具', '推理', '调用了 4 个工具'];
  await expect.poll(async () => (await steps.allInnerTexts()).map((text) => text.trim())).toEqual(stepTexts);
  await view.main.getByRole('status').getByText('回复中').waitFor();
  await view.items.first().getByRole('button', { name: '删除' }).click();
  await page.getByText('会话运行中，暂不可删除消息').waitFor();
  // The refusal must come instead of the dialog, not on top of it.
  expect(await page.getByRole('dialog').count()).toBe(0);

  ending.open();
  await view.idle();
  await steps.first().waitFor({ state: 'detached' });
  // A double click opens them as a single one does.
  await turn.getByRole('button', { name: /^思考/ }).dblclick();
  // The order goes from the outside in: the group has to be open before the buttons of its calls
  // exist.
  for (const name of ['调用了 5 个工具', 'expr 40 + 2 done', '输出', 'missing.c error']) {
    await turn.getByRole('button', { name }).dblclick();
  }
  // This is the output of "expr 40 + 2", which shows that the command has really run.
  await turn.getByText('42', { exact: true }).waitFor();
  await turn.locator('pre', { hasText: 'missing.c' }).waitFor();

  await turn.getByRole('button', { name: '本回合改动 2 个文件' }).click();
  // The new file is not tracked, and git diff would leave it out. With -N it is listed as empty in
  // the index, so all its lines count as added.
  git('add', '-N', report);
  for (const file of ['count.c', '报告 #1 100%.txt']) {
    // With 99 lines of context, more than either file has, the whole file comes as one hunk.
    const lines = git('diff', '-U99', '--', file).trimEnd().split('\n');
    // Headers are skipped by their place before "@@". Filtering by "---" or "+++" would also drop
    // real lines.
    const hunk = lines.slice(lines.findIndex((line) => line.startsWith('@@')) + 1);
    const [added, removed] = git('diff', '--numstat', '--', file).split('\t');
    // The source file gives "+2 −2". The report has no removed lines and gives just "+2".
    const counts = `+${added}${removed === '0' ? '' : ` −${removed}`}`;
    const row = turn.getByRole('button', { name: `${file} ${counts}`, exact: true });
    await row.click();
    expect(await row.locator('..').locator('[data-diff-line]').allTextContents()).toEqual(hunk);
  }

  await turn.locator('[data-message-artifacts]').getByText('报告 #1 100%.txt').waitFor();
  // Without this program the part about other applications is left out, and the test ends here.
  if (!existsSync('/usr/bin/gio')) return;
  const record = installEditors(home);
  await view.button('打开方式').click();
  await page.getByRole('menuitem', { name: 'writer' }).click();
  await until('the editor to start', () => existsSync(record));
  expect(readFileSync(record, 'utf8')).toBe(`writer ${report}`);
});

it('shows a question, a stop and an error in the conversation', async () => {
  const { model, view } = await userWithScriptedModel();
  const question = { question: '要附录吗？', options: [{ label: '保留', description: '含明细' }], custom: false };
  model.reply([call('question', { questions: [question] })], [{ text: '正在写附录' }, 'silence']);
  await view.start('出一版文档');
  const card = view.main.locator('[data-message-list]').getByText('含明细');
  await card.waitFor();
  await view.main.getByRole('region', { name: 'Agent 提问' }).getByRole('button', { name: '保留' }).click();
  await card.waitFor({ state: 'detached' });

  await view.says('正在写附录');
  await view.button('停止').click();
  await view.idle();
  await view.items.last().getByRole('button', { name: '复制错误' }).waitFor();
  // What had arrived before the stop stays in the conversation next to the error.
  await view.says('正在写附录');

  model.reply({ status: 400, body: { error: { message: `Refused. ${'A long reason. '.repeat(30)}` } } });
  await view.send('再试一次');
  const details = view.items.last().locator('pre', { hasText: 'A long reason.' });
  await view.button('展开详情').waitFor();
  const collapsed = await details.boundingBox();
  await view.button('展开详情').click();
  await view.button('收起详情').waitFor();
  // If the first measurement found no box, the comparison with NaN fails instead of passing by
  // accident.
  expect((await details.boundingBox())?.height).toBeGreaterThan(collapsed?.height ?? Number.NaN);
});

it('loads a picture with any name, and stays usable with a tool output of 10 MB', async () => {
  const { home, page, model, view, work, workspace } = await userWithScriptedModel();
  const picture = join(workspace.path, 'a#1 100%?.png');
  writeFileSync(picture, PIXEL, 'base64');
  const prompt = formatAttachmentMarker({ path: pathToFileURL(picture).href, filename: 'a.png', mime: 'image/png' });
  // Each row has 55 characters, which makes 11 million in all. The last line has no line break
  // after it.
  const output = `${'| a *line* of the build log, with [brackets] | 12345 |\n'.repeat(200_000)}the last line`;
  storeSession(home, workspace, 'Huge', [{ prompt, output, answer: 'Built.' }]);
  await work.reload();
  await work.sidebar.getByRole('button', { name: '展开', exact: true }).click();
  await view.open('Huge');
  await page.waitForFunction(`document.querySelector('[data-image-count] img')?.naturalWidth === 1`);

  // Plain selectors from here on: a search by role or text would itself read the 10 MB again and again.
  for (const name of [/^思考/, /make report/, '输出']) await view.main.getByRole('button', { name }).click();
  const box = 'document.querySelector("[data-message-list] pre")';
  // The whole output is in the document, not a shortened one.
  expect(await page.evaluate(`${box}.textContent.length`)).toBe(output.length);
  // Unlike textContent, innerText leaves out what is not rendered. Fewer than ten pieces with text
  // mean that the browser lays out only a small part of the output.
  const laidOut = `[...${box}.children].filter((piece) => piece.innerText !== '').length`;
  expect(await page.evaluate(laidOut)).toBeLessThan(10);

  model.reply('Still here.');
  await page.locator('[role="textbox"][contenteditable]').click();
  // The line break at the end is typed as Enter, which sends the prompt.
  await page.keyboard.type('Hello\n');
  // The stored prompt and answer are messages 0 and 1, and the new prompt is 2, so the new answer
  // is 3.
  await page.waitForFunction(`document.querySelectorAll('[data-message-id]')[3]?.textContent.includes('Still here.')`);
});
