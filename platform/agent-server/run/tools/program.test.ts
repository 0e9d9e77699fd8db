import { existsSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import type { RunScope } from '../run-scope.ts';
import { runProgram } from './program.ts';

/** Blocks the event loop, as a machine does that has no time for this process. */
function block(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

function hasEnded(pid: number): boolean {
  const state = `/proc/${pid}/stat`;
  // On a busy machine, its end may have been handled already.
  return !existsSync(state) || readFileSync(state, 'utf8').includes(') Z ');
}

test.runIf(process.platform === 'linux')('the output is whole when the machine has no time to read it', async () => {
  const pids: number[] = [];
  const scope = {
    variables: { PATH: process.env.PATH },
    folders: { userHome: tmpdir() },
    configuration: { providerKeyNames: [] },
    signal: new AbortController().signal,
    workspaces: { requireFolder: () => undefined },
    workspace: {},
    children: { remember: (pid: number) => pids.push(pid) && (() => undefined) },
  } as unknown as RunScope;
  const run = async (script: string, onText: () => void) => {
    let output = '';
    const onOutput = (text: string) => {
      output += text;
      if (text) onText();
      return undefined;
    };
    await runProgram(scope, { file: '/bin/sh', args: ['-c', script], cwd: tmpdir(), timeoutMs: 60_000, onOutput });
    return output;
  };
  const until = (isTrue: () => boolean) => {
    while (!isTrue()) block(1);
  };

  // The second program ends while the first one's output is handled. So its end is seen before its output.
  const first = run('echo one', () => until(() => hasEnded(pids[1] as number)));
  const second = run('sleep 1; echo two', () => undefined);
  setTimeout(() => until(() => hasEnded(pids[0] as number)));
  await first;
  block(200);
  expect(await second).toBe('two\n');
});
