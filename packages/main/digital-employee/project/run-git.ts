import { runProgram } from './run-program.ts';

interface GitOptions {
  /** Written to git's standard input. */
  input?: string;
  timeoutMs?: number;
  maxOutputBytes?: number;
  /** Fails where git or ssh would open a dialog for a password. */
  isSilent?: boolean;
}

/**
 * For commands that go through all files or branches. Some repositories have tens of thousands, and filters such as that of
 * git-lfs, which run for each file.
 */
export const WHOLE_REPOSITORY = { timeoutMs: 10 * 60_000, maxOutputBytes: 64 * 1024 * 1024 };

/**
 * An empty `GIT_ASKPASS` also overrules git's setting "core.askPass". Ssh reads only its own variable. The third one is for
 * git's credential manager.
 */
export const NO_PASSWORD_DIALOG = { GIT_ASKPASS: '', SSH_ASKPASS: '', GCM_INTERACTIVE: 'Never' };

/** Runs git in a folder. It never asks for a password in the terminal. An error has git's own message, without credentials. */
export async function runGit(folder: string, args: string[], options: GitOptions = {}): Promise<string> {
  const { isSilent, ...others } = options;
  const env = { GIT_TERMINAL_PROMPT: '0', ...(isSilent && NO_PASSWORD_DIALOG) };
  return withoutLineBreak(await runProgram('git', ['-C', folder, ...args], { env, ...others }));
}

/** Removes only the line break: a folder's name may end with blanks. */
export function withoutLineBreak(output: string): string {
  return output.replace(/\r?\n$/, '');
}
