import { runProgram } from './run-program.ts';

interface GitLimits {
  timeoutMs?: number;
  maxOutputBytes?: number;
}

/** Runs git in a folder, never asking for a password. A failure has git's own words, without credentials. */
export async function runGit(folder: string, args: string[], limits: GitLimits = {}): Promise<string> {
  const output = await runProgram('git', ['-C', folder, ...args], { env: { GIT_TERMINAL_PROMPT: '0' }, ...limits });
  return withoutLineBreak(output);
}

/** Blanks may belong to a folder's name. */
export function withoutLineBreak(output: string): string {
  return output.replace(/\r?\n$/, '');
}
