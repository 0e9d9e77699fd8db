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
 * A process has no id before it is spawned, so a host that is killed right then could never record it. This shell holds
 * the id and becomes the program only when the host says so; when the host dies first, its input ends and it leaves.
 * Windows needs none: there the children of a Node.js process end with it.
 */
const GATE = 'read -r _ && exec "$0" "$@" </dev/null';

/** Spawns a program as the leader of a group of its own. It does not begin to run before `releaseService`. */
export async function spawnService(service: string, command: SidecarCommand, log: Logger): Promise<SidecarProcess> {
  const { binary, cwd } = command;
  for (let attempt = 1; ; attempt++) {
    try {
      const child = spawnBehindGate(command);
      await once(child, 'spawn');
      log.info(`[Supervisor] ${service} spawned pid=${child.pid}, binary=${binary}, cwd=${cwd}`);
      // After "spawn" it has its id.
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
  // A process that somebody has killed already cannot hear it; its exit tells the rest.
  child.stdin?.on('error', () => {}).end('\n');
}

/** An archive or a download may have taken the right to run from the file, or put it in quarantine. */
export function prepareBinary(path: string, log: Logger): void {
  if (ON_WINDOWS) return;
  try {
    chmodSync(path, 0o755);
  } catch (error) {
    log.warn(`[Supervisor] chmod ${path} failed: ${messageOf(error)}`);
  }
  if (process.platform === 'darwin') spawnSync('xattr', ['-cr', path], { stdio: 'ignore' });
}

/** Asks a process and all its descendants to end, and kills whichever of them does not. */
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
  // Now and not by a timer: when this is a quit, there is no host left to fire it.
  signalAll('SIGKILL');
  await exitOf(child, KILLED_EXIT_LIMIT_MS);
}

function spawnBehindGate({ binary, args, cwd, env }: SidecarCommand): ChildProcess {
  if (ON_WINDOWS) return spawn(binary, args, { cwd, env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  // Behind the shell this failure would only show as an exit code.
  accessSync(binary, constants.X_OK);
  return spawn('/bin/sh', ['-c', GATE, ...interpreterOf(binary), binary, ...args], { cwd, env, detached: true });
}

/** The first "node" on a child's PATH may be an older one of the system. The one that runs the host is known to fit. */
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
  // When the time is up, the caller goes on all the same.
  await once(child, 'exit', { signal: AbortSignal.timeout(limitMs) }).catch(() => {});
}
