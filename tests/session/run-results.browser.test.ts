/*
 * Two tests drive the program with a scripted model and check what the conversation reports
 * against what happened in the workspace. The first takes git as its reference for the changed
 * files and follows the same two results through a running session, a return to it and a
 * reopening. The second counts the lines of a file that commands append to, so a command that ran
 * unasked or was refused shows in the count. Replies are queued before the prompt that uses them,
 * because the model hands them out in order.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { gate, userWithScriptedModel } from './testing/scripted-user.ts';

const call = (name: string, input: object) => ({ call: name, input });
const bash = (command: string) => call('bash', { command });

it('shows the files that runs wrote, edited and deleted as git reports them', async () => {
  const { page, model, view, program, workspace } = await userWithScriptedModel();
  // Nobody answers permission requests in this test, so the tool calls must run without them.
  await program.request('halden:updatePermissionMode', { workspaceId: workspace.id, mode: 'allow' });
  const git = (...rest: string[]) => execFileSync('git', rest, { cwd: workspace.path, encoding: 'utf8' });
  for (const name of ['edited.txt', 'deleted.txt', 'untouched.txt']) {
    writeFileSync(join(workspace.path, name), `${name}\nold\n`);
  }
  git('init', '-q');
  git('add', '.');
  git('-c', 'user.name=Test', '-c', 'user.email=test@example.com', 'commit', '-qm', 'Start');

  /** A row for each file of `git status` in the words of the conversation, and the number of these files that exist. */
  function changesInGit() {
    // Git then lists new files as added and counts their lines in a plain diff. Deletions stay out
    // of the index, because a staged one would be missing from that diff.
    git('add', '--intent-to-add', '--ignore-removal', '.');
    // A line holds two status letters, a space and the path, so the path starts at index 3 and
    // `line[1]` is the state in the working tree. Without rename detection, a deleted and a
    // similar new file stay two rows.
    const changes = git('status', '--porcelain', '--no-renames').split('\n').filter(Boolean);
    const rows = changes.map((line) => {
      // For `2⇥1⇥edited.txt` this yields 2 and 1, and the row "edited.txt +2 −1". A count of 0 is
      // dropped by the filter below, so a new file shows no removed lines.
      const [added, removed] = git('diff', '--numstat', '--', line.slice(3)).split('\t').map(Number);
      return [line.slice(3), added && `+${added}`, removed && `−${removed}`].filter(Boolean).join(' ');
    });
    return { rows: rows.sort(), existing: changes.filter((line) => line[1] !== 'D').length };
  }
  // Prompts and answers alternate in the list, so the answers are items 1, 3 and 5.
  const diffBoxes = (item: number) => view.items.nth(item).getByRole('button', { name: /^本回合改动/ });
  async function changesShown(item: number) {
    await diffBoxes(item).click();
    const files = diffBoxes(item).locator('..').locator('button:has(code)');
    await files.first().waitFor();
    const rows = (await files.allInnerTexts()).map((text) => text.trim().replace(/\s+/g, ' '));
    const list = await view.items.nth(item).locator('[data-message-artifacts]').innerText();
    // The match converts to its number, and a text without digits gives 0.
    return { rows: rows.sort(), existing: Number(/\d+/.exec(list)) };
  }

  async function leaveAndReturn() {
    await view.button('新会话').click();
    await view.shows('新会话');
    // The wait begins before the session opens, since the answer could otherwise arrive unnoticed.
    // Its body must be complete before the changes are read.
    const diffLoaded = page.waitForResponse('**/diff/turns');
    await view.open('Tidy up');
    await (await diffLoaded).finished();
  }

  // The server's diff only covers changes by file tools, so the files are deleted by a patch and not by a command.
  const deleting = (name: string, ...lines: string[]) =>
    [`--- a/${name}`, '+++ /dev/null', `@@ -1,${lines.length} +0,0 @@`, ...lines.map((line) => `-${line}`), ''].join(
      '\n',
    );
  model.reply(
    [
      call('write', { filePath: 'written.md', content: 'one\ntwo\nthree\n' }),
      call('write', { filePath: 'scratch.txt', content: 'gone soon\n' }),
      call('edit', { filePath: 'edited.txt', oldString: 'old', newString: 'new\nnewer' }),
    ],
    [
      call('apply_patch', {
        patch: deleting('deleted.txt', 'deleted.txt', 'old') + deleting('scratch.txt', 'gone soon'),
      }),
    ],
    'Tidied.',
  );
  await view.start('Tidy up');
  await view.says('Tidied.');
  // `scratch.txt` is written and deleted within one run, so it has no row. Of the three files
  // listed, the deleted one no longer exists, which leaves 2.
  const tidied = { rows: ['deleted.txt −2', 'edited.txt +2 −1', 'written.md +3'], existing: 2 };
  expect(changesInGit()).toEqual(tidied);
  expect(await changesShown(1)).toEqual(tidied);

  // The user leaves and returns during the next run, which still shows only its own changes at the end.
  const midway = gate();
  const writing = (filePath: string) => call('write', { filePath, content: 'text\n' });
  // The gate holds the run between its two writes, so `early.md` is written before the user leaves
  // and `late.md` after the return.
  model.reply([writing('early.md')], [{ text: 'One more.' }, midway, writing('late.md')], 'Added.');
  await view.send('Add files');
  await view.says('One more.');
  await leaveAndReturn();
  midway.open();
  await view.says('Added.');
  await view.idle();
  const added = { rows: ['early.md +1', 'late.md +1'], existing: 2 };
  expect(await changesShown(3)).toEqual(added);

  // A reopened session shows them under the same turns, and nothing under one that only talked.
  model.reply('Anything else?');
  await view.send('Thanks');
  await view.says('Anything else?');
  await view.idle();
  await leaveAndReturn();
  expect([await changesShown(1), await changesShown(3)]).toEqual([tidied, added]);
  expect(await diffBoxes(5).count()).toBe(0);
});

