/*
 * Checks how the program runs its Chromium browser: which ports it opens, who may ask the page
 * server, what happens to stored data after kills and disk trouble, and how a failed start is
 * explained. Most evidence comes from the operating system, such as process command lines, the
 * kernel's socket tables and the files in the home. `startAlone` starts a host without a test
 * driver, while `newUser().start` also gives access to the page. Each test has its own home.
 */
import { spawnSync } from 'node:child_process';
import {
  chmodSync,
  chownSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statfsSync,
  symlinkSync,
} from 'node:fs';
import { request } from 'node:http';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { freePort } from '../../platform/agent-server/testing/running-server.ts';
import { profileInMemory } from '../../platform/desktop-shell/chromium/storage-copy.ts';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { until } from '../../shared/testing/until.ts';
import { newUser } from '../testing/new-user.ts';
import { ENTRY_SCRIPT, HostProcess, type ProgramOptions, type RunningProgram } from '../testing/running-program.ts';
import type { TestHome } from '../testing/test-home.ts';

const LISTENING = '0A';
const LOOPBACK = '0100007F';
/** No account has this user id. */
const NOBODY = 54_321;

/** The browser's main process, the ancestor of all others. */
function browsersOf(home: TestHome) {
  // Chromium gives its child processes a `--type=` switch. The profile folder in the command line
  // sets the browser apart from the program's other processes.
  return home.processes().filter(({ command }) => command.includes('window-profile') && !command.includes('--type='));
}

/**
 * Finds the TCP ports on which one process listens. Its open handles are links such as
 * `socket:[12345]`, and the number in them is looked up in the kernel's tables.
 */
function listeningSockets(pid: number): { address: string; port: number }[] {
  const handles = readdirSync(`/proc/${pid}/fd`).map((handle) => {
    // A handle can be closed between the listing and this call. The substitute text matches no
    // socket.
    try {
      return readlinkSync(`/proc/${pid}/fd/${handle}`);
    } catch {
      return 'closed meanwhile';
    }
  });
  // These tables list the sockets of other processes too, hence the comparison with the handles.
  // The line `0: 0100007F:1F90 00000000:0000 0A ...` splits at spaces and colons, so field 1 is
  // the address, field 2 the port (1F90 is 8080), field 5 the state and field 13 the socket
  // number. The heading and empty lines fail the state check.
  return ['tcp', 'tcp6']
    .flatMap((table) => readFileSync(`/proc/net/${table}`, 'utf8').split('\n'))
    .map((line) => line.trim().split(/[\s:]+/))
    .filter((fields) => fields[5] === LISTENING && handles.includes(`socket:[${fields[13]}]`))
    .map(([, address = '', port = '']) => ({ address, port: Number.parseInt(port, 16) }));
}

function statusOf(port: number, path: string, headers: Record<string, string>): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const asking = request({ host: '127.0.0.1', port, path, headers, agent: false }, (answer) =>
      resolve(answer.resume().statusCode),
    );
    asking.on('error', reject).end();
  });
}

/**
 * `shown` is a function, because some callers expect a start that fails and must not wait for a
 * page.
 */
async function startAlone(environment: NodeJS.ProcessEnv = {}) {
  const { home, cloud } = await newUser();
  const host = new HostProcess({ home, cloud, environment });
  onTestFinished(async () => void (await host.stop()));
  return { home, host, shown: () => until('the page', () => home.log().includes('did-finish-load')) };
}

