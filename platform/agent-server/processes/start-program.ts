import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { Writable } from 'node:stream';
import type { ChildProcesses } from './child-processes.ts';

/** Becomes the program when a line arrives on the fourth stream, and ends when that stream closes without one. */
const GATE = 'read -r _ <&3 && exec "$@" 3<&-';

export interface StartedProgram {
  child: ChildProcessWithoutNullStreams;
  /** Call when the program and its group have ended. */
  forget(): void;
}

/**
 * Starts a program in a process group of its own. It is held back until it is remembered: a server that is killed
 * between the two steps would otherwise leave a program that no later start knows of.
 */
export function startProgram(
  children: ChildProcesses,
  [program, ...args]: readonly [string, ...string[]],
  { withoutInput, ...options }: { cwd: string; env: Record<string, string>; withoutInput?: true },
): StartedProgram {
  // A closed stream would not do: a shell with a socket for its input takes itself for a remote login.
  const script = withoutInput ? `${GATE} < /dev/null` : GATE;
  const child =
    process.platform === 'win32'
      ? spawn(program, args, { ...options, windowsHide: true })
      : spawn('/bin/sh', ['-c', script, 'sh', program, ...args], {
          ...options,
          detached: true,
          stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
        });
  const forget = child.pid === undefined ? () => undefined : children.remember(child.pid);
  const gate = child.stdio[3];
  // The child process reports this failure to the caller.
  if (gate instanceof Writable) gate.on('error', () => undefined).end('\n');
  if (withoutInput) child.stdin.destroy();
  return { child, forget };
}
