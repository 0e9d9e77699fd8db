/*
 * Drives the running program through its settings pages and then looks at the real files: what a
 * feedback upload contains, what outlives a cleared cache or a full reset, and what is left of a
 * deleted conversation. The method is to plant a recognisable text or file first and to search for
 * it afterwards. A check for absence therefore comes with a check that the thing was there, or
 * that the search covers it. The second and third tests also stop the program and start it again,
 * so that they see what was stored and not what a process still remembers.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { zipEntries } from '../../packages/main/core/testing/zip-entries.ts';
import { until } from '../../shared/testing/until.ts';
import { ConversationView } from '../session/testing/conversation-view.ts';
import { userWithScriptedModel } from '../session/testing/scripted-user.ts';
import { SettingsWindow } from '../testing/settings-window.ts';
import { WorkSidebar } from '../testing/work-sidebar.ts';
import { userAtWork, WorkWindow } from '../testing/work-window.ts';

/**
 * Relative to the user data folder. The first two tests plant agent logs, skills and cache files
 * below it.
 */
const AGENT = 'velmor-data/velmor-dev-data';

/**
 * Creates missing parent folders and overwrites an existing file. It returns the full path, so
 * that a test can collect paths and later filter them with existsSync.
 */
function plant(folder: string, name: string, content = 'planted'): string {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

it('uploads the logs with the feedback, without their secrets', async () => {
  const { page, program, home, cloud, sessionToken, agent } = await userAtWork();
  // The same marker appears at two depths. Here the quotes are plain, but as the body of the next
  // value this text is a string inside JSON, so its quotes arrive escaped. A filter that knows
  // only the plain form would leave the nested marker in the upload.
  const secrets = JSON.stringify({ apiKey: 'PLANTED', headers: { Authorization: 'Bearer PLANTED' } });
  const paths = JSON.stringify({ path: 'C:\\Users\\PLANTED\\a.txt', body: secrets });
  const plain = [
    'Authorization: Bearer PLANTED',
    'Authorization: Basic PLANTED',
    'password="PLANTED"',
    '?api_key=PLANTED',
  ];
  // The last message has no marker. Finding it in the upload shows that the log was sent to its
  // end, so the missing markers cannot be explained by a log that was cut short.
  for (const message of [...plain, secrets, paths, 'the last line']) {
    await program.send('log:write', { level: 'error', source: 'renderer', category: 'general', message });
  }
  // This file does not pass through log:write, so it checks that the agent's own logs are
  // collected and filtered as well.
  plant(home.userData, `${AGENT}/xdg/data/zarn/log/planted.log`, secrets);

  const settings = new SettingsWindow(page);
  await settings.open('帮助与反馈');
  await settings.panel.getByRole('textbox').fill('打开很慢');
  await settings.panel.getByRole('button', { name: '提交' }).click();
  await program.notice('日志反馈已提交');

  const [file = ''] = readdirSync(join(cloud.data, 'feedback'));
  // The remark is a JSON text within the JSON file, so it is parsed a second time below.
  const { content, fileKey, remark } = JSON.parse(readFileSync(join(cloud.data, 'feedback', file), 'utf8'));
  expect(content).toBe('打开很慢');
  expect(JSON.parse(remark)).toMatchObject({ zarnVariant: 'standard', zarnAiVersion: expect.stringMatching(/^\d/) });
  // The feedback holds only the key of the archive. Fetching it back from the cloud means that the
  // checks read the bytes that were really uploaded.
  const download = await fetch(`${cloud.origin}/api/v1/file/view/jump/${fileKey}`);
  const entries = zipEntries(Buffer.from(await download.arrayBuffer()));
  const text = Object.values(entries).join('\n');
  // The local log must still hold the marker. Otherwise its absence from the upload would prove
  // nothing.
  expect(home.log()).toContain('PLANTED');
  expect(Object.keys(entries).join()).toContain('-planted.log');
  expect(text).toContain('the last line');
  // Picks the server's tokens by field name and drops empty values, because every text contains
  // the empty string and the check below would then fail. At least one must remain, or the loop
  // would not test them at all.
  const tokens = Object.entries(await agent.ensureStarted()).filter(([name, value]) => /token/i.test(name) && value);
  expect(tokens.length).toBeGreaterThan(0);
  for (const secret of ['PLANTED', sessionToken, ...tokens.map(([, value]) => value)])
    expect(text).not.toContain(secret);
  // Nothing may stay behind in the temporary folder once the feedback is submitted.
  expect(readdirSync(join(home.userData, 'temp'))).toEqual([]);
});

it('keeps sessions, skills and work items when the cache is cleared, and nothing after a full reset', async () => {
  const { page, program, home, model, view, start, workspace } = await userWithScriptedModel();
  model.reply([{ text: 'An answer to keep.' }]);
  await view.start('Yesterday');
  await view.says('An answer to keep.');
  await view.idle();
  const workspaceId = workspace.id;
  const input = { workspaceId, type: 'bug', title: 'A task to keep' };
  expect((await program.request('digitalEmployee:createWorkItem', { input })).code).toBe(0);
  const kept = [plant(home.userData, `${AGENT}/config/zarn/skills/mine/SKILL.md`)];
  // One file in each of two cache places. Both must go, while the skill planted above stays.
  const caches = [`${AGENT}/xdg/cache/a`, 'zarn-home/a'].map((name) => plant(home.userData, name));

  await new SettingsWindow(page).open('系统设置');
  // The names must match exactly, because Playwright otherwise accepts a part of a name, and the
  // last name is contained in the second.
  for (const name of ['管理数据', '清除缓存', '清除']) await page.getByRole('button', { name, exact: true }).click();
  await program.notice('缓存已清除，下次启动时会自动重建');
  await page.getByText('Zarn Home 沙箱', { exact: true }).waitFor({ state: 'detached' });
  // One comparison covers both directions: a lost skill makes the list too short, a surviving
  // cache file makes it too long.
  expect([...kept, ...caches].filter(existsSync)).toEqual(kept);

  // A running server would still return the sessions of a deleted database.
  await program.stop();
  const { program: next } = await start();
  await new WorkWindow(next).reaches('ready');
  await next.page.getByRole('complementary').first().getByText(/^任务/).first().click();
  const nextView = new ConversationView(next.page);
  await nextView.open('Yesterday');
  await nextView.says('An answer to keep.');
  const items = (await next.request('digitalEmployee:listWorkItems', { workspaceId })).data?.items;
  expect(items?.map(({ title }) => title)).toEqual(['A task to keep']);

  // Checked by its own path at the end, so it must disappear whether or not the inventory lists
  // it.
  const copy = plant(home.userData, 'work-settings.json.unreadable-1766836800000.bak');
  const listed = (await next.request('app:get-cleanup-inventory')).data?.map(({ path }) => path) ?? [];
  // Further entries are allowed, but these must be there. With an empty inventory the final check
  // would say nothing about them.
  expect(listed).toEqual(
    expect.arrayContaining(['userInfo.json', 'window-profile', 'logs'].map((name) => join(home.userData, name))),
  );
  // Requests that the pages still send until the end must not create a file again.
  await next.page.evaluate(`setInterval(() => fetch('app://workspace/bootstrap'), 20)`);
  await new SettingsWindow(next.page).open('系统设置');
  for (const name of ['管理数据', '完全重置并退出', '确认重置', '删除并退出']) {
    await next.page.getByRole('button', { name, exact: true }).click();
  }
  // The files are examined only after the program has ended by itself with code 0.
  expect(await next.host.ended).toBe(0);
  expect([...listed, copy, join(home.folder, '.cache/Velmor/window-profile')].filter(existsSync)).toEqual([]);
  expect(home.servers()).toEqual([]);
});

it('keeps nothing of a deleted conversation on the disk, and forgets those that an earlier version has stored', async () => {
  const { program, home, model, view, work, workspace, start } = await userWithScriptedModel();
  model.reply([{ text: 'The word is PLANTED-ANSWER.' }]);
  await view.start('A secret');
  await view.says('PLANTED-ANSWER');
  await view.idle();
  // The page now reads the list and the conversation from the server.
  await work.reload();
  const sidebar = new WorkSidebar(program);
  await sidebar.root.getByText(/^任务/).first().click();
  await view.open('A secret');
  await view.says('PLANTED-ANSWER');
  const [session] = await sidebar.serverSessions(workspace.id);
  await sidebar.chooseForSession(session?.id ?? '', '删除会话');
  await sidebar.dialog.getByRole('button', { name: '确认' }).click();
  // Polled, because the server may still list the session for a moment after the confirmation.
  await expect.poll(() => sidebar.serverSessions(workspace.id)).toEqual([]);

  await program.stop();
  // Browser processes can write to their cache until they end, so a search before that could miss
  // a late file.
  await until('the browser to end', () => home.processes().length === 0);
  // Looks only at paths that contain "Cache". The search at the end of the test has no such
  // filter.
  const cached = () => home.filesHolding('PLANTED-ANSWER').filter((path) => path.includes('Cache'));
  expect(cached()).toEqual([]);

  plant(home.folder, '.cache/Velmor/window-profile/Default/Cache/Cache_Data/f_000001', 'PLANTED-ANSWER');
  // Together with the planted cache file, this makes the profile look like one from an earlier
  // version. Without force, rmSync throws if the file is missing, so the line also requires that
  // the first run has created it.
  rmSync(join(home.userData, 'window-profile/no-answers-in-cache'));
  const { program: next } = await start();
  await new WorkWindow(next).reaches('ready');
  // Now no file in the home may hold the answer, and the planted one must go without any action by
  // the user. Polling allows the removal to finish after the window is ready.
  await expect.poll(() => home.filesHolding('PLANTED-ANSWER')).toEqual([]);
});
