import { stripVTControlCharacters } from 'node:util';
import { killTree, startProgram } from '../../agent-server/process/child-program.ts';
import { hideCredentials } from './hide-credentials.ts';
import { withToolFolders } from './program-environment.ts';

interface ProgramOptions {
  cwd?: string;
  /** Added to the host's environment. */
  env?: Record<string, string>;
  /** Written to the program's standard input, which is closed then. */
  input?: string;
  timeoutMs?: number;
  /** The program is ended when it prints more. */
  maxOutputBytes?: number;
}

const DEFAULT_TIMEOUT_MS = 30_000;
const DEFAULT_OUTPUT_BYTES = 2 * 1024 * 1024;
/** Errors are stored with a work item. */
const KEPT_COMPLAINT_CHARACTERS = 8000;

/** The program has run to its end and reported a failure. The message is its standard error, without colours. */
export class ProgramFailure extends Error {
  constructor(
    message: string,
    readonly exitCode: number | null,
    /** The end of its standard output. */
    readonly output: string,
  ) {
    super(message);
  }
}

/**
 * Runs a program, without a shell, to its end and gives what it printed. A failure has the words of its standard error.
 *
 * The program has no terminal: ssh would ask there whether to trust a host, and wait for ever.
 */
export function runProgram(program: string, args: string[], options: ProgramOptions = {}): Promise<string> {
  const { cwd, env, input = '', timeoutMs = DEFAULT_TIMEOUT_MS, maxOutputBytes = DEFAULT_OUTPUT_BYTES } = options;
  return new Promise((resolve, reject) => {
    const child = startProgram(program, args, { cwd, env: withToolFolders({ ...process.env, ...env }) });
    const name = `${program} ${args.find((each) => /^[a-z]/.test(each)) ?? ''}`.trimEnd();
    const output: Record<'stdout' | 'stderr', Buffer[]> = { stdout: [], stderr: [] };
    let size = 0;
    let stopped: string | undefined;
    const stop = (reason: string) => {
      stopped ??= reason;
      killTree(child);
    };
    const timer = setTimeout(() => stop(`${name} 超过 ${timeoutMs / 1000} 秒未完成，已终止`), timeoutMs);
    child.on('error', (error) => reject(new Error(`无法运行 ${program}：${error.message}`)));
    child.on('close', (code) => {
      clearTimeout(timer);
      if (!stopped && code === 0) return resolve(Buffer.concat(output.stdout).toString());
      if (stopped) return reject(new Error(stopped));
      const endOf = (stream: 'stdout' | 'stderr') =>
        hideCredentials(stripVTControlCharacters(Buffer.concat(output[stream]).toString()))
          .trim()
          .slice(-KEPT_COMPLAINT_CHARACTERS);
      reject(new ProgramFailure(endOf('stderr') || `${name} 失败，退出码：${code}`, code, endOf('stdout')));
    });
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream]?.on('data', (chunk: Buffer) => {
        size += chunk.length;
        if (size > maxOutputBytes) stop(`${name} 输出过多，已终止`);
        else output[stream].push(chunk);
      });
    }
    // It may end without reading.
    child.stdin?.on('error', () => {}).end(input);
  });
}
