/*
 * Takes installed copies of the older version through updates from the local cloud's feed, and
 * checks the windows, the events and the version folders on disk. The cloud and the packed
 * archives are shared by all tests, while installedUser() gives each test its own home and
 * installation. Faults are planted on the feed just before the request that should meet them. The
 * tests cover spoiled downloads, kills in the middle of an update, the switch to the new version
 * at a quit, and a checkout that must not be replaced.
 */
import { existsSync, readdirSync, readlinkSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { RunningCloud } from '../../platform/cloud/testing/running-cloud.ts';
import { until } from '../../shared/testing/until.ts';
import { PageAgent } from '../testing/page-agent.ts';
import { type ProgramOptions, RunningProgram } from '../testing/running-program.ts';
import { TestHome } from '../testing/test-home.ts';
import { WorkWindow } from '../testing/work-window.ts';
import { NEWER, NEWER_FILE, OLDER, PackedVersions } from './testing/packed-versions.ts';

/**
 * The cloud offers the release for the architecture of this machine, so the path has to name the
 * same one.
 */
const FEED = `/release/linux/${process.arch}`;
/** The program waits 15 seconds before it reports a stall. */
const LIMIT_MS = 480_000;

let cloud: RunningCloud;
/**
 * The packed versions receive this key when they are packed; the checkout test passes it through
 * the environment instead.
 */
let publicKey: string;
let packed: PackedVersions;

beforeAll(async () => {
  cloud = await RunningCloud.start();
  ({ publicKey } = await cloud.control<{ publicKey: string }>('GET', 'release-key'));
  packed = await PackedVersions.offeredBy(cloud);
});
afterAll(() => Promise.all([cloud.stop(), packed.remove()]));

/**
 * Gives each user a phone number of their own. One digit completes the eleven, which is enough for
 * nine users.
 */
let users = 0;

/** A user who has unpacked the older version into their home. */
async function installedUser() {
  const home = new TestHome();
  onTestFinished(() => home.remove());
  const root = await packed.install(join(home.folder, 'apps'));
  users += 1;
  const phone = `1380013900${users}`;
  // The options come last and can replace the launcher, even with undefined, as the checkout test
  // does.
  const start = (options?: Partial<ProgramOptions>) =>
    RunningProgram.start({ home, cloud, launcher: join(root, 'velmor'), ...options });

  async function startAtWork(options?: Partial<ProgramOptions>) {
    const program = await start(options);
    await program.signIn(phone);
    const work = new WorkWindow(program);
    await work.reload();
    return { program, work, button: (name: string) => work.sidebar.getByRole('button', { name, exact: true }) };
  }
  // Hidden folders are listed too, so a comparison with the exact list also proves that no partial
  // download is left.
  const versions = () => readdirSync(join(root, 'versions')).sort();
  return { home, root, start, startAtWork, versions, current: () => readlinkSync(join(root, 'current')) };
}

/**
 * The tests go on without clearing a fault on the feed, so they count on it being used up by one
 * request.
 */
const spoil = (file: string, fault: object) => cloud.control('POST', 'fault', { path: `${FEED}/${file}`, ...fault });
const versionOf = async (program: RunningProgram) => (await program.request('getAppVersion')).data.version;

/** The update window shows the reason, and closes at its button. */
async function dismissError(program: RunningProgram, reason: string): Promise<void> {
  const context = program.page.context();
  const page = await until('the update window', () => context.pages().find((each) => each.url().endsWith('update')));
  await page.getByText(reason).waitFor();
  // Dispatching the event skips the checks and waits of a real click, in a window that closes in
  // response.
  await page.getByRole('button', { name: '确定' }).dispatchEvent('click');
  await until('the update window to close', () => page.isClosed());
}

it('installs nothing from a spoiled feed, then updates and starts again with the data', async () => {
  const { home, root, start, startAtWork, versions, current } = await installedUser();
  const { program, button } = await startAtWork();
  const agent = new PageAgent(program);
  await cloud.control('POST', 'replies', [{ text: 'Kept across versions' }]);
  const session = await agent.openSession(await agent.defaultWorkspace());
  await session.prompt('Remember this');
  await session.event('session.idle');
  await button('发现新版本').waitFor();

  const record = (await (await fetch(`${cloud.origin}${FEED}/latest.json`)).json()) as { size: number };
  // The record keeps its old signature while its hash changes, so the two no longer belong
  // together. A SHA-512 hash has 128 hex digits.
  await spoil('latest.json', { status: 200, body: { ...record, sha512: '0'.repeat(128) } });
  expect((await program.request('checkForUpdate', { manual: true })).code).toBe(-1);
  await dismissError(program, '签名无效');

  // Another check fetches the genuine record, so that the next fault concerns the archive alone.
  await program.request('checkForUpdate', { manual: true });
  // The body is exactly as long as the real archive, so its size cannot give it away, only its
  // content.
  await spoil(NEWER_FILE, { status: 200, body: 'x'.repeat(record.size) });
  await button('发现新版本').click();
  await dismissError(program, '已损坏');

  await program.request('checkForUpdate', { manual: true });
  await spoil(NEWER_FILE, { cut: true, afterBytes: 100_000 });
  await button('发现新版本').click();
  // Depending on the moment of the cut, Node.js words the error in one way or the other.
  await program.hears('updater:download-paused', ({ reason }) =>
    /^network-error: (socket hang up|.*ECONNRESET)/.test(reason),
  );

  // Unlike the cut, this leaves the connection open and silent, so no network error comes and the
  // program has to notice the stall itself.
  await spoil(NEWER_FILE, { hang: true, afterBytes: 100_000 });
  await button('重试').click();
  // The button is still there from the previous pause. Without waiting for it to vanish, the next
  // line would be satisfied before the stall.
  await button('重试').waitFor({ state: 'hidden' });
  await button('重试').waitFor({ timeout: LIMIT_MS });
  await program.hears('updater:download-paused', ({ reason }) => /^stall-\d+s$/.test(reason));
  expect(await button('重试').getAttribute('title')).toBe('下载停滞或网络连接已中断');
  // Polled, because the partial download may be removed only after the pause is reported.
  await expect.poll(versions, { timeout: LIMIT_MS }).toEqual([OLDER]);
  // With no complete download there is nothing to install, so the request must fail before any
  // progress is reported.
  expect(await program.request('installUpdate')).toEqual({ code: -1, message: '安装更新失败' });
  expect(await program.heard('updater:install-progress')).toEqual([]);

  await button('重试').click();
  await button('立即重启').waitFor();
  // The new version now lies beside the old one, but the link still names the old one; the switch
  // comes with the restart.
  expect([versions(), current()]).toEqual([[OLDER, NEWER], `versions/${OLDER}`]);

  // Holds the model's answer back for eight minutes, so that the task is still running when the
  // restart is requested.
  await cloud.control('POST', 'fault', { path: '/v1/chat/completions', delayMs: LIMIT_MS });
  await session.prompt('A long task');
  const answerWith = async (name: string) => {
    await button('立即重启').dispatchEvent('click');
    const question = await program.dialog();
    await question.getByText('重启会中断这些任务').waitFor();
    // The click closes the window that evaluate() runs in. The timer delays it until evaluate()
    // has been able to return.
    await question.getByRole('button', { name }).evaluate((element) => void setTimeout(() => element.click()));
    await until('the question to close', () => question.isClosed());
  };
  // The question appears only because of a running task, so the restart must not be requested
  // earlier.
  await until('the task to run', async () => (await program.request('logout:check-running')).data?.running);
  await answerWith('取消');
  await button('立即重启').waitFor();
  expect(await program.heard('updater:install-progress')).toEqual([]);
  await answerWith('继续重启');
  expect(await program.host.ended).toBe(0);
  // The new version must not meet the delayed answers.
  await cloud.control('DELETE', 'fault');
  expect(home.log()).toContain('update quit passed through');

  // Matches on the folder of the new version, so processes left from the old one do not count.
  const running = (path: string) =>
    home.processes().find(({ command }) => command.includes(`${root}/versions/${NEWER}/${path}`));
  await until('the new version to start its agent server', () => running('packages/main/resouces/halden-server'));
  // That process is no child of the test, so the test drives another start. It must not find the debugging port of a
  // browser that is just ending.
  process.kill((await until('the new host', () => running('packages/main/main.mjs'))).pid);
  await until('all its processes to end', () => home.processes().length === 0);
  const newer = await start();
  expect(await versionOf(newer)).toBe(NEWER);
  const work = new WorkWindow(newer);
  await work.reaches('ready');
  const reopened = new PageAgent(newer);
  await reopened.ensureStarted();
  const { id } = await reopened.defaultWorkspace();
  // The session was created under the old version; finding its reply by the same id shows that the
  // data survived.
  expect(JSON.stringify(await reopened.call(`/workspace/${id}/sessions/${session.id}/snapshot`))).toContain(
    'Kept across versions',
  );
  await newer.request('checkForUpdate', { manual: true });
  await newer.hears('updater:update-not-available');
  await newer.stop();
});

it('leaves a version that starts wherever it is killed, and switches at a plain quit', async () => {
  const { home, root, start, versions, current } = await installedUser();
  // A download is first written to a hidden folder inside versions. The folder can exist before
  // its archive does, hence the last filter.
  const staged = () =>
    versions()
      .filter((name) => name.startsWith('.'))
      .map((name) => join(root, 'versions', name, 'package.tar.gz'))
      .filter(existsSync);
  // Checking the version here also proves, for each start after a kill, that the old version still
  // runs.
  async function startDownloading(): Promise<RunningProgram> {
    const program = await start();
    expect(await versionOf(program)).toBe(OLDER);
    await program.request('checkForUpdate', { manual: true });
    await program.request('downloadUpdate');
    return program;
  }

  // The download stops after 100,000 bytes, so the first kill is sure to hit an unfinished
  // archive.
  await spoil(NEWER_FILE, { hang: true, afterBytes: 100_000 });
  const downloading = await startDownloading();
  await until('the first bytes', () => staged().some((path) => statSync(path).size > 0));
  await downloading.stop('SIGKILL');

  const unpacking = await startDownloading();
  // All bytes have arrived but the update is not yet reported as ready, so this kill aims at the
  // unpacking.
  await unpacking.hears('updater:download-progress', ({ transferred, total }) => transferred === total);
  await unpacking.stop('SIGKILL');

  const waiting = await startDownloading();
  await waiting.hears('updater:update-downloaded');
  // SIGKILL leaves no time for work at the end, so even a finished update is not switched to.
  await waiting.stop('SIGKILL');

  const quitting = await startDownloading();
  await quitting.hears('updater:update-downloaded');
  // SIGTERM lets the program quit in order, and this is when the link moves to the new version.
  await quitting.stop('SIGTERM');
  expect([versions(), current()]).toEqual([[OLDER, NEWER], `versions/${NEWER}`]);
  const newer = await start();
  expect(await versionOf(newer)).toBe(NEWER);
  await newer.stop();
  expect(home.log()).not.toContain('Update error');
});

it('does not replace a checkout, and says so', async () => {
  const { startAtWork } = await installedUser();
  // Without a launcher the program runs from the checkout. The update is still offered, but
  // accepting it shows a message that names the git command.
  const { program, button } = await startAtWork({
    launcher: undefined,
    environment: { VELMOR_UPDATE_KEY: publicKey },
  });
  await button('发现新版本').click();
  await dismissError(program, 'git pull');
  await program.stop();
});
