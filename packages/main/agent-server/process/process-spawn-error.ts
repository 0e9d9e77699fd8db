/*
 * Turns a failed spawn into one error whose message holds the system's code, the paths, the number
 * of attempts and the state of the executable on disk. The original failure stays available as the
 * cause.
 */
import { statSync } from 'node:fs';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import { trimmedText } from '../../core/base/json-texts.ts';

const WINDOWS_HINT =
  ' On Windows this usually means the executable was locked by a running installer/old process or blocked by security software.';

/** The system did not start a program at all, so nothing that the program reads can be at fault. */
export class ProcessSpawnError extends Error {
  override readonly name = 'ProcessSpawnError';
  readonly code: string;

  constructor(
    readonly service: string,
    readonly binary: string,
    readonly cwd: string,
    readonly attempts: number,
    cause: unknown,
  ) {
    // A cause without a code counts as UNKNOWN, which spawnService treats as passing and tries
    // again.
    const code = trimmedText(fieldsOf(cause).code) || 'UNKNOWN';
    super(
      `Failed to start ${service}: spawn ${code} (${messageOf(cause) || code}); ` +
        `binary="${binary}", cwd="${cwd}", attempts=${attempts}; ${factsOf(binary)}.` +
        (process.platform === 'win32' ? WINDOWS_HINT : ''),
      { cause: cause instanceof Error ? cause : new Error(String(cause)) },
    );
    this.code = code;
  }
}

function factsOf(binary: string): string {
  try {
    // A missing file gives undefined here instead of throwing. Other failures become text below,
    // so this lookup cannot replace the spawn error.
    const found = statSync(binary, { throwIfNoEntry: false });
    return found ? `exists=true, size=${found.size}, mtime=${found.mtime.toISOString()}` : 'exists=false';
  } catch (error) {
    return `stat failed: ${messageOf(error)}`;
  }
}