it('opens no debugging port by default, and its page server answers no other program', async () => {
  const { home, shown } = await startAlone();
  await shown();
  const [browser] = browsersOf(home);
  // Without a browser the pid would be 0, and reading its handles would throw. A missing browser
  // therefore cannot pass as one without ports.
  expect(listeningSockets(browser?.pid ?? 0)).toEqual([]);

  // The browser's command line maps the host name to the page server, so the port can be read from
  // it.
  const port = Number(/velmor\.localhost 127\.0\.0\.1:(\d+)/.exec(browser?.command ?? '')?.[1]);
  const paths = ['/index.html', '/ask', '/appfile?address=appfile:///etc/passwd', 'app://workspace/bootstrap'];
  // Each attempt resembles a request of the real page more closely, up to host, cookie and origin
  // together. Four paths with four sets of headers make sixteen refusals.
  const attempts: Record<string, string>[] = [
    {},
    { Host: 'velmor.localhost' },
    { Host: 'velmor.localhost', Cookie: 'shell=' },
    { Host: 'velmor.localhost', Cookie: `shell=${'0'.repeat(64)}`, Origin: 'http://velmor.localhost' },
  ];
  for (const path of paths) for (const headers of attempts) expect(await statusOf(port, path, headers), path).toBe(403);
  // Holds nothing, and the first window opens on it before the browser has its cookie.
  expect(await statusOf(port, '/empty', {})).toBe(403);
  expect(await statusOf(port, '/empty', { Host: 'velmor.localhost' })).toBe(204);
});

it('opens the debugging port on loopback only, and writes no secret into a file or command line', async () => {
  const { home, start } = await newUser();
  const { program } = await start();
  const sessionToken = await program.signIn();
  const [cookie] = await program.page.context().cookies();
  const secret = cookie?.value ?? '';
  const [browser] = browsersOf(home);
  // The list must match in length, so a second listening socket would fail the test as well.
  expect(listeningSockets(browser?.pid ?? 0)).toMatchObject([{ address: LOOPBACK }]);
  // Scripts in the page cannot read the cookie, although the browser sends it.
  expect(await program.page.evaluate('document.cookie')).toBe('');
  expect(browser?.command).not.toContain(secret);

  // The right secret is refused under another host name, as in a DNS rebinding attack.
  const port = Number(/MAP \S+ 127\.0\.0\.1:(\d+)/.exec(browser?.command ?? '')?.[1]);
  // This success shows that the secret is the right one, so the refusal below can only come from
  // the host name.
  expect(await statusOf(port, '/index.html', { Host: 'velmor.localhost', Cookie: `shell=${secret}` })).toBe(200);
  expect(await statusOf(port, '/index.html', { Host: 'evil.example', Cookie: `shell=${secret}` })).toBe(403);

  // The files are searched after the browser has ended, so that anything it writes while closing
  // is included.
  await program.stop();
  await until('the browser to end', () => browsersOf(home).length === 0);
  expect([...home.filesHolding(secret), ...home.filesHolding(sessionToken)]).toEqual([]);
});

it('ends its browser when it is killed, and the next start has the data that the pages had stored', async () => {
  const { home, start } = await newUser();
  const first = await start();
  await first.program.page.evaluate(`localStorage.setItem('kept', 'yes')`);
  const [browser] = browsersOf(home);
  // SIGKILL leaves the host no time to clean up, so the browser's end cannot depend on it.
  await first.program.host.stop('SIGKILL');

  const second = await start();
  expect(await second.program.page.evaluate(`localStorage.getItem('kept')`)).toBe('yes');
  expect(browsersOf(home).map(({ pid }) => pid)).not.toContain(browser?.pid);
  await second.program.host.stop('SIGKILL');
  await until('the browser to end', () => !home.processes().some(({ command }) => command.includes('window-profile')));

  // A container leaves this lock behind, and its next run has another host name.
  const lock = join(home.userData, 'window-profile', 'SingletonLock');
  rmSync(lock, { force: true });
  // Chromium's lock is a link whose target consists of host name and process id. The old one goes
  // first, because a link cannot be created over an existing file. The start that follows is the
  // check: it must not be stopped by the lock.
  symlinkSync(`other-machine-${process.pid}`, lock);
  await start();
});

it('writes what the pages store to the disk at once, also when they store something again and again', async () => {
  const { home, start } = await newUser();
  const { page } = (await start()).program;
  // By default, Chromium would write one of them a minute.
  for (let index = 0; index < 8; index += 1) {
    // The text differs in every round, so a find on the disk cannot stem from an earlier write.
    const text = `sentence-${index}-${process.pid}`;
    await page.evaluate(`localStorage.setItem('draft', '${text}')`);
    await until('the text on the disk', () => home.filesHolding(text).length > 0);
  }
});

