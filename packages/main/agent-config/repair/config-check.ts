import { spawn } from 'node:child_process';
import { messageOf } from '../../core/base/error-message.ts';
import type { Environment } from '../programs/sidecar-env.ts';

const CHECK_LIMIT_MS = 10_000;

/** The configuration that a server in this folder would read, and the program that judges it. */
export interface CheckTarget {
  zarnBin: string;
  workspace: string;
  /** The server's base environment, which points the program at the global configuration. */
  env: Environment;
}

/** Null when the configuration is healthy, else what the check printed or why it did not run. Never fails. */
export function runZarnDebugConfig({ zarnBin, workspace, env }: CheckTarget): Promise<string | null> {
  return new Promise<string | null>((resolve, reject) => {
    // With `PWD` the program names the file as we spell it, also when the folder is reached through a link.
    const options = { cwd: workspace, env: { ...env, PWD: workspace }, windowsHide: true };
    const check = spawn(zarnBin, ['debug', 'config'], { ...options, stdio: ['ignore', 'ignore', 'pipe'] });
    const timer = setTimeout(() => {
      check.kill('SIGKILL');
      resolve(`zarn debug config timed out after ${CHECK_LIMIT_MS / 1000}s`);
    }, CHECK_LIMIT_MS);

    let output = '';
    check.on('error', reject);
    check.on('close', (code) => {
      clearTimeout(timer);
      resolve(output || (code === 0 ? null : `zarn debug config exited with code ${code}`));
    });
    check.stderr.setEncoding('utf8').on('data', (text) => (output += text));
  }).catch((error: unknown) => `failed to spawn zarn debug config: ${messageOf(error)}`);
}
