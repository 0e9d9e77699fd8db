import type { ChildProcess } from 'node:child_process';
import { startProgram } from '../../agent-server/process/child-program.ts';
import { withToolFolders } from './program-environment.ts';

/** Starts a shell command that the project names, such as its build or its tests. */
export function startCommand(command: string, cwd: string): ChildProcess {
  const env = withToolFolders({ ...process.env, CI: process.env.CI ?? '1' });
  return startProgram(command, [], { shell: true, cwd, env, stdio: ['ignore', 'pipe', 'pipe'] });
}
