import { type ChildProcess, spawn } from 'node:child_process';
import { sendSignal, taskkill } from '../../agent-server/process/process-queries.ts';
import { hideCredentials } from './hide-credentials.ts';

interface ProgramOptions {
  cwd?: string;
  /** Added to the host's environment. */
  env?: Record<string, string>;
  /** Written to the program's standard input, which is closed then. */
  input?: string;
  timeoutMs?: number;
}

const DEFAULT_TIMEOUT_MS = 30_000;
const OUTPUT_LIMIT_BYTES = 2 * 1024 * 1024;
const TASKKILL_LIMIT_MS = 3000;
const PIPE_DRAIN_MS = 500;
/** Errors are stored with a work item. */
const KEPT_COMPLAINT_CHARACTERS = 8000;

/**
 * Runs a program, without a shell, to its end and gives what it printed. A failure has the words of its standard error.
 *
 * The program has no terminal: ssh would ask there whether to trust a host, and wait for ever.
 */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}): Promise<string> {
  const { cwd, env, input = '', timeoutMs = DEFAULT_TIMEOUT_MS } = options;
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { cwd, env: { ...process.env, ...env }, ...ownGroup() });
    const name = `${program} ${args.find((each) => /^[a-z]/.test(each)) ?? ''}`.trimEnd();
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    let size = 0;
    let stopped: string | undefined;
    const stop = (reason: string) => {
      stopped ??= reason;
      killTree(child);
    };
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream].on('data', (chunk: Buffer) => {
        size += chunk.length;
        if (size > OUTPUT_LIMIT_BYTES) stop(`${name} 输出过多，已终止`);
        else output[stream].push(chunk);
      });
    }
    const timer = setTimeout(() => stop(`${name} 超过 ${timeoutMs / 1000} 秒未完成，已终止`), timeoutMs);
    const killWithHost = () => killTree(child);
    process.once('exit', killWithHost);

    child.on('error', (error) => reject(new Error(`无法运行 ${program}：${error.message}`)));
    // A program in the background, such as a shared ssh connection, may hold the pipes for hours.
    child.on('exit', () => setTimeout(() => closePipes(child), PIPE_DRAIN_MS).unref());
    child.on('close', (code) => {
      clearTimeout(timer);
      process.off('exit', killWithHost);
      if (!stopped && code === 0) return resolve(Buffer.concat(output.stdout).toString());
      const complaint = hideCredentials(Buffer.concat(output.stderr).toString()).trim();
      reject(new Error(stopped ?? (complaint.slice(-KEPT_COMPLAINT_CHARACTERS) || `${name} 失败，退出码：${code}`)));
    });
    // It may end without reading.
    child.stdin.on('error', () => {}).end(input);
  });
}

/** Spawn options for a child that `killTree` can end with all that it starts. */
export function ownGroup() {
  return { detached: process.platform !== 'win32', windowsHide: true };
}

/** Ends a child that was started with `ownGroup`, and what it has started. */
export function killTree(child: ChildProcess, signal: NodeJS.Signals = 'SIGKILL'): void {
  if (child.pid === undefined) return;
  const taken = process.platform === 'win32' ? taskkill(child.pid, TASKKILL_LIMIT_MS) : sendSignal(-child.pid, signal);
  if (!taken) child.kill(signal);
}

function closePipes({ stdout, stderr }: ChildProcess): void {
  // After one more turn of the event loop, which reads what is still in them.
  setImmediate(() => {
    stdout?.destroy();
    stderr?.destroy();
  });
}
