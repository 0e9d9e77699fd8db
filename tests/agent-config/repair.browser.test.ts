/*
 * Damages configuration files of workspaces, or the global one, and follows the repair through
 * dialogs, log, pending files and copies. Two kinds of damage are used: an invalid entry, which
 * can be moved out, and text that does not parse, which can only be replaced as a whole. A
 * diagnosis stays open until the user has answered, so the cases start it without waiting, click
 * in the page, and then await its result. Small helpers read and write the folders directly on
 * disk, past the host.
 */
import { chmodSync, readdirSync, renameSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WorkspaceRecord } from '@velmor/shared/actions/workspace';
import type { Page } from 'playwright-core';
import { describe, expect, it, onTestFinished } from 'vitest';
import { readJson, readText } from '../../packages/main/agent-config/testing/test-host.ts';
import { until } from '../../shared/testing/until.ts';
import { signedInUser } from '../testing/new-user.ts';
import { ENTRY_SCRIPT } from '../testing/running-program.ts';
import type { TestHome } from '../testing/test-home.ts';
import { userAtWork, WorkWindow } from '../testing/work-window.ts';

type User = Awaited<ReturnType<typeof signedInUser>>;

/**
 * The url and the timeout are what the validation rejects. The header is there so that the cases
 * can look for its value in the log.
 */
const BAD = { type: 'remote', url: 'ftp://example.com', timeout: -1, headers: { 'X-Key': 'secret-of-the-entry' } };
/**
 * Valid, so a repair has to leave it in place, and disabled, so the command is not needed.
 */
const GOOD = { type: 'local', command: ['true'], enabled: false };
/**
 * JSONC allows the comment. The braces that are never closed are what breaks it.
 */
const UNPARSABLE = '{ "permission": "allow", // half an edit\n "mcp": {';
/** Root may write any file unless it drops that capability. */
const BOUND_BY_FILE_MODES =
  process.getuid?.() === 0
    ? { launcher: 'setpriv', arguments: ['--bounding-set', '-dac_override', process.execPath, ENTRY_SCRIPT] }
    : {};

const configOf = (agentFolder: string) => join(agentFolder, 'zarn.jsonc');
const globalFolder = (home: TestHome) => join(home.userData, 'velmor-data', 'velmor-dev-data', 'config', 'zarn');
const choose = (page: Page, name: RegExp) => page.getByRole('dialog').getByRole('button', { name }).click();
/**
 * Replaces whole top-level fields and keeps the others. It reads the file first, so it cannot be
 * used once the file holds UNPARSABLE.
 */
const edit = (folder: string, fields: object) =>
  writeFileSync(configOf(folder), JSON.stringify({ ...readJson(configOf(folder)), ...fields }));
/**
 * Pairs of name and text, for comparing a folder before and after. Subfolders and links in it are
 * left out, but the folder itself may be a link.
 */
const filesIn = (folder: string, prefix = '') =>
  readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.startsWith(prefix))
    .map(({ name }) => [name, readText(folder, name)]);
const brokenCopies = (folder: string) => filesIn(folder, 'zarn.jsonc.broken-').map(([, text]) => text);

/**
 * Shows that the workspace still asks, by having the scripted model call a command that would
 * leave a file named "unasked". The request is rejected and the session runs to its end before the
 * folder is checked, so a late command would be noticed too.
 */
async function expectAskedBeforeCommand({ cloud, agent }: User, workspace: WorkspaceRecord): Promise<void> {
  const call = { name: 'bash', input: { command: 'touch unasked' } };
  await cloud.control('POST', 'replies', [{ toolCalls: [call] }, { text: 'Well.' }]);
  const session = await agent.openSession(workspace);
  await session.prompt('Go');
  await session.answer((await session.event('permission.asked')).id, 'reject');
  await session.event('session.idle');
  expect(readdirSync(workspace.path)).not.toContain('unasked');
}

