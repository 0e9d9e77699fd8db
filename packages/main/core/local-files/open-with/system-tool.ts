import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import type { OpenWithApp } from '@velmor/shared/actions/local-file';

const PROBE_TIMEOUT_MS = 5000;
const LAUNCH_TIMEOUT_MS = 10_000;

/** A program call without a shell. A file name is an argument or a variable, never part of a script's text. */
export interface ToolCall {
  program: string;
  arguments: string[];
  /** Added to the host's environment. */
  variables?: Record<string, string>;
}

/** Lists the applications for a file and starts one of them, on one operating system. */
export interface AppFinder {
  list(path: string, readOutput: (call: ToolCall) => Promise<string>): Promise<OpenWithApp[]>;
  launchCall(appId: string, path: string): ToolCall;
}

export async function readToolOutput(call: ToolCall): Promise<string> {
  const options = { env: { ...process.env, ...call.variables }, timeout: PROBE_TIMEOUT_MS, windowsHide: true };
  return (await promisify(execFile)(call.program, call.arguments, options)).stdout;
}

/** Waits for the launcher only. It gets no pipes: the application would inherit them and keep them open. */
export async function runLauncher(call: ToolCall): Promise<void> {
  const launcher = spawn(call.program, call.arguments, {
    env: { ...process.env, ...call.variables },
    stdio: 'ignore',
    // Ctrl+C in the host's terminal must not end the user's editor. On Windows this option would open a console.
    detached: process.platform !== 'win32',
    timeout: LAUNCH_TIMEOUT_MS,
    windowsHide: true,
  });
  const [code, signal] = await once(launcher, 'exit');
  if (code !== 0) throw new Error(`${call.program} ended with ${signal ?? code}`);
}