it('keeps what the pages have stored when the browser has deleted its database, as after a full disk', async () => {
  const { home, start } = await newUser();
  const first = (await start()).program;
  await first.page.evaluate(`localStorage.setItem('kept', 'yes')`);
  await first.stop();

  const { program } = await start();
  const database = join(home.userData, 'window-profile', 'Default', 'Local Storage', 'leveldb');
  // What the browser writes from now on goes to deleted files.
  renameSync(database, `${database}-deleted`);
  rmSync(`${database}-deleted`, { recursive: true });
  await program.page.evaluate(`localStorage.setItem('draft', 'typed-later')`);
  // The browser's own database is gone from its path, so the text can only be found in a copy made
  // elsewhere. The program must not stop before that copy exists.
  await until('the copy', () => home.filesHolding('typed-later').length > 0);
  await program.stop();

  const { page } = (await start()).program;
  const stored = () => page.evaluate(`[localStorage.getItem('kept'), localStorage.getItem('draft')]`);
  expect(await stored()).toEqual(['yes', 'typed-later']);
  // A value that came back from the copy must also stay deleted, and not return with the next
  // load.
  await page.evaluate(`localStorage.removeItem('draft')`);
  await page.reload();
  expect(await stored()).toEqual(['yes', null]);
});

it('keeps what the pages have stored when it starts on a full disk', async ({ skip }) => {
  const { home, start } = await newUser();
  const disk = home.makeFolder('.config', 'Velmor');
  // Serves both for mounting and, with `remount`, for resizing the mounted disk. It returns false
  // where mounting is not permitted, and the test is then skipped.
  const mount = (...options: string[]) => spawnSync('mount', ['-t', 'tmpfs', ...options, 'disk', disk]).status === 0;
  skip(!mount('-o', 'size=200m'), 'this machine lets the test mount no disk of its own');
  // This folder lies outside the small disk, so the test has to remove it itself.
  const inMemory = profileInMemory(join(disk, 'window-profile'));
  onTestFinished(() => {
    spawnSync('umount', ['--lazy', disk]);
    rmSync(inMemory, { recursive: true, force: true });
  });
  // The driver looks for the browser's port in the user's folder.
  symlinkSync(inMemory, join(disk, 'in-memory'));
  const stored = (program: RunningProgram) =>
    program.page.evaluate(`['kept', 'deleted', 'typed'].map((key) => localStorage.getItem(key))`);
  const first = (await start()).program;
  await first.page.evaluate(`localStorage.setItem('kept', 'yes'); localStorage.setItem('deleted', 'yes')`);
  await first.stop();

  // The new size is exactly what is in use. With 10,000 used blocks of 4096 bytes, the disk
  // shrinks to 40,960,000 bytes and has no room left.
  const { blocks, bfree, bsize } = statfsSync(disk);
  expect(mount('-o', `remount,size=${(blocks - bfree) * bsize}`)).toBe(true);
  // Each round reads before it changes anything. The first must see the data from before the disk
  // was full, the second the changes that the first made on the full disk.
  for (const expected of [
    ['yes', 'yes', null],
    ['yes', null, 'on the full disk'],
  ]) {
    const { program } = await start();
    expect(await stored(program)).toEqual(expected);
    await program.page.evaluate(
      `localStorage.removeItem('deleted'); localStorage.setItem('typed', 'on the full disk')`,
    );
    await program.stop();
  }

  // Once there is room again, the changes made on the full disk must still be there, including the
  // deletion.
  expect(mount('-o', 'remount,size=200m')).toBe(true);
  expect(await stored((await start()).program)).toEqual(['yes', null, 'on the full disk']);
});

it('lets the user answer the page’s request for a folder', async () => {
  const { home, start } = await newUser();
  const { program } = await start();
  const folder = home.makeFolder('项目');
  // Not awaited here, because the answer comes only after the folder has been chosen below.
  const answer = program.fetch('app://dialog/pick-folder', {});
  await program.choosePath(folder);
  expect(JSON.stringify((await answer).data)).toContain(folder);
});