describe('a broken agent configuration', () => {
  it('moves its invalid MCP entry to the pending file at the next launch, and tells the signed-in user', async () => {
    const { home, start, program, agent } = await signedInUser();
    await agent.ensureStarted();
    // The next launch therefore begins signed out, and the repair happens before there is a user
    // to tell. The notice has to wait for the sign-in below.
    await program.request('logout');
    await program.stop();
    expect(home.log()).not.toContain('attempting interactive config recovery');
    const folder = join(home.defaultWorkspace, '.zarn');
    edit(folder, { mcp: { bad: BAD, good: GOOD } });

    const next = (await start()).program;
    await until('the repair', () => home.log().includes('config recovered, retrying startAll'));
    await next.signIn();
    await new WorkWindow(next).reload();
    await next.page.getByRole('dialog').getByText('检测到1条MCP配置').waitFor();
    await choose(next.page, /立即查看/);
    await next.page.getByRole('listitem').filter({ hasText: 'bad' }).getByRole('button', { name: '忽略' }).waitFor();

    expect(readJson(configOf(folder)).mcp).toEqual({ good: GOOD });
    // The entry is kept whole, with its header, so that nothing the user wrote is lost. The added
    // reason has one line for each rejected field, the timeout before the url.
    expect(readJson(folder, 'zarn-pending-mcp.json')).toEqual({
      bad: { ...BAD, _error: expect.stringMatching(/^↳ .* timeout\n↳ .* url$/), _removedAt: expect.any(String) },
    });
    expect(home.log()).not.toContain('secret-of-the-entry');
  });

  it('is kept as a copy when the host or a reset replaces it, and the agent still asks for permission', async () => {
    const user = await userAtWork();
    const { home, program, agent, page } = user;
    const workspace = await agent.addWorkspace(home.makeFolder('project'), 'smart');
    const folder = join(workspace.path, '.zarn');
    // The rules that belong to the mode "smart", to compare with those in the file after the
    // reset.
    const { permission } = readJson(configOf(folder));

    writeFileSync(configOf(folder), UNPARSABLE);
    await program.fetch('app://workspace/activate', { workspaceId: workspace.id, workspacePath: workspace.path });
    expect(brokenCopies(folder)).toEqual([UNPARSABLE]);
    await page
      .getByRole('dialog', { name: '部分数据已损坏' })
      .getByText(`${configOf(folder)}.broken-`)
      .waitFor();
    await choose(page, /^确定$/);
    await expectAskedBeforeCommand(user, workspace);

    await home.registrationDone();
    // The text differs from the first one, so the two copies can be told apart below.
    const lastEditedLongAgo = `${UNPARSABLE} "old"`;
    writeFileSync(configOf(folder), lastEditedLongAgo);
    // The clean-up of copies goes by age. A copy that took over this old time would look due at
    // once, yet it has to be there after the reset.
    utimesSync(configOf(folder), 0, 0);
    const diagnosis = program.request('halden:diagnoseWorkspace', { workspacePath: workspace.path });
    await page.getByRole('dialog', { name: '工作区配置有误，无法启动' }).getByText('语法错误').waitFor();
    await choose(page, /^重置为默认配置/);
    await program.notice('配置已恢复：配置已重置为默认');
    expect((await diagnosis).data).toEqual({ wasFixed: true });
    expect(brokenCopies(folder)).toEqual([UNPARSABLE, lastEditedLongAgo]);
    expect(readJson(configOf(folder)).permission).toEqual(permission);
    await expectAskedBeforeCommand(user, workspace);
  });

  it('leads to one question when it is the global one, however many workspaces use it', async () => {
    const user = await userAtWork();
    const { home, program, agent, page } = user;
    const other = await agent.addWorkspace(home.makeFolder('other'), 'allow');
    await home.registrationDone();
    const folder = globalFolder(home);
    writeFileSync(configOf(folder), UNPARSABLE);

    // Three requests at the same time, two of them for the same workspace, run into the same
    // global file. The one reset has to settle all of them.
    const diagnoses = [home.defaultWorkspace, other.path, other.path].map((workspacePath) =>
      program.request('halden:diagnoseWorkspace', { workspacePath }),
    );
    await page.getByRole('dialog', { name: '全局配置有误，无法启动' }).waitFor();
    await choose(page, /^重置为默认配置/);
    await Promise.all(diagnoses);
    // The list must have exactly one element. The file cannot be parsed, so there is no single
    // entry to take out and the automatic repair is not on offer.
    expect(await program.heard('haldenConfigErrorAsk')).toMatchObject([{ isGlobal: true, canSurgical: false }]);
    expect(brokenCopies(folder)).toEqual([UNPARSABLE]);
    await agent.call(`/workspace/${other.id}/sessions`);
  });

  it('leads to the same question after a reload, and can be repaired by hand or by the auto-fix', async () => {
    const { home, program, work, page } = await userAtWork();
    const folder = join(home.defaultWorkspace, '.zarn');
    // With the server stopped, the reload is what starts it again, now on the broken file.
    await program.request('halden:stop');
    edit(folder, { mcp: 'no map' });
    await page.reload();
    const first = await program.hears('haldenConfigErrorAsk');
    // The new page knows nothing of the question, so the host has to send it again. It still
    // counts as the first of two attempts.
    await page.reload();
    await page.getByRole('dialog').getByText('第 1 / 2 次').waitFor();

    // Repairing by hand gets rid of one error and brings another. The retry answers the request
    // from before the second reload, whose id must still be valid, and leads to a second question
    // that names the bad fields.
    edit(folder, { mcp: { bad: BAD, good: GOOD } });
    await program.send('halden:configErrorResolve', { requestId: first.requestId, choice: 'retry' });
    await page.getByRole('dialog').getByText('mcp.bad.timeout, mcp.bad.url').waitFor();
    await choose(page, /^自动修复/);
    await program.notice('已移除无效字段：mcp.bad');
    await work.reaches('ready');
    expect(readJson(configOf(folder)).mcp).toEqual({ good: GOOD });
    await until('the page to log the recovery', () => home.log().includes('Config recovered:'));
    expect(home.log()).not.toContain('secret-of-the-entry');
  });

  it('is repaired when its workspace is opened or activated, also through a linked parent folder', async () => {
    const { home, program, agent, work, page } = await userAtWork();
    // The path of the workspace goes through a link above it, while its own ".zarn" is an ordinary
    // folder. That may not be taken for the linked ".zarn" that a repair leaves alone.
    symlinkSync(home.makeFolder('real'), join(home.folder, 'linked'));
    const workspace = await agent.addWorkspace(home.makeFolder('linked', 'project'), 'allow');
    const folder = join(workspace.path, '.zarn');
    edit(folder, { mcp: { opened: BAD } });
    await work.reload();
    await page.getByRole('dialog').getByRole('listitem').filter({ hasText: 'opened' }).waitFor();

    // An activation would join the diagnosis, which continues until the server has restarted.
    await until('the restart', () => home.log().includes('zarn restarted for env refresh'));
    // Another workspace is selected.
    await choose(page, /立即查看/);
    await page.getByRole('listitem').filter({ hasText: 'opened' }).getByRole('button', { name: '忽略' }).waitFor();
    edit(folder, { mcp: { activated: BAD } });
    await program.fetch('app://workspace/activate', { workspaceId: workspace.id, workspacePath: workspace.path });
    // The second repair adds to the pending file. Had it written a new one, "opened" would be
    // gone.
    expect(Object.keys(readJson(folder, 'zarn-pending-mcp.json'))).toEqual(['opened', 'activated']);
    await agent.call(`/workspace/${workspace.id}/sessions`);
  });

  it.each([
    {
      obstacle: 'a linked ".zarn"',
      protect(folder: string) {
        // The content moves out of the workspace, and the host would have to write through the
        // link to repair it.
        renameSync(folder, `${folder}-elsewhere`);
        symlinkSync(`${folder}-elsewhere`, folder);
      },
    },
    {
      obstacle: 'a read-only folder',
      protect(folder: string) {
        chmodSync(folder, 0o555);
        // Without write permission the folder's files could not be deleted when the home is
        // removed.
        onTestFinished(() => chmodSync(folder, 0o755));
      },
    },
  ])('loses no file with $obstacle, whatever the user chooses', async ({ protect }) => {
    const { home, program, agent, page } = await userAtWork(BOUND_BY_FILE_MODES);
    const workspace = await agent.addWorkspace(home.makeFolder('project'), 'smart');
    const folder = join(workspace.path, '.zarn');
    edit(folder, { mcp: { bad: BAD } });
    // Nothing was repaired, so even a copy old enough to be deleted has to stay. It is part of the
    // comparison with "before".
    writeFileSync(join(folder, 'zarn.jsonc.broken-1'), 'due for the clean-up');
    utimesSync(join(folder, 'zarn.jsonc.broken-1'), 0, 0);
    protect(folder);
    const before = filesIn(folder);

    const diagnosis = program.request('halden:diagnoseWorkspace', { workspacePath: workspace.path });
    await choose(page, /^自动修复/);
    // The second question shows that the automatic repair has failed without giving up. The reset
    // then fails as well, and the diagnosis ends unfixed.
    await page.getByRole('dialog').getByText('第 2 / 2 次').waitFor();
    await choose(page, /^重置为默认配置/);
    expect((await diagnosis).data).toEqual({ wasFixed: false });
    expect(filesIn(folder)).toEqual(before);
    expect(await program.heard('haldenConfigRecovered')).toEqual([]);
  });
});
