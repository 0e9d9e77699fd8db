import { execFile } from 'node:child_process';
import { constants, existsSync, readFileSync } from 'node:fs';
import { mayAccess } from '@velmor/shared/may-access';
import { isConfined, type OfficeSetup, officeApps, ROOT_OPTIONS } from './office-apps.ts';

const HELP_LIMIT_MS = 10_000;
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const OS_RELEASE = '/etc/os-release';

interface RunOptions {
  timeout: number;
  signal?: AbortSignal;
  /** Exit codes besides 0 that are no failure. */
  accepted?: number[];
}

/** What the installers ask of the computer. Tests describe other systems with it. */
export interface OfficeMachine {
  platform: NodeJS.Platform;
  arch: string;
  env: NodeJS.ProcessEnv;
  home: string;
  /** The folder of the apps for all users on macOS. */
  applicationsFolder: string;
  isSuperuser: boolean;
  isExecutable(path: string): boolean;
  osRelease(): string;
  /** Runs a program without a shell or a window. */
  run(program: string, args: string[], options: RunOptions): Promise<{ code: number; output: string }>;
}

export function thisMachine(home: string): OfficeMachine {
  return {
    platform: process.platform,
    arch: process.arch,
    env: process.env,
    home,
    applicationsFolder: '/Applications',
    isSuperuser: process.getuid?.() === 0,
    isExecutable: (path) => mayAccess(path, constants.X_OK),
    osRelease: () => (existsSync(OS_RELEASE) ? readFileSync(OS_RELEASE, 'utf8') : ''),
    run: (program, args, { accepted = [], ...limits }) =>
      new Promise((resolve, reject) => {
        const options = { ...limits, windowsHide: true, maxBuffer: MAX_OUTPUT_BYTES };
        const child = execFile(program, args, options, (error, stdout, stderr) => {
          const code = Number(error?.code ?? 0);
          if (error && !accepted.includes(code)) reject(error);
          else resolve({ code, output: stdout + stderr });
        });
        // The program must not ask questions, because nobody could answer them.
        child.stdin?.end();
      }),
  };
}

/** An older app would ignore the options that confine it, and reach every file of the user. */
export async function assertOfficeMcpScopeSupport(
  machine: OfficeMachine,
  { app, scope, signal }: OfficeSetup,
  programPath: string,
): Promise<void> {
  if (!isConfined(app, scope)) return;
  const { output } = await machine.run(programPath, ['mcp', '--help'], {
    timeout: HELP_LIMIT_MS,
    signal,
    accepted: [1, 2],
  });
  if (ROOT_OPTIONS.every((option) => output.includes(option))) return;
  throw new Error(`当前 ${officeApps[app]} 版本的 MCP 不支持限制工作区读写范围，请使用支持该能力的版本。`);
}
