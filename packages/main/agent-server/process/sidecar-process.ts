import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, chmodSync, closeSync, constants, openSync, readSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Environment } from '../../agent-config/programs/sidecar-env.ts';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { describeProcesses, escapedDescendants, listProcesses, sendSignal, taskkill } from './process-queries.ts';
import { ProcessSpawnError } from './process-spawn-error.ts';

export interface SidecarCommand {
  binary: string;
  args: string[];
  cwd: string;
  env: Environment;
}

export type SidecarProcess = ChildProcess & { pid: number };

const ON_WINDOWS = process.platform === 'win32';
const PASSING_FAILURES = new Set(['UNKNOWN', 'EACCES', 'EBUSY', 'EAGAIN', 'EMFILE', 'ENFILE']);
const RETRY_DELAYS_MS = [200, 600];
const GRACE_MS = 5000;
const KILLED_EXIT_LIMIT_MS = 1000;
const NODE_SCRIPT = '#!/usr/bin/env node\n';

/**
 * A host that is killed right after a spawn could not record the process's id. So a shell takes the id first, and waits
 * for a line on its input before it becomes the program. If the host dies, the input ends and the shell exits. Windows
 * needs no such shell: there the children of a Node.js process end with it.
 */
const GATE = 'read -r _ && exec "$0" "$@" </dev/null';

/** Spawns a program as the leader of its own process group. The program starts to run at `releaseService`. */
export async function spawnService(service: string, command: SidecarCommand, log: Logger): Promise<SidecarProcess> {
  const { binary, cwd } = command;
  for (let attempt = 1; ; attempt++) {
    try {
      const child = spawnBehindGate(command);
      await once(child, 'spawn');
      log.info(`[Supervisor] ${service} spawned pid=${child.pid}, binary=${binary}, cwd=${cwd}`);
      // A spawned process has an id.
      return child as SidecarProcess;
    } catch (cause) {
      const error = new ProcessSpawnError(service, binary, cwd, attempt, cause);
      const delay = RETRY_DELAYS_MS[attempt - 1];
      if (delay === undefined || !PASSING_FAILURES.has(error.code)) throw error;
      log.warn(
        `[Supervisor] ${service} spawn failed (${error.code}), retrying in ${delay}ms (attempt ${attempt}/3): ${messageOf(cause)}`,
      );
      await sleep(delay);
    }
  }
}

export function releaseService(child: SidecarProcess): void {
  // Writing fails when the process was killed meanwhile. Its "exit" event reports that.
  child.stdin?.on('error', () => {}).end('\n');
}

/**
 * Restores the execute permission, which a file may lose in an archive or a download, and removes the macOS quarantine.
 */
export function prepareBinary(path: string, log: Logger): void {
  if (ON_WINDOWS) return;
  try {
    chmodSync(path, 0o755);
  } catch (error) {
    log.warn(`[Supervisor] chmod ${path} failed: ${messageOf(error)}`);
  }
  if (process.platform === 'darwin') spawnSync('xattr', ['-cr', path], { stdio: 'ignore' });
}

/** Asks a process and all its descendants to end, and then kills those that still run. */
export async function killProcess(child: SidecarProcess, name: string, log: Logger): Promise<void> {
  const { pid } = child;
  if (ON_WINDOWS) {
    if (!taskkill(pid, GRACE_MS)) child.kill();
    await exitOf(child, GRACE_MS);
    return;
  }

  const escaped = escapedDescendants(listProcesses(log), pid);
  if (escaped.length > 0) {
    log.info(
      `[Supervisor] ${name} has ${escaped.length} detached descendant(s) escaped pgid=${pid}, killing individually: ${describeProcesses(escaped)}`,
    );
  }
  const signalAll = (signal: NodeJS.Signals) => {
    for (const descendant of escaped) sendSignal(descendant.pid, signal);
    if (!sendSignal(-pid, signal)) child.kill(signal);
  };
  signalAll('SIGTERM');
  await exitOf(child, GRACE_MS);
  // No timer here: during a quit the host would exit before it fires.
  signalAll('SIGKILL');
  await exitOf(child, KILLED_EXIT_LIMIT_MS);
}

function spawnBehindGate({ binary, args, cwd, env }: SidecarCommand): ChildProcess {
  if (ON_WINDOWS) return spawn(binary, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  // Check this first: the shell would only report it as an exit code.
  accessSync(binary, constants.X_OK);
  return spawn('/bin/sh', ['-c', GATE, ...interpreterOf(binary), binary, ...args], { cwd, env, detached: true });
}

/** The first "node" on a child's PATH may be too old, so scripts run with the Node.js of the host. */
function interpreterOf(binary: string): string[] {
  const start = Buffer.alloc(NODE_SCRIPT.length);
  const file = openSync(binary, 'r');
  try {
    readSync(file, start);
  } finally {
    closeSync(file);
  }
  return start.toString() === NODE_SCRIPT ? [process.execPath] : [];
}

async function exitOf(child: ChildProcess, limitMs: number): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  // Continue after the limit, whether or not the process has ended.
  await once(child, 'exit', { signal: AbortSignal.timeout(limitMs) }).catch(() => {});
}
