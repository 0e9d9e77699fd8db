/*
 * Runs one shell command for the model, shows its output while it runs and turns the way it ended
 * into a result or an error. Permission comes first; the command then runs inside
 * `reportingFileChanges`, and `resultOf` sees the output only after the program has ended. Live
 * output passes through a timer, so chatty commands don't cause an update for each chunk.
 */
import { existsSync } from 'node:fs';
import * as z from 'zod';
import { cutMiddle } from '../cut-text.ts';
import { permitCommand } from '../permissions/permits.ts';
import { wordsOf } from '../run-failure.ts';
import type { RunScope } from '../run-scope.ts';
import { CommandOutput } from './command-output.ts';
import { reportingFileChanges } from './files/folder-scan.ts';
import { type ProgramEnd, runProgram } from './program.ts';
import { defineTool, type ToolResult } from './tool.ts';
import type { ToolCall } from './tool-call.ts';

const DEFAULT_TIMEOUT_MS = 120_000;
const MAX_TIMEOUT_MS = 1_800_000;
const LIVE_INTERVAL_MS = 200;
const MAX_LIVE_BYTES = 8 * 1024;

export const bashTool = defineTool({
  name: 'bash',
  permission: 'bash',
  description:
    'Runs a shell command in the working folder and returns what it printed, with the exit code when that is not 0. ' +
    'Every call has a fresh shell: cd and variables do not carry over. There is no input and no terminal, so pass the ' +
    'switches that make a program ask nothing. Start a server in the background: `command > log 2>&1 &`. ' +
    'Of long output you get the beginning and the end.',
  // Strict: a folder passed under another name would be ignored, and the command would run in the wrong one.
  input: z.strictObject({
    command: z.string().min(1),
    cwd: z.string().optional().describe('The folder to run in, the working folder by default'),
    timeout: z
      .number()
      .min(1)
      .optional()
      .describe(
        `Milliseconds until the command is killed: ${DEFAULT_TIMEOUT_MS} by default, ${MAX_TIMEOUT_MS} at most`,
      ),
    description: z.string().optional().describe('What the command does, in a few words'),
  }),
  async run({ command, cwd, timeout = DEFAULT_TIMEOUT_MS }, scope, call) {
    // Comes before the wait for permission, so the call already has its title during that wait.
    call.showTitle(command);
    const place = await permitCommand(scope, command, cwd);
    // A larger wish is cut and not refused: 3,600,000 becomes 1,800,000, and a timeout error then
    // names the number that really applied.
    const timeoutMs = Math.min(timeout, MAX_TIMEOUT_MS);
    const folder = cwd === undefined ? scope.folder.run : place.real;
    const { end, printed } = await reportingFileChanges(scope, call, () =>
      runCommand(scope, call, command, folder, timeoutMs),
    );
    return resultOf(end, printed, timeoutMs);
  },
});

async function runCommand(scope: RunScope, call: ToolCall, command: string, cwd: string, timeoutMs: number) {
  const output = new CommandOutput();
  let timer: NodeJS.Timeout | undefined;
  const show = () => {
    timer = undefined;
    try {
      // Secrets are masked before the text is cut. The other way round, a cut could leave half a
      // secret that no longer matches.
      call.showProgress({ output: cutMiddle(scope.withoutSecrets(output.text()), MAX_LIVE_BYTES) });
    } catch (error) {
      // An exception in a timer would end the server. And this command may be the one that frees disk space.
      scope.log.warn('run', `The output of a running command was not stored: ${wordsOf(error)}`);
    }
  };
  const end = await runProgram(scope, {
    file: existsSync('/bin/bash') ? '/bin/bash' : 'sh',
    args: ['-c', command],
    cwd,
    timeoutMs,
    onOutput: (text) => {
      output.add(text);
      // Starts a timer only if none is waiting. Output at 0, 50 and 150 ms appears together at
      // about 200; `show` clears `timer`, so output at 230 starts the next one.
      timer ??= setTimeout(show, LIVE_INTERVAL_MS);
      return undefined;
    },
  }).finally(() => clearTimeout(timer));
  return { end, printed: output.text() };
}

/** A command that fails has still run: its output is a result, as that of a failing test is. */
function resultOf(end: ProgramEnd, printed: string, timeoutMs: number): ToolResult {
  // Printed text `x` with exit code 2 gives `x`, an empty line and `[Exit code 2]`; without
  // printed text the note stands alone.
  const withNote = (note: string) => (printed === '' ? `[${note}]` : `${printed}\n\n[${note}]`);
  if (end === 'timeout') {
    const advice = 'If it needs longer, give it a larger timeout or run it in the background.';
    throw new Error(withNote(`The command timed out after ${timeoutMs} ms and was killed. ${advice}`));
  }
  // The timeout is dealt with above, so any other string is taken as an abort. The error carries
  // what was printed until then.
  if (typeof end === 'string') throw new Error(withNote('The command was aborted.'));
  // A process that a signal ended has no exit code, so the note names the signal.
  const note = end.code === null ? `Killed by ${end.signal}` : `Exit code ${end.code}`;
  return { output: end.code === 0 ? printed : withNote(note), metadata: { exit: end.code } };
}