it('never asks again for a command that was always allowed to a sub-agent, also after a restart', async () => {
  const { home, page, model, view, program, workspace } = await userWithScriptedModel();
  const counting = [bash('echo ran | tee -a count')];
  // Each line ends with a break, so three runs split into four pieces, the last one empty, and
  // give 3.
  const runs = () => readFileSync(join(workspace.path, 'count'), 'utf8').split('\n').length - 1;
  const delegating = [call('task', { description: 'Helper', prompt: 'Count', agent: 'general' })];
  const request = view.main.getByRole('region', { name: '权限请求' });

  // The sub-agent takes the two middle commands and "Counted.", and the last command runs in the
  // calling session. One click has to cover all three.
  model.reply(delegating, counting, counting, 'Counted.', counting, 'Three times.');
  await view.start('Count');
  await request.getByText('tee -a count').waitFor();
  await view.button('始终允许').click();
  await view.says('Three times.');
  await view.idle();
  expect(runs()).toBe(3);
  await request.waitFor({ state: 'hidden' });

  // The new server does not know the answer, so the host gives it.
  const forgetful = home.servers();
  // Failed attempts during the restart do not count, so the test goes on after a snapshot that the
  // server has answered.
  const reloaded = page.waitForResponse((response) => response.url().includes('/snapshot?') && response.ok());
  await program.request('halden:restartEngine');
  await reloaded;
  expect(home.servers()).not.toEqual(forgetful);
  // The known command runs once in the calling session and once in the sub-agent, which makes 3 +
  // 2 = 5. The different command has to ask, and its refusal leaves the count alone.
  model.reply(counting, delegating, counting, 'Counted.', [bash('echo other | tee -a count')], 'Five times.');
  await view.send('Again');
  await request.getByText('echo other').waitFor();
  await view.button('拒绝').click();
  await view.says('Five times.');
  expect(runs()).toBe(5);
});
