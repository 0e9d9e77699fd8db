/*
 * Runs the program once so that its data exists, overwrites the stopped program's files with plain
 * text and starts it again on the same home. The notice then has to name a kept copy for each
 * entry of `files`, and stay away after a reload. A last start meets a session database with a
 * raised `user_version`.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Database } from '../../platform/agent-server/store/database.ts';
import { userAtWork, WorkWindow } from '../testing/work-window.ts';

test('damaged databases and lists of projects begin anew, and the user learns once where the old ones are', async () => {
  const { home, program, start } = await userAtWork();
  // The employees' database is made at the first request.
  await program.request('digitalEmployee:listEmployees', { workspaceIds: [] });
  await program.stop();
  const data = join(home.userData, 'velmor-data');
  const sessions = join(data, 'velmor-dev-data/xdg/data/zarn/sessions.db');
  const projects = join(home.userData, 'config/velmor-workspaces.json');
  const files = [sessions, join(data, 'digital-employee/velmor.sqlite'), projects];
  // With the agent server's own list, the projects would come back.
  for (const file of [...files, join(data, 'workspaces.json')]) {
    // A write-ahead log left beside the database could bring old pages back.
    rmSync(`${file}-wal`, { force: true });
    writeFileSync(file, 'damaged');
  }

  const { program: next } = await start();
  const notice = next.page.getByRole('dialog', { name: '部分数据已损坏' });
  const paths = notice.getByText('.bak');
  // Counting starts at zero, so this waits for the third path; `allTextContents` itself would not
  // wait.
  await paths.nth(2).waitFor();
  // The part before `.unreadable` is the old file's path, while the full path must exist on disk.
  expect(
    (await paths.allTextContents()).map((path) => [path.split('.unreadable')[0], existsSync(path)]).sort(),
  ).toEqual(files.map((file) => [file, true]).sort());
  await notice.getByRole('button', { name: '确定' }).click();
  await new WorkWindow(next).reload();
  expect(await notice.count()).toBe(0);

  await next.stop();
  new Database(sessions, ['user_version = 1000']).close();
  const { program: last } = await start();
  await last.page.getByText('任务对话由更新版本的 Velmor 保存').waitFor();
});
