import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { sendSignal, taskkill } from './process-queries.ts';

const TASKKILL_LIMIT_MS = 3000;
const PIPE_DRAIN_MS = 500;

/** The programs that have to end with the host. */
const running = new Set<ChildProcess>();

/**
 * Starts a program as the leader of a process group. When the host ends, the program ends with all that it has started.
 *
 * Listen to "close" for its end. That event does not wait for what the program has left in the background, such as a
 * build service, a shared ssh connection or a browser, which may hold the pipes for hours.
 */
export function startProgram(program: string, args: string[], options: SpawnOptions): ChildProcess {
  const child = spawn(program, args, { ...options, detached: process.platform !== 'win32', windowsHide: true });
  if (running.size === 0) process.on('exit', killRunning);
  running.add(child);
  child.on('exit', () => setTimeout(() => closePipes(child), PIPE_DRAIN_MS).unref());
  child.on('close', () => {
    running.delete(child);
    if (running.size === 0) process.off('exit', killRunning);
  });
  return child;
}

/** Ends a program that was started here, and what that has started. */
export function killTree(child: ChildProcess, signal: NodeJS.Signals = 'SIGKILL'): void {
  if (child.pid === undefined) return;
  const taken = process.platform === 'win32' ? taskkill(child.pid, TASKKILL_LIMIT_MS) : sendSignal(-child.pid, signal);
  if (!taken) child.kill(signal);
}

function killRunning(): void {
  for (const child of running) killTree(child);
}

function closePipes({ stdout, stderr }: ChildProcess): void {
  // Wait one more turn of the event loop, in which the remaining output is read.
  setImmediate(() => {
    stdout?.destroy();
    stderr?.destroy();
  });
}
