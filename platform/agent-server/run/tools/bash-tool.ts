import { existsSync } from 'node:fs';
import * as z from 'zod';
import { cutMiddle } from '../cut-text.ts';
import { permit } from '../permissions/permits.ts';
import { wordsOf } from '../run-failure.ts';
import type { RunScope } from '../run-scope.ts';
import { CommandOutput } from './command-output.ts';
import { changesBetween, scanFolder } from './folder-scan.ts';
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
  input: z.object({
    command: z.string().min(1),
    timeout: z
      .number()
      .min(1)
      .optional()
      .describe(
        `Milliseconds until the command is killed: ${DEFAULT_TIMEOUT_MS} by default, ${MAX_TIMEOUT_MS} at most`,
      ),
    description: z.string().optional().describe('What the command does, in a few words'),
  }),
  async run({ command, timeout = DEFAULT_TIMEOUT_MS }, scope, call) {
    call.showTitle(command);
    await permit(scope, 'bash', command, { command });
    const timeoutMs = Math.min(timeout, MAX_TIMEOUT_MS);
    const before = await scanFolder(scope.folder.run);
    const { end, printed } = await runCommand(scope, call, command, timeoutMs);
    for (const change of changesBetween(before, await scanFolder(scope.folder.run))) {
      call.publishAfterwards('file.watcher.updated', change);
    }
    return resultOf(end, printed, timeoutMs);
  },
});

async function runCommand(scope: RunScope, call: ToolCall, command: string, timeoutMs: number) {
  const output = new CommandOutput();
  let timer: NodeJS.Timeout | undefined;
  const show = () => {
    timer = undefined;
    try {
      call.showProgress({ output: cutMiddle(scope.withoutSecrets(output.text()), MAX_LIVE_BYTES) });
    } catch (error) {
      // Thrown from a timer it would end the server, and the command may be the one that makes room on the disk.
      scope.log.warn('run', `The output of a running command was not stored: ${wordsOf(error)}`);
    }
  };
  const end = await runProgram(scope, {
    file: existsSync('/bin/bash') ? '/bin/bash' : 'sh',
    args: ['-c', command],
    cwd: scope.folder.run,
    timeoutMs,
    onOutput: (text) => {
      output.add(text);
      timer ??= setTimeout(show, LIVE_INTERVAL_MS);
      return undefined;
    },
  }).finally(() => clearTimeout(timer));
  return { end, printed: output.text() };
}

/** A command that fails has still run: its output is a result, as that of a failing test is. */
function resultOf(end: ProgramEnd, printed: string, timeoutMs: number): ToolResult {
  const withNote = (note: string) => (printed === '' ? `[${note}]` : `${printed}\n\n[${note}]`);
  if (end === 'timeout') {
    const advice = 'If it needs longer, give it a larger timeout or run it in the background.';
    throw new Error(withNote(`The command timed out after ${timeoutMs} ms and was killed. ${advice}`));
  }
  if (typeof end === 'string') throw new Error(withNote('The command was aborted.'));
  const note = end.code === null ? `Killed by ${end.signal}` : `Exit code ${end.code}`;
  return { output: end.code === 0 ? printed : withNote(note), metadata: { exit: end.code } };
}
