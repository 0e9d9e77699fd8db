/*
 * Runs real shell programs through `runProgram` and checks what comes back: output, error text,
 * search path and the clean-up at the time limit. Since real processes are involved, the last test
 * polls for their start and end.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { until } from '../../../../shared/testing/until.ts';
import { listProcesses } from '../../agent-server/process/process-queries.ts';
import { hostLogger } from '../../core/base/host-logger.ts';
import { testFolder } from '../../core/testing/test-folder.ts';
import { runProgram } from './run-program.ts';

const shell = (script: string) => runProgram('sh', ['-c', script], { input: 'input' });

it('gives the output, or the program’s complaint without credentials and colours', async () => {
  // `cat` passes on the given input, which has no line break, so the name from `$0` follows
  // directly.
  expect(await shell('cat; echo "$0"')).toBe('inputsh\n');
  // The password holds both a slash and an "@": hiding that ended at the first "@" would leave
  // "c@host".
  await expect(shell('printf "\\033[1;31mno\\033[m \'https://user:a/b@c@host/x\'" >&2; exit 3')).rejects.toThrow(
    /^no 'https:\/\/host\/x'$/,
  );
  // With nothing on standard error, the message falls back to the exit code.
  await expect(shell('exit 3')).rejects.toThrow('失败，退出码：3');
  await expect(shell('yes')).rejects.toThrow('输出过多，已终止');
  await expect(runProgram('no-such-program', [])).rejects.toThrow('无法运行 no-such-program');
  // A background program that keeps the pipes open does not hold up the answer.
  expect(await shell('sleep 30 & echo $!')).toMatch(/^\d+\n$/);
});

it('finds the tools that only a shell profile would name, after those of the host', async () => {
  vi.stubEnv('PATH', '/usr/bin:/bin');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await shell('echo $PATH')).toMatch(/^\/usr\/bin:\/bin:.*\/opt\/homebrew\/bin:/);
});

it('ends everything that a program has started at the time limit', async () => {
  const file = join(testFolder(), 'pid');
  // Has to come before the program starts, because `runProgram` sets its timer during the call.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const stopped = expect(shell(`sleep 100 & echo $! > '${file}'; wait`)).rejects.toThrow('超过 30 秒未完成，已终止');
  // A file that exists but is still empty gives 0, so the wait goes on until the number is
  // written.
  const pid = await until('the program', () => existsSync(file) && Number(readFileSync(file, 'utf8')));
  vi.advanceTimersByTime(30_000);
  await stopped;
  await until('the end of the background program', () => !listProcesses(hostLogger).some((each) => each.pid === pid));
});
