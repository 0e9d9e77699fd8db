import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import {
  describeProcesses,
  escapedDescendants,
  type ListedProcess,
  listProcesses,
  queryProcessBinary,
  sendSignal,
  taskkill,
} from './process-queries.ts';

export interface RecordedProcess {
  pid: number;
  /** The group that it leads; null on Windows. */
  pgid: number | null;
  binary: string;
}

/** The processes that a recorded one has left. */
interface Remains {
  alive: boolean;
  members: ListedProcess[];
  escaped: ListedProcess[];
}

const GRACE_MS = 5000;
const GROUP_POLL_MS = 100;
const TASKKILL_AT_EXIT_LIMIT_MS = 3000;

/** Ends the processes of an earlier run, and gives them time to shut down. Returns whether there were any. */
export async function killRecordedProcess(record: RecordedProcess, log: Logger): Promise<boolean> {
  if (process.platform === 'win32') return killOnWindows(record, GRACE_MS, log);
  const { pid, pgid, binary } = record;
  const remains = findRemains(record, log);
  if (!remains) return false;

  const { alive, members, escaped } = remains;
  log[alive ? 'info' : 'warn'](
    alive
      ? `[SidecarRegistry] Killing ${binary} (pid=${pid}, pgid=${pgid}, group has ${members.length} member(s))`
      : `[SidecarRegistry] Orchestrator pid=${pid} already dead but ${members.length} orphan(s) remain in pgid=${pgid}: ${describeProcesses(members)}`,
  );
  if (escaped.length > 0) {
    log.info(
      `[SidecarRegistry] ${escaped.length} detached descendant(s) escaped pgid=${pgid}, killing individually: ${describeProcesses(escaped)}`,
    );
  }
  for (const descendant of escaped) signal(descendant.pid, 'SIGTERM', log);
  if (pgid && signal(-pgid, 'SIGTERM', log)) await waitForEmptyGroup(pgid, log);
  killNow(record, remains, log);
  return true;
}

/** The same without waiting, for the moment before the host exits. */
export function killRecordedProcessSync(record: RecordedProcess, log: Logger): boolean {
  if (process.platform === 'win32') return killOnWindows(record, TASKKILL_AT_EXIT_LIMIT_MS, log);
  const remains = findRemains(record, log);
  return remains !== null && killNow(record, remains, log);
}

/**
 * Whether a command line belongs to the agent server at this path, which may contain blanks. Until the server has set
 * its own process title, the line begins with the shell or interpreter that starts it.
 */
function runsBinary(command: string, binary: string): boolean {
  return command === binary || command.startsWith(`${binary} `) || command.includes(` ${binary} --host `);
}

function findRemains({ pid, pgid, binary }: RecordedProcess, log: Logger): Remains | null {
  const processes = listProcesses(log);
  const found = processes.find((candidate) => candidate.pid === pid);
  // The command line is empty while a process starts another program or ends.
  if (found?.command && !runsBinary(found.command, binary)) {
    warnOfReuse(pid, found.command.split(' ')[0], binary, log);
    return null;
  }
  const members = processes.filter((candidate) => candidate.pgid === pgid);
  if (!found && members.length === 0) {
    log.info(`[SidecarRegistry] PID ${pid} dead, pgid=${pgid} empty, nothing to kill`);
    return null;
  }
  return { alive: found !== undefined, members, escaped: escapedDescendants(processes, pid) };
}

function killNow({ pid, pgid }: RecordedProcess, { escaped }: Remains, log: Logger): boolean {
  for (const descendant of escaped) signal(descendant.pid, 'SIGKILL', log);
  return signal(pgid ? -pgid : pid, 'SIGKILL', log);
}

function signal(target: number, name: NodeJS.Signals, log: Logger): boolean {
  const process = target < 0 ? `pgid=${-target}` : `pid=${target}`;
  return sendSignal(target, name, (error) =>
    log.warn(`[SidecarRegistry] ${name} ${process} failed: ${messageOf(error)}`),
  );
}

async function waitForEmptyGroup(pgid: number, log: Logger): Promise<void> {
  const deadline = Date.now() + GRACE_MS;
  do {
    await sleep(GROUP_POLL_MS);
    // A signal also finds zombies in the group; the process table does not list them.
  } while (Date.now() < deadline && sendSignal(-pgid, 0) && listProcesses(log).some((other) => other.pgid === pgid));
}

function killOnWindows({ pid, binary }: RecordedProcess, limitMs: number, log: Logger): boolean {
  const found = queryProcessBinary(pid, log);
  if (found !== binary) {
    if (found) warnOfReuse(pid, found, binary, log);
    else log.info(`[SidecarRegistry] PID ${pid} not running (binary=${binary}), skip`);
    return false;
  }
  log.info(`[SidecarRegistry] Killing orphan ${binary} (pid=${pid})`);
  const killed = taskkill(pid, limitMs);
  if (!killed) log.warn(`[SidecarRegistry] taskkill(${pid}) failed`);
  return killed;
}

function warnOfReuse(pid: number, found: string | undefined, binary: string, log: Logger): void {
  log.warn(
    `[SidecarRegistry] PID ${pid} now points to "${found}", expected "${binary}". Likely PID reuse, skip to avoid killing unrelated process.`,
  );
}
