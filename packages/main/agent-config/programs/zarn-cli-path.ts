import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Logger } from '../../core/base/host-logger.ts';
import { namesIn } from '../../core/base/names-in.ts';
import type { Installation } from '../../core/base/resource-folders.ts';
import { sidecarPlatformKey } from './sidecar-binaries.ts';

export interface ZarnCliCommand {
  /** A path, or a bare name for the system to look up. */
  command: string;
  args: string[];
}

type Machine = Pick<NodeJS.Process, 'platform' | 'arch' | 'env'>;

/** The name under which earlier versions of the agent program were installed. */
const LEGACY_SHIM = 'zarn-ai';
const VERSION_TIMEOUT_MS = 5000;

/** Where the agent program is: the app's own if it has one, else one that the user has installed. */
export function resolveZarnCliPath(
  installation: Installation,
  log: Logger,
  machine: Machine = process,
): ZarnCliCommand {
  const { app, home } = installation.paths;
  const windows = machine.platform === 'win32';
  const binary = windows ? 'zarn.exe' : 'zarn';
  const inPackage = join('node_modules', `zarn-${sidecarPlatformKey(machine.platform, machine.arch)}`, 'bin', binary);

  const sources: [source: string, candidates: () => string[]][] = [
    [installation.packaged ? 'bundled Zarn' : 'platform binary', () => [join(app, inPackage)]],
    ['platform binary', () => [join(app, '..', '..', inPackage)]],
    [
      'global Zarn',
      () => [join(home, '.zarn', 'bin', binary), ...(windows ? windowsShims(machine) : unixInstalls(home))],
    ],
    ['legacy nvm Zarn', () => (windows ? windowsNvmShims(machine) : unixNvmShims(home))],
    ['legacy local Zarn', () => [join(app, 'node_modules', '.bin', windows ? `${LEGACY_SHIM}.cmd` : LEGACY_SHIM)]],
  ];
  for (const [source, candidates] of sources) {
    const command = candidates().find(existsSync);
    if (!command) continue;
    log.info(`[Zarn CLI Path] Using ${source}: ${command}`);
    return { command, args: [] };
  }
  log.info(`[Zarn CLI Path] Using PATH ${binary} (fallback)`);
  return { command: binary, args: [] };
}

/** A program counts as installed if it prints its version in time. */
export async function checkZarnCli(
  { command, args }: ZarnCliCommand,
  env: NodeJS.ProcessEnv,
): Promise<{ installed: boolean; version: string | null }> {
  // Only a Windows shim needs a shell, which would split a path at its blanks.
  const shell = command.endsWith('.cmd');
  const options = { env, shell, timeout: VERSION_TIMEOUT_MS, killSignal: 'SIGKILL', windowsHide: true } as const;
  try {
    const { stdout } = await promisify(execFile)(shell ? `"${command}"` : command, [...args, '--version'], options);
    return { installed: true, version: stdout.trim() };
  } catch {
    // Missing, failing or hanging: to the user these are the same.
    return { installed: false, version: null };
  }
}

function unixInstalls(home: string): string[] {
  const folders = ['/usr/local/bin', '/opt/homebrew/bin'];
  return [
    ...folders.map((folder) => join(folder, 'zarn')),
    ...[...folders, join(home, '.local', 'bin')].map((folder) => join(folder, LEGACY_SHIM)),
  ];
}

function windowsShims({ env }: Machine): string[] {
  return [...below(env.APPDATA, 'npm'), ...below(env.LOCALAPPDATA, 'pnpm')].map((folder) =>
    join(folder, `${LEGACY_SHIM}.cmd`),
  );
}

function unixNvmShims(home: string): string[] {
  return entriesOf(join(home, '.nvm', 'versions', 'node')).map((version) => join(version, 'bin', LEGACY_SHIM));
}

function windowsNvmShims({ env }: Machine): string[] {
  const versions = [...below(env.NVM_HOME), ...below(env.APPDATA, 'nvm')].flatMap(entriesOf);
  return versions.flatMap((version) => ['.cmd', '.exe', ''].map((ending) => join(version, LEGACY_SHIM + ending)));
}

/** A folder that a variable names, or none when the variable is not set. */
function below(variable: string | undefined, ...names: string[]): string[] {
  return variable ? [join(variable, ...names)] : [];
}

function entriesOf(folder: string): string[] {
  return namesIn(folder).map((name) => join(folder, name));
}
