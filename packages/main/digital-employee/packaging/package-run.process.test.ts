/*
 * Drives `PackageRuns` with real shell commands and small MCP servers, and checks what it tells
 * the pages. The tests get their workspace from `packaging`, which writes one scheme to disk and
 * collects the broadcast statuses in `seen`. As a run goes on after `start` has returned, most
 * tests wait with `until` for a matching entry in `seen` before they check the outcome. The last
 * test bundles a separate host program and lets it quit in the middle of a command.
 */
import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { PackageStatus } from '@velmor/shared/digital-employee/packaging';
import { build } from 'rolldown';
import { expect, it, onTestFinished, vi } from 'vitest';
import { until } from '../../../../shared/testing/until.ts';
import { listProcesses } from '../../agent-server/process/process-queries.ts';
import { hostLogger } from '../../core/base/host-logger.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { AnsweringMcpServer } from '../testing/answering-mcp-server.ts';
import { serveTools } from '../testing/serve-tools.ts';
import { readDeliveryConfig, saveDeliverySchemes } from './delivery-schemes.ts';
import { OpenJobs } from './open-jobs.ts';
import { PackageRuns } from './package-run.ts';

/** Runs of a workspace with one scheme, and what the pages are told. */
function packaging(scheme: object, files: string[] = []) {
  const root = testFolder(['README.md', ...files]);
  // `scheme` is spread last, so a test can override the defaults, but `start` relies on the id
  // staying "build".
  saveDeliverySchemes(root, [{ id: 'build', name: 'Build', artifactPatterns: ['dist/*.zip'], ...scheme }]);
  const seen: PackageStatus[] = [];
  // Statuses can be kept without a copy: `PackageRuns` replaces its status object at each step and
  // does not change the old one.
  const pages = { broadcastToWindows: (_: string, status: unknown) => void seen.push(status as PackageStatus) };
  // Shared by all instances from `newRuns`, so that a job recorded before `restart` is found after
  // it.
  const jobFile = join(testFolder(), 'release-jobs.json');
  /** As after a start of the program. */
  const newRuns = () => new PackageRuns({ pages, openJobs: new OpenJobs(jobFile, hostLogger), log: hostLogger });
  let runs = newRuns();
  // `start` uses the new instance from here on, while the `runs` that a test has destructured
  // remains the first one.
  const restart = () => {
    runs = newRuns();
    return runs.getPackageStatusSnapshot('ws', root);
  };
  const start = () => runs.startPackageRun('ws', root, 'build');
  // Finds the end of an earlier run too, so it cannot be used to wait for a second one.
  const finished = () => until('the end of the run', () => seen.findLast(({ finishedAt }) => finishedAt !== null));
  return { root, seen, runs, restart, start, finished };
}

const isAlive = (pid: number) => listProcesses(hostLogger).some((each) => each.pid === pid);

