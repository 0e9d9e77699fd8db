/*
 * Starts the whole program and then closes, signals, crashes or starts it again, or gives it
 * damaged files. The results are judged from outside: by the host's exit code, the processes left
 * in the home, the log and the answers to page requests. Several tests start a second host on the
 * same home. While the first one runs, the second must end with code 0 and leave the work to it.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { startTestDisplay } from '../../platform/desktop-shell/testing/test-display.ts';
import { X11Windows } from '../../platform/desktop-shell/windows/x11-windows.ts';
import { until } from '../../shared/testing/until.ts';
import { newUser, signedInUser } from '../testing/new-user.ts';
import { HostProcess, RunningProgram } from '../testing/running-program.ts';
import { kill, type TestHome } from '../testing/test-home.ts';

/**
 * The exit code speaks for the host process alone, so its children are waited for separately.
 */
const nothingRuns = (home: TestHome) => until('every process to end', () => home.processes().length === 0);

/**
 * The stop is registered with the running test, so this can be called only inside one.
 */
async function onDisplay(): Promise<{ display: string }> {
  const { name, stop } = await startTestDisplay();
  onTestFinished(stop);
  return { display: name };
}

it.each(['the close button', 'SIGTERM', 'SIGINT', 'SIGHUP'] as const)('shuts down in order after %s', async (way) => {
  const { home, program, agent } = await signedInUser(await onDisplay());
  await agent.ensureStarted();

  // The page may be closed before it has reported that the message was sent.
  if (way === 'the close button') await program.send('window:close').catch(() => {});
  else program.host.process.kill(way);

  // Code 0 is expected for the signals too: the host has to handle them and leave by itself
  // instead of dying from them.
  expect(await program.host.ended).toBe(0);
  await nothingRuns(home);
});

it('is not called "node", because a task may end every program of that name', async () => {
  const { home, program, agent } = await signedInUser();
  await agent.ensureStarted();
  // Both the host and the recorded agent server are checked. Linux keeps this short name for each
  // process, and tools such as `killall` go by it.
  for (const pid of [program.host.process.pid, home.recordedServer()]) {
    expect(readFileSync(`/proc/${pid}/comm`, 'utf8')).not.toContain('node');
  }
});

it('stays in the background when it is closed while the agent works, and a second start shows it', async () => {
  const { display } = await onDisplay();
  const { home, cloud, program, agent } = await signedInUser({ display });
  await cloud.control('POST', 'replies', { toolCalls: [{ name: 'bash', input: { command: 'sleep 600' } }] });
  const session = await agent.openSession(await agent.defaultWorkspace());
  await session.prompt('Take your time');
  // The window must not be closed before the agent has begun, or the test would close an idle
  // program.
  await session.event('session.status');
  const screen = await X11Windows.open(display);
  onTestFinished(() => screen?.close());
  const isOnScreen = async () => {
    // Any process of the home may own the window, so each is asked. A hidden window can still
    // exist, hence only a mapped one counts as visible.
    const windows = await Promise.all(home.processes().map(({ pid }) => screen?.ofProcess(pid)));
    return windows.flat().some((window) => window?.mapped);
  };
  // The window has to be seen first, otherwise the wait for its hiding could succeed before it
  // ever appeared.
  await until('the window', isOnScreen);

  await program.send('window:close');
  await until('the window to hide', async () => !(await isOnScreen()));
  expect(await new HostProcess({ home, cloud }).ended).toBe(0);
  await until('the window to show', isOnScreen);
  // Still busy: neither the closing nor the second start has interrupted the command.
  expect((await session.snapshot()).status).toEqual({ type: 'busy' });
});

it('opens again when it is started during its shutdown', async () => {
  const { home, cloud, program, agent } = await signedInUser();
  await agent.ensureStarted();
  // The shutdown waits some seconds for a server that does not react.
  process.kill(Number(home.recordedServer()), 'SIGSTOP');
  await program.send('window:close').catch(() => {});
  // The next start must fall into the shutdown, so the test waits for the log to show that it has
  // begun.
  await until('the shutdown', () => home.log().includes('[ProcessLifecycle] cleanup started'));

  const again = await RunningProgram.start({ home, cloud });
  expect(await program.host.ended).toBe(0);
  // The new program is still signed in, so the interrupted shutdown has not cost the user the
  // session.
  expect((await again.request('getUserInfo')).data?.isVisitor).toBe(false);
});

