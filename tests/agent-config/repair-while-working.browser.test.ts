/*
 * Breaks the configuration of a project while the program is running, and follows the next prompt
 * until it has been answered. The prompt comes from the page, a phone or a scheduled job, so the
 * repair may not depend on the window that has the project open. Answers come from a scripted
 * model, and the edit helper plays the outside editor that spoils the file between two prompts.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { readJson } from '../../packages/main/agent-config/testing/test-host.ts';
import { until } from '../../shared/testing/until.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { PhoneApp } from '../sharing/testing/phone-app.ts';
import { SettingsWindow } from '../testing/settings-window.ts';

/**
 * The command is one string where a list of words is expected, which makes the entry invalid.
 */
const BAD_ENTRY = { mcp: { reader: { type: 'local', command: 'uvx reader' } } };

/** Changes the configuration of a project, as an editor or `git pull` would. */
function edit(project: string, fields: object): void {
  // The merge is shallow: a given field replaces the old one whole, so BAD_ENTRY also drops the
  // MCP entries that were there, while other fields such as "permission" stay.
  const file = join(project, '.zarn', 'zarn.jsonc');
  writeFileSync(file, JSON.stringify({ ...readJson(file), ...fields }));
}

it('a prompt in an open session has the configuration repaired, and then arrives', async () => {
  const { home, page, model, view, workspace } = await userWithScriptedModel();
  // The number makes the answers tell more than that something was said: "Answer 2" needs a model
  // that has received both prompts of the session.
  model.otherwise = ({ prompts }) => `Answer ${prompts.length}`;
  await view.start('First');
  await view.says('Answer 1');
  await view.idle();
  edit(workspace.path, BAD_ENTRY);
  await view.send('Second');
  await view.says('Answer 2');
  await page.getByRole('dialog').getByText('检测到1条MCP配置').waitFor();
  await page.getByRole('dialog').getByRole('button', { name: '全部忽略' }).click();

  edit(workspace.path, { agent: { helper: { mode: 'bogus', prompt: 'My long text' } } });
  await view.send('Third');
  await view.says('Answer 3');
  const kept = join(workspace.path, '.zarn', 'zarn-pending-agent.json');
  await page.getByRole('dialog').getByText(kept).waitFor();
  await page.getByRole('dialog').getByRole('button', { name: '打开文件' }).click();
  await until('the file to be opened', () => home.log().includes(`openConfigFile: ${kept}`));
});

it('a job and a phone get the repair too, and the notice leads to the project that was repaired', async () => {
  const { home, page, program, agent, model } = await userWithScriptedModel();
  model.otherwise = 'Done.';
  const { id: workspaceId, path } = await agent.addWorkspace(home.makeFolder('other'), 'allow');
  await page.reload();
  const { data: proxy } = await program.request('halden:enableMobileProxy', { workspaceId });
  const phone = new PhoneApp(`http://127.0.0.1:${proxy?.port}`, proxy?.mobileToken ?? '');
  const { id } = await phone.call<{ id: string }>('/session', {});

  edit(path, BAD_ENTRY);
  await phone.call(`/session/${id}/prompt_async`, { parts: [{ type: 'text', text: 'From the phone' }] });
  await page.getByRole('dialog').getByRole('button', { name: '立即查看' }).click();
  const settings = new SettingsWindow(page);
  await settings.panel
    .getByRole('listitem')
    .filter({ hasText: 'reader' })
    .getByRole('button', { name: '忽略' })
    .waitFor();
  await settings.panel.getByRole('listitem').filter({ hasText: 'velmor-browser' }).waitFor();

  edit(path, { instructions: 'RULES.md' });
  // This schedule is due at midnight on 1 January, so in practice the run below comes from
  // cron:runNow.
  const input = { name: 'Report', prompt: 'Report', cron: '0 0 1 1 *' };
  const { data: created } = await program.request('cron:createJob', { workspaceId, input });
  await program.request('cron:runNow', { workspaceId, id: created?.job.id ?? '' });
  expect(await program.hears('cron:runFinished')).toMatchObject({ run: { status: 'succeeded' } });
});

it('a repair that the user has refused is not offered again by itself', async () => {
  const { home, page, program, agent, view, model } = await userWithScriptedModel();
  model.otherwise = 'Done.';
  await view.start('First');
  await view.says('Done.');
  const workspace = await agent.defaultWorkspace();
  edit(workspace.path, { mcp: 'no map' });
  await view.editor.fill('Second');
  await view.editor.press('Enter');
  const question = page.getByRole('dialog', { name: '工作区配置有误，无法启动' });
  await question.getByRole('button', { name: '取消（放弃启动）' }).click();
  await program.notice('消息未发送');
  // Splitting gives one piece more than there are matches: three failures in the log make four
  // pieces, hence the subtraction.
  const failures = () => home.log().split('[SidebarSessions] refresh failed').length - 1;
  const before = failures();
  // Its new row makes the sidebar load the list again.
  await agent.openSession(workspace);
  // With 3 failures before, this waits for 5. Every failed load is a chance to ask the question
  // again, and the count of questions below must still be one.
  await until('two more attempts to load the list', () => failures() > before + 1);
  expect(await program.heard('haldenConfigErrorAsk')).toHaveLength(1);

  // The editor is not filled again, so this also needs the text of the unsent prompt to be still
  // there.
  await view.editor.press('Enter');
  await question.getByRole('button', { name: /^重置为默认配置/ }).click();
  await view.says('Second');
});
