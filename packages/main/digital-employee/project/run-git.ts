import { runProgram } from './run-program.ts';

interface GitLimits {
  timeoutMs?: number;
  maxOutputBytes?: number;
}

/** Runs git in a folder. It never asks for a password. An error has git's own message, without credentials. */
export async function runGit(folder: string, args: string[], limits: GitLimits = {}): Promise<string> {
  const output = await runProgram('git', ['-C', folder, ...args], { env: { GIT_TERMINAL_PROMPT: '0' }, ...limits });
  return withoutLineBreak(output);
}

/** Removes only the line break: a folder's name may end with blanks. */
export function withoutLineBreak(output: string): string {
  return output.replace(/\r?\n$/, '');
}