it('passes the link of a second start to the page, but no hostile link', async () => {
  const { home, cloud, start } = await newUser();
  const { program, agent } = await start();
  const server = await agent.ensureStarted();
  // An unknown target, a path that climbs upwards, a broken percent escape, and a browser switch
  // in place of a link.
  const hostile = ['velmor://run?cmd=rm', 'velmor://open/../../etc/passwd', 'velmor://%', '--app=https://evil.example'];

  for (const link of [...hostile, 'velmor://open?from=%3Cscript%3E']) {
    expect(await new HostProcess({ home, cloud, arguments: [link] }).ended).toBe(0);
  }

  await program.hears('deep-link');
  // The good link was sent last, and the list must match in length. A single entry therefore shows
  // that none of the four before it was passed on. The query arrives decoded.
  expect(await program.heard('deep-link')).toMatchObject([{ path: '/open', query: { from: '<script>' } }]);
  expect(program.page.context().pages()).toHaveLength(1);
  // The same server answers as before, so the extra starts have not replaced it.
  expect(await agent.ensureStarted()).toEqual(server);
});

it('reloads a crashed page, still signed in and with the same agent server', async () => {
  const { home, cloud, program, agent } = await signedInUser();
  await agent.ensureStarted();
  const server = home.recordedServer();

  // Only the renderer processes are killed. The host, the browser's main process and the agent
  // server live on.
  for (const { pid, command } of home.processes()) if (command.includes('--type=renderer')) kill(pid);

  await until('the page to be back', () => home.log().includes('[RendererLifecycle] recovery completed'));
  // The test driver can no longer use the crashed page.
  const again = await RunningProgram.attach(program.host, { home, cloud });
  expect((await again.request('getUserInfo')).data?.isVisitor).toBe(false);
  expect(home.servers()).toEqual([server]);
});

it('starts with damaged files, and copies each of them before it writes', async () => {
  const { home, start } = await newUser();
  const damaged = ['work-settings.json', 'config/velmor-workspaces.json', 'userInfo.json'];
  mkdirSync(join(home.userData, 'config'), { recursive: true });
  // Each file holds broken JSON that contains its own name, so a copy can be matched to its
  // origin. `sidecar-pids.json` is damaged as well, but is not among the files whose copy is
  // expected.
  for (const name of [...damaged, 'sidecar-pids.json']) writeFileSync(join(home.userData, name), `{"half of ${name}`);

  const { program, agent } = await start();
  // A copy is due before a write, so the program first has to sign in, change a setting and start
  // the agent.
  await program.signIn();
  expect(await program.request('app:setTheme', { theme: 'dark' })).toMatchObject({ code: 0 });
  expect(await agent.ensureStarted()).toMatchObject({ workspaceId: (await agent.defaultWorkspace()).id });

  const copies = readdirSync(home.userData, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.bak'),
  );
  // Comparing the contents proves that the damaged text was copied, not its replacement, and that
  // there is exactly one copy of each file. Sorting removes the influence of the folder order.
  const kept = copies.map((name) => readFileSync(join(home.userData, name), 'utf8'));
  expect(kept.sort()).toEqual(damaged.map((name) => `{"half of ${name}`).sort());
});

it('starts and answers a prompt with a proxy address that has no scheme, and without a log folder', async () => {
  const { home, cloud, start } = await newUser();
  mkdirSync(home.userData, { recursive: true });
  writeFileSync(join(home.userData, 'logs'), 'a file in place of the folder');

  // `new URL` rejects this address as it stands, because a scheme has to start with a letter.
  const { program, agent } = await start({ environment: { http_proxy: '127.0.0.1:9' } });
  await program.signIn();
  await cloud.control('POST', 'replies', { text: 'Hello' });
  const session = await agent.openSession(await agent.defaultWorkspace());
  await session.prompt('Hi');
  await session.event('session.idle');
  expect(await session.texts('assistant')).toEqual(['Hello']);
  expect(program.page.context().pages(), 'no error dialog').toHaveLength(1);
});
