import { runProgram } from '../project/run-program.ts';

/** Runs git in a folder, never asking for a password. A failure has git's own words, without credentials. */
export async function runGit(folder: string, args: string[], timeoutMs?: number): Promise<string> {
  const output = await runProgram('git', ['-C', folder, ...args], { env: { GIT_TERMINAL_PROMPT: '0' }, timeoutMs });
  return output.trim();
}
