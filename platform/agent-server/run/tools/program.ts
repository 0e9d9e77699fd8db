import { once } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { isFolder } from '@velmor/shared/away-folder';
import { childEnvironment } from '../../environment/child-environment.ts';
import { StreamDecoder } from '../../files/text-encoding.ts';
import { listProcesses, signalTree } from '../../processes/process-table.ts';
import { startProgram } from '../../processes/start-program.ts';
import { atMost } from '../../waiting.ts';
import type { RunScope } from '../run-scope.ts';

/** Time to remove a lock file, between the request to end and the kill. */
const ENDING_MS = 500;
/** How long to wait for the end of the output: processes that stay in the background keep the pipes open. */
const LAST_OUTPUT_MS = 100;
const LEFTOVER_CHECK_MS = 1000;

interface Program {
  file: string;
  args: string[];
  cwd: string;
  timeoutMs: number;
  /** Answer "enough" to end the program. */
  onOutput(text: string, stream: 'stdout' | 'stderr'): 'enough' | undefined;
}

type Cut = 'timeout' | 'aborted' | 'enough';

/** How the program ended, or why it was killed. */
export type ProgramEnd = { code: number | null; signal: string | null } | Cut;

/**
 * Runs a program in a process group of its own, without input and without the server's secrets. One that is cut short
 * is gone, with all that it started, when this resolves.
 */
export async function runProgram(scope: RunScope, program: Program): Promise<ProgramEnd> {
  const { variables, folders, configuration, signal, children, workspaces, workspace } = scope;
  workspaces.requireFolder(workspace.id);
  // The system would report the program as missing.
  if (!isFolder(program.cwd)) throw new Error(`The folder does not exist: ${program.cwd}`);
  signal.throwIfAborted();
  const { child, forget } = startProgram(children, [program.file, ...program.args], {
    cwd: program.cwd,
    env: childEnvironment(variables, folders.userHome, configuration.providerKeyNames),
    withoutInput: true,
  });
  const { pid } = child;
  if (pid === undefined || pid <= 1) throw (await once(child, 'error'))[0];
  const closed = new Promise((resolve) => child.once('close', resolve));
  const exited = new Promise<ProgramEnd>((resolve) => child.once('exit', (code, signal) => resolve({ code, signal })));

  const decoders = { stdout: new StreamDecoder(), stderr: new StreamDecoder() };
  const watch = new AbortController();
  const cut = new Promise<Cut>((resolve) => {
    const timer = setTimeout(resolve, program.timeoutMs, 'timeout');
    watch.signal.addEventListener('abort', () => clearTimeout(timer));
    signal.addEventListener('abort', () => resolve('aborted'), { signal: watch.signal });
    for (const stream of ['stdout', 'stderr'] as const) {
      // Continue to read after the end, because a server in the background would block on a full pipe.
      child[stream].on('data', (chunk: Buffer) => {
        if (!watch.signal.aborted && program.onOutput(decoders[stream].write(chunk), stream)) resolve('enough');
      });
    }
  });

  const end = await Promise.race([exited, cut]);
  if (typeof end === 'string') await endTree(pid, closed);
  await atMost(LAST_OUTPUT_MS, closed);
  // On a busy machine the limit can pass before anything is read. One more turn of the event loop reads what is there.
  await setImmediate();
  watch.abort();
  for (const stream of ['stdout', 'stderr'] as const) program.onOutput(decoders[stream].end(), stream);
  if (typeof end === 'string') forget();
  else watchLeftovers(pid, signal, forget);
  return end;
}

async function endTree(group: number, closed: Promise<unknown>): Promise<void> {
  // Descendants in other groups can only be found while their parents exist.
  const before = listProcesses();
  signalTree(group, 'SIGTERM', before);
  await atMost(ENDING_MS, closed);
  signalTree(group, 'SIGKILL');
  signalTree(group, 'SIGKILL', before);
}

/** A server that a command started is there for the next command. It goes with an abort of the run, or with us. */
function watchLeftovers(group: number, signal: AbortSignal, forget: () => void): void {
  const check = () => {
    if (signal.aborted) signalTree(group, 'SIGKILL');
    else if (hasMembers(group)) return;
    clearInterval(timer);
    signal.removeEventListener('abort', check);
    forget();
  };
  const timer = setInterval(check, LEFTOVER_CHECK_MS).unref();
  signal.addEventListener('abort', check);
  check();
}

function hasMembers(group: number): boolean {
  try {
    return process.kill(-group, 0);
  } catch {
    return false;
  }
}
