/*
 * Runs the supervisor and the registry against real child processes. `install` writes a script in
 * place of the server binary into a temporary folder of its own; the tests then compare the
 * process list, the PID file and the mocked log with what the supervisor reports. A second
 * registry on the same folder plays the next host, since the two share nothing but the PID file.
 * The last test starts no process and checks the environment filter alone.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { freePort } from '../../../../platform/agent-server/testing/running-server.ts';
import { filterSidecarEnv } from '../../agent-config/programs/sidecar-env.ts';
import { isPortFree } from './free-port.ts';
import { listProcesses } from './process-queries.ts';
import { SidecarRegistry } from './sidecar-registry.ts';
import { EXITED_EARLY, PORT_TAKEN, STOPPED_EARLY, Supervisor } from './supervisor.ts';

/**
 * Answers every request with a healthy body, on the port that follows `--port`, and prints its
 * JSON line once that port is bound. The title puts the script's own path in place of the
 * interpreter's command line.
 */
const SERVER = `#!/usr/bin/env node
process.title = process.argv[1];
require('http')
  .createServer((_, response) => response.end('{"ok":true,"version":"1"}'))
  .listen(Number(process.argv[process.argv.indexOf('--port') + 1]), '127.0.0.1', () => {
    console.log('{"severityText":"INFO","body":"Listening on 127.0.0.1"}');
  });`;

/** It does what the real one never should: it leaves a child behind, outside its process group. */
const UNTIDY_SERVER = `${SERVER}
require('child_process').spawn('tail', ['-f', process.argv[1]], { detached: true, stdio: 'ignore' });`;

async function install(program: string) {
  // The space and the non-ASCII characters end up in every path below, so matching a process by
  // its command has to cope with both.
  const folder = mkdtempSync(join(tmpdir(), 'my 程序-'));
  const serverBin = join(folder, 'halden-server');
  writeFileSync(serverBin, program);
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn(), debug: vi.fn() };
  const registry = new SidecarRegistry(folder, log);
  const supervisor = new Supervisor(registry, log);
  // Stop before deleting: the stop still clears the record in this folder.
  onTestFinished(async () => {
    await supervisor.stopAll();
    rmSync(folder, { recursive: true });
  });
  const port = await freePort();
  const env = filterSidecarEnv(process.env);
  const options = { serverBin, zarnBin: '', workspace: folder, port, token: 't', hostToken: 'h', env };
  // Finds processes by the folder in their command line. The `tail` of the untidy server counts
  // too, because its argument is the script's path.
  const running = () => listProcesses(log).filter(({ command }) => command.includes(folder));
  return { folder, log, registry, supervisor, options, running, pidFile: join(folder, 'sidecar-pids.json') };
}

// The `tail` runs detached, so a signal to the server's group alone would miss it.
it.each(['a stop', 'the next host'])('%s ends the server and the child that has left its group', async (who) => {
  const { folder, log, supervisor, options, running, pidFile } = await install(UNTIDY_SERVER);
  await supervisor.startAll(options);
  expect(running()).toHaveLength(2);
  expect(await isPortFree(options.port)).toBe(false);

  // The new registry knows the server from the PID file alone. To the first supervisor this kill
  // looks like a crash, as it never asked for a stop.
  await (who === 'a stop' ? supervisor.stopAll() : new SidecarRegistry(folder, log).reapOrphans());

  await expect.poll(running).toEqual([]);
  expect(existsSync(pidFile)).toBe(false);
});

it('starts on a workspace whose folder is away, does not make that anew, and keeps no folder of it busy', async () => {
  const { supervisor, options } = await install(UNTIDY_SERVER);
  const workspace = join(options.workspace, 'away');
  await supervisor.startAll({ ...options, workspace });
  expect(existsSync(workspace)).toBe(false);
  // Swaps the absent folder for one that exists, so the next check sees a server that could have
  // had its workspace as working directory.
  await supervisor.restartZarn(options);
  expect(readlinkSync(`/proc/${supervisor.pid}/cwd`)).not.toContain(options.workspace);
});

it('leaves alone a process that has got the id of a recorded one', async () => {
  const { folder, log, supervisor, options, running, pidFile } = await install(UNTIDY_SERVER);
  await supervisor.startAll(options);
  // The id stays and the program differs, as after a reuse of the id. `replace` changes the first
  // match, which is the `binary` field; the workspace in `meta` is the bare folder and does not
  // match.
  writeFileSync(pidFile, readFileSync(pidFile, 'utf8').replace(options.serverBin, '/another/halden-server'));

  await new SidecarRegistry(folder, log).reapOrphans();

  expect(running()).toHaveLength(2);
  expect(log.warn).toHaveBeenCalledWith(expect.stringContaining('Likely PID reuse'));
});