it('ends when its browser is killed', async () => {
  const { home, host, shown } = await startAlone();
  await shown();
  for (const { pid } of browsersOf(home)) process.kill(pid, 'SIGKILL');
  expect(await host.ended).toBe(0);
});

it.each([
  ['no display', {}],
  ['a display that is not there', { DISPLAY: ':4711' }],
])('runs headless with %s, and says how to see its windows', async (_name, environment) => {
  const { host, shown } = await startAlone(environment);
  await shown();
  await until('the message', () => /headless.*VELMOR_DEBUG_PORT/.test(host.output));
});

it('stores the user’s data in the XDG folders', async () => {
  const { home, cloud } = await newUser();
  const chosen = home.makeFolder('elsewhere');
  const host = new HostProcess({ home, cloud, environment: { XDG_CONFIG_HOME: chosen } });
  onTestFinished(async () => void (await host.stop()));
  // The profile folder in the browser's command line shows where the program has put its data.
  await until('the browser', () => browsersOf(home).some(({ command }) => command.includes(join(chosen, 'Velmor'))));
});

it.each([
  [{ VELMOR_CHROMIUM: '/no/such/browser' }, 'VELMOR_CHROMIUM names "/no/such/browser"'],
  [{ VELMOR_CHROMIUM: '/bin/false' }, 'Chromium ended while it started'],
  [{ VELMOR_DEBUG_PORT: 'yes' }, 'no port number'],
])('does not start with %j, and explains why', async (environment, reason) => {
  const { host } = await startAlone(environment);
  expect(await host.ended).toBe(1);
  // Polled, since the output may arrive later than the exit code.
  await until('the reason', () => host.output.includes(reason));
});

/** How root starts the program under a user id that no account has, as containers do. */
function asNobody(uid: number): Pick<ProgramOptions, 'launcher' | 'arguments'> {
  // `setpriv` switches user and group, drops root's additional groups, and then runs Node with the
  // entry script.
  const ids = ['--reuid', String(uid), '--regid', String(uid), '--clear-groups'];
  return { launcher: 'setpriv', arguments: [...ids, process.execPath, ENTRY_SCRIPT] };
}

it.runIf(process.getuid?.() === 0)('starts under a user id without an account', async () => {
  const { home, cloud } = await newUser();
  // The home was created by root, so it has to be handed over before the other user can write to
  // it.
  chownSync(home.folder, NOBODY, NOBODY);
  const environment = { VELMOR_CHROMIUM_FLAGS: '--no-sandbox' };
  const host = new HostProcess({ home, cloud, environment, ...asNobody(NOBODY) });
  onTestFinished(async () => void (await host.stop()));
  await until('the page', () => home.log().includes('did-finish-load'));
});

it('says in a window that it may not write to the home folder, and ends', async () => {
  const { home, cloud } = await newUser();
  const display = await startTestDisplay();
  onTestFinished(() => display.stop());
  const port = await freePort();
  // This start never gets as far as a normal page. The test therefore sets the debugging port
  // itself and connects to the browser directly.
  const environment = { VELMOR_CHROMIUM_FLAGS: '--no-sandbox', VELMOR_DEBUG_PORT: String(port) };
  // The folder can still be read and entered, but nothing can be created in it.
  chmodSync(home.folder, 0o555);
  // Root may write everywhere.
  const user = process.getuid?.() === 0 ? asNobody(NOBODY) : {};
  const host = new HostProcess({ home, cloud, environment, display: display.name, ...user });
  onTestFinished(async () => void (await host.stop()));

  // Connecting fails until the browser listens. The null makes `until` try again.
  const browser = await until('the window', () =>
    chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true }).catch(() => null),
  );
  const dialog = await until('the message', () =>
    browser
      .contexts()[0]
      ?.pages()
      .find((page) => page.url().includes('/dialog')),
  );
  await dialog.getByText(`无法写入数据文件夹 ${home.userData}：当前用户没有写入权限`).waitFor();
  // The browser may end before the driver has finished its action.
  await dialog.keyboard.press('Enter').catch(() => undefined);
  expect(await host.ended).toBe(1);
  // Gives back the right to write, without which the folder's content could not be deleted.
  chmodSync(home.folder, 0o700);
});