it('runs a command and finds what it has built', async () => {
  // Without this, the "CI=1" expected in the log could come from the environment of the tests
  // themselves.
  vi.stubEnv('CI', undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  // With "CI" set, many build tools colour their output even without a terminal.
  const printing = 'echo "CI=$CI"; printf "\\033[32mone\\033[39m\\r\\n\\n  two" >&2';
  // The background `sleep` inherits the output pipes. The child's "close" event, on which
  // `runCommand` ends the run, waits until those are closed.
  const command = `${printing}; zip=dist/new.zip; echo built > $zip; sleep 60 &`;
  const { root, seen, runs, start, finished } = packaging({ command }, ['dist/old.zip']);
  expect(await runs.getPackageStatusSnapshot('ws', root)).toMatchObject({
    status: 'IDLE',
    schemeName: 'Build',
    outputDir: join(root, 'dist'),
    artifactPath: join(root, 'dist/old.zip'),
  });
  expect(start()).toMatchObject({ status: 'RUNNING', artifactPath: null, lastLine: '正在启动...', logs: [] });
  // A start during a run gives the snapshot of that run, with the same start time, and launches
  // nothing.
  expect(start().startedAt).toBe(seen[0]?.startedAt);

  const end = await finished();
  expect(end).toMatchObject({ status: 'SUCCEEDED', artifactPath: join(root, 'dist/new.zip'), lastLine: '执行完成' });
  // Sorted, because stdout and stderr are separate pipes and their lines may arrive in either
  // order.
  expect(end.logs.toSorted()).toEqual(['CI=1', 'one', 'two', '[完成] 执行完成'].toSorted());
  expect(await runs.getPackageStatusSnapshot('ws', root)).toEqual(end);
});

// The error is the reason followed by up to eight last log lines: exit code 3 after "a" and "b"
// gives three lines, and a silent command gives the reason alone.
it.each([
  ['echo a; echo b; exit 3', '执行失败，退出码：3', '\na\nb'],
  ['kill -TERM $$', '执行进程被终止：SIGTERM', ''],
])('says how the command %s failed', async (command, reason, output) => {
  const { start, finished } = packaging({ command });
  start();
  const end = await finished();
  expect(end).toMatchObject({ status: 'FAILED', lastLine: reason, error: reason + output });
  expect(end.logs.at(-1)).toBe(`[失败] ${reason}`);
});

it('keeps the end of a long output, and does not flood the pages with it', async () => {
  // Writes 50,000 lines of 600 zeros. The log cuts each to 500 characters and keeps the last 2000
  // lines, including the closing one.
  const { seen, start, finished } = packaging({ command: 'yes "$(printf "%0600d" 0)" | head -n 50000; echo end' });
  const before = Date.now();
  start();
  const { logs } = await finished();
  expect(logs).toHaveLength(2000);
  expect(logs.slice(-3)).toEqual(['0'.repeat(500), 'end', '[完成] 执行完成']);
  // Output is sent at most once per 200 ms, and the 10 leaves room for the steps sent at once,
  // such as start and end. A run of 2 seconds must stay below 20 messages.
  expect(seen.length).toBeLessThan(10 + (Date.now() - before) / 200);
});

it('refuses what cannot run, and can be started again afterwards', async () => {
  const { root, runs, start } = packaging({ command: 'true', workingDirectory: 'app' });
  expect(start).toThrow(`工作目录不存在：${join(root, 'app')}`);
  expect(() => runs.startPackageRun('ws', root, 'other')).toThrow('打包方案不存在：other');
  expect(() => runs.startPackageRun('none', testFolder(), 'build')).toThrow('当前工作区未配置 velmor.delivery.json');

  const tooLong = packaging({ command: `true ${'x'.repeat(3e6)}` });
  tooLong.start();
  expect(await tooLong.finished()).toMatchObject({ status: 'FAILED', error: expect.stringContaining('E2BIG') });
  // The failure is published before `startPackageRun` returns, so its snapshot already says
  // FAILED. A state stuck in RUNNING would show here as RUNNING.
  expect(tooLong.start().status).toBe('FAILED');
});

it('follows the job of an MCP server', async () => {
  const running = { id: '1', status: 'running', exitCode: null, output: 'compiling\n' };
  const failed = { id: '1', status: 'failed', exitCode: 2, output: 'compiling\nno disk' };
  const server = new AnsweringMcpServer({ run: [running], status: [running] });
  const mcp = { connection: server.connection, name: 'release', runTool: 'run', statusTool: 'status' };
  const { root, seen, runs, start, finished } = packaging({ mcp });
  expect(start()).toMatchObject({ status: 'RUNNING', command: 'MCP:release' });
  await until('the first update', () => seen.some(({ lastLine }) => lastLine === 'compiling'));
  expect((await runs.getPackageStatusSnapshot('ws', root)).status).toBe('RUNNING');
  expect(start().startedAt).toBe(seen[0]?.startedAt);
  expect(server.calls()[0]?.input).toMatchObject({
    workspaceId: 'ws',
    schemeId: 'build',
    name: 'release',
    idempotencyKey: expect.stringMatching(/^package:ws:build:[0-9a-f-]{36}$/),
  });
  // An update carries the whole output so far and replaces the log, which is why "compiling" is
  // expected once and not twice.
  server.answer({ run: [], status: [failed] });
  expect(await finished()).toMatchObject({
    status: 'FAILED',
    error: 'compiling\nno disk',
    logs: ['compiling', 'no disk'],
  });

  server.answer({ run: [{ id: '2', status: 'passed', exitCode: 0 }] });
  start();
  // `finished` would return at once with the failed first run, so this looks for the success.
  const end = await until('the second run', () => seen.findLast(({ status }) => status === 'SUCCEEDED'));
  expect(end).toMatchObject({ artifactPath: null, error: null, lastLine: '执行完成' });
});

it('follows a job on while its server is away, and never starts it twice', async () => {
  const running = { id: '1', status: 'running', exitCode: null };
  let status = 200;
  const tools: string[] = [];
  const keys = new Set<unknown>();
  let result: object = running;
  const connection = await serveTools((tool, input) => {
    tools.push(tool);
    keys.add(input.idempotencyKey);
    return { status, result };
  });
  const mcp = { connection, name: 'release', runTool: 'run', statusTool: 'status' };
  const { seen, start, restart } = packaging({ mcp });
  // Waits for two calls, since the first may have been under way before the test changed the
  // answer.
  const asked = () => {
    const before = tools.length;
    return until('two more calls', () => tools.length > before + 1);
  };
  // Looks at the newest status only. `start` publishes a RUNNING one before it returns, so the end
  // of an earlier run does not count.
  const ended = () => until('the end of the run', () => seen.at(-1)?.finishedAt && seen.at(-1));

  start();
  await until('the first update', () => tools.includes('run'));
  status = 503;
  await asked();
  expect(seen.at(-1)).toMatchObject({ status: 'RUNNING' });

  // After ten minutes nobody waits any longer, but the job is not forgotten.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  // Only `Date` is faked, so the real timers go on polling and notice the jump.
  vi.setSystemTime(Date.now() + 600_000);
  expect(await ended()).toMatchObject({ status: 'UNKNOWN', error: 'MCP 作业等待超时，保留作业标识以便恢复' });
  expect(await restart()).toMatchObject({ status: 'UNKNOWN', schemeId: 'build', finishedAt: null });

  status = 200;
  start();
  await asked();
  result = { id: '1', status: 'passed', exitCode: 0 };
  expect(await ended()).toMatchObject({ status: 'SUCCEEDED' });
  // The resumed run has used the stored id and key: "run" was called once, and all calls carried
  // one key.
  expect([tools.filter((tool) => tool === 'run').length, keys.size]).toEqual([1, 1]);
  expect(await restart()).toMatchObject({ status: 'IDLE' });

  // The known result has removed the job's record, so this start creates a new job with a second
  // key.
  start();
  expect(await ended()).toMatchObject({ status: 'SUCCEEDED' });
  expect([tools.filter((tool) => tool === 'run').length, keys.size]).toEqual([2, 2]);
});

it('does not run a scheme that differs from the one on the page', () => {
  const { root, runs } = packaging({ command: 'true' });
  // Read back from the file, so that it equals the stored scheme in every field until the next
  // line changes that.
  const [shown] = readDeliveryConfig(root) ?? [];
  saveDeliverySchemes(root, [{ ...shown, command: 'false', confirmation: 'Sure?' }]);
  expect(() => runs.startPackageRun('ws', root, 'build', shown)).toThrow('打包方案已被修改，请核对后再执行');
  expect(runs.runningCount).toBe(0);
});

it('ends a command with all that it has started when the host quits', async () => {
  // `$!` is the pid of the `sleep`, a grandchild of the host. `wait` keeps the shell running
  // meanwhile.
  const { root } = packaging({ command: 'sleep 100 & echo $! > pid; wait' });
  const program = join(testFolder(), 'program.mjs');
  const input = fileURLToPath(new URL('./testing/packaging-host.ts', import.meta.url));
  await build({ input, platform: 'node', output: { file: program, codeSplitting: false } });
  const host = spawn(process.execPath, [program, root], { stdio: ['pipe', 'inherit', 'inherit'] });
  // A missing or still empty file gives `Number('')`, which is 0, and the wait goes on.
  const pid = await until('the command', () => Number(tryRead(join(root, 'pid'))));
  expect(isAlive(pid)).toBe(true);
  host.stdin.write('quit');
  await until('the end of the command', () => !isAlive(pid));
});

function tryRead(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}