it('keeps one recorded server through restarts that overlap', async () => {
  const { supervisor, options, running, pidFile } = await install(UNTIDY_SERVER);
  await supervisor.startAll(options);

  // A restart does not raise `stopsAsked`, so neither call cancels the other. The second waits its
  // turn, then replaces the server that the first has just started.
  expect(await Promise.all([supervisor.restartZarn(options), supervisor.restartZarn(options)])).toEqual([true, true]);

  await expect.poll(running).toHaveLength(2);
  expect(JSON.parse(readFileSync(pidFile, 'utf8')).records['halden-server'].pid).toBe(supervisor.pid);
});

it('fails at once for a server that ends, and copies its complaints into the log', async () => {
  const lines = [
    { severityText: 'info', body: 'quiet' },
    { severityText: 'warn', body: 'odd', attributes: { 'service.component': 'store', 'store.set_aside': '/old.db' } },
  ];
  const script = lines.map((line) => `echo '${JSON.stringify(line)}'`).join('\n');
  const { log, supervisor, options, pidFile } = await install(`#!/bin/sh\n${script}\necho broken >&2\nexit 1`);
  const setAside = vi.fn();
  supervisor.onDatabaseSetAside(setAside);

  await expect(supervisor.startAll(options)).rejects.toThrow(`${EXITED_EARLY}: broken`);

  const copied = () => log.warn.mock.calls.flat().filter((line) => line.startsWith('[halden-server]'));
  // The two outputs are separate pipes with no fixed order between them, hence the sort; `[` sorts
  // before `b`. The line of severity info must not show up here.
  await expect.poll(() => copied().sort()).toEqual(['[halden-server] [store] odd', '[halden-server] broken']);
  expect(setAside.mock.calls).toEqual([['/old.db']]);
  expect(existsSync(pidFile)).toBe(false);
});

it('ends its server at a signal also when no record of it could be written', async () => {
  const { folder, log, registry, supervisor, options, running, pidFile } = await install(UNTIDY_SERVER);
  // 2 ** 22 is 4194304, the highest `pid_max` of 64-bit Linux. Ids stay below it, so no running
  // process can have this one.
  const older = { pid: 2 ** 22, pgid: null, binary: options.serverBin, meta: {} };
  new SidecarRegistry(folder, log).registerSidecar('halden-server', older);
  // As on a full disk, the file can be read but not replaced.
  mkdirSync(`${pidFile}.tmp`);
  await supervisor.startAll(options);
  expect(JSON.parse(readFileSync(pidFile, 'utf8')).records['halden-server'].pid).toBe(older.pid);

  // The registry lays its own records over those of the file. Both use the name `halden-server`,
  // so the live process hides the older id and one kill is counted.
  expect(registry.killAllSidecarsSync()).toBe(1);

  await expect.poll(running).toEqual([]);
});

it('tells a taken port from other failures, also when the port is free again by then', async () => {
  // Nothing holds the port here: the word EADDRINUSE on the error output is what makes `failStart`
  // choose `PORT_TAKEN`.
  const { supervisor, options } = await install(
    '#!/bin/sh\necho listen EADDRINUSE: address already in use >&2\nexit 1',
  );

  await expect(supervisor.startAll(options)).rejects.toThrow(PORT_TAKEN);
});

it('sends nothing to another program that listens on the port before the server does', async () => {
  const { supervisor, options } = await install(SERVER);
  const requests: unknown[] = [];
  // Gives the same healthy answer as the real script, so a health check sent too early would take
  // this program for the server.
  const other = createServer(({ url }, response) => {
    requests.push(url);
    response.end('{"ok":true,"version":"1"}');
  });
  await once(other.listen(options.port, '127.0.0.1'), 'listening');
  onTestFinished(() => void other.close());

  await expect(supervisor.startAll(options)).rejects.toThrow(PORT_TAKEN);

  expect(requests).toEqual([]);
});

it('does not let a stop wait for a server that never gets healthy', async () => {
  // A shell may replace itself by its last command. The `:` after `sleep` keeps the shell alive,
  // with the folder in its command line.
  const { supervisor, options, running } = await install('#!/bin/sh\nsleep 600; :');
  const start = expect(supervisor.startAll(options)).rejects.toThrow(STOPPED_EARLY);
  // Wait for the spawn: an earlier stop would be caught by the `calledOff` checks and not by the
  // abort of a waiting health check.
  await expect.poll(() => supervisor.isRunning).toBe(true);

  await Promise.all([supervisor.stopAll(), start]);

  expect(running()).toEqual([]);
});

// Case counts on Linux, where `path` is dropped beside `PATH`, but not on Windows, where `Path` is
// kept in its own spelling.
it.each([
  ['linux', { PATH: '/bin', LANG: 'C', path: '/x', OPENAI_API_KEY: 'k', XDG_DATA_HOME: '/d' }, ['PATH', 'LANG']],
  ['win32', { Path: 'C:', SystemRoot: 'C:', SHELL: 'sh', HALDEN_TOKEN: 't' }, ['Path', 'SystemRoot']],
] as const)('lets a child on %s inherit nothing but the listed variables', (platform, env, kept) => {
  expect(Object.keys(filterSidecarEnv(env, platform))).toEqual(kept);
});
