import { NO_PASSWORD_DIALOG } from '../project/run-git.ts';
import { runProgram } from '../project/run-program.ts';

const LIMIT_MS = 8000;

/** The password that git knows for a host; undefined when it would have to ask. */
export async function gitCredentialPassword(host: string): Promise<string | undefined> {
  try {
    const output = await runProgram('git', ['credential', 'fill'], {
      // Git would otherwise ask in the terminal, in its credential manager's window, or in the desktop's password
      // dialog.
      env: { GIT_TERMINAL_PROMPT: '0', ...NO_PASSWORD_DIALOG },
      input: `protocol=https\nhost=${host}\n\n`,
      timeoutMs: LIMIT_MS,
    });
    return /^password=(.*)$/m.exec(output)?.[1]?.trim() || undefined;
  } catch {
    return undefined;
  }
}
