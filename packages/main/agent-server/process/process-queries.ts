import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';

export interface ListedProcess {
  pid: number;
  ppid: number;
  pgid: number;
  command: string;
}

const QUERY_LIMIT_MS = 3000;
/** Command lines can be long. A truncated process table is not used. */
const QUERY_LIMIT_BYTES = 64 * 1024 * 1024;

/** The running processes (not on Windows). Synchronous, so that a signal handler can call it. */
export function listProcesses(log: Logger): ListedProcess[] {
  // Starting "ps" takes ten times as long, and every restart of the agent server waits for this.
  const lines =
    process.platform === 'linux'
      ? readdirSync('/proc').map(procLine)
      : query(log, 'listProcesses', 'ps', ['-ww', '-eo', 'pid,ppid,pgid,stat,command']).split('\n');
  return lines.flatMap((line) => {
    const [, pid, ppid, pgid, state, command] = /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/s.exec(line) ?? [];
    // Skip zombies. In a container their parent may never collect them.
    if (command === undefined || state?.startsWith('Z')) return [];
    return [{ pid: Number(pid), ppid: Number(ppid), pgid: Number(pgid), command }];
  });
}

/** The executable of a process on Windows, or null when there is no such process. */
export function queryProcessBinary(pid: number, log: Logger): string | null {
  const script = `(Get-CimInstance Win32_Process -Filter "ProcessId=${pid}").ExecutablePath`;
  return query(log, `queryProcessBinary(${pid})`, 'powershell.exe', ['-NoProfile', '-Command', script]).trim() || null;
}

/** The descendants of a group's leader that have left the group, so that a signal to the group does not reach them. */
export function escapedDescendants(processes: ListedProcess[], leader: number): ListedProcess[] {
  const family = new Set([leader]);
  for (const parent of family) {
    for (const { pid, ppid } of processes) if (ppid === parent) family.add(pid);
  }
  return processes.filter(({ pid, pgid }) => family.has(pid) && pid !== leader && pgid !== leader);
}

/** A list for the log. It has only the first word of each command, because the rest may contain secrets. */
export function describeProcesses(processes: ListedProcess[]): string {
  return processes.map(({ pid, command }) => `${pid}(${command.split(' ')[0]})`).join(', ');
}

/**
 * Sends a signal to a process, or to the group with the negative id. Returns whether it was sent.
 * @param onRefused Called when the process exists, but the system does not allow the signal.
 */
export function sendSignal(
  target: number,
  signal: NodeJS.Signals | 0,
  onRefused: (error: unknown) => void = () => {},
): boolean {
  try {
    return process.kill(target, signal);
  } catch (error) {
    if (fieldsOf(error).code !== 'ESRCH') onRefused(error);
    return false;
  }
}

/** Ends a process with all its descendants on Windows. Returns whether that worked. */
export function taskkill(pid: number, limitMs: number): boolean {
  const args = ['/PID', String(pid), '/T', '/F'];
  return spawnSync('taskkill', args, { stdio: 'ignore', timeout: limitMs, windowsHide: true }).status === 0;
}

/** The line that "ps" would print for an entry of "/proc"; empty when the entry is no running process. */
function procLine(pid: string): string {
  if (!/^\d+$/.test(pid)) return '';
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The process name before these fields stands in brackets and may contain any character.
    const [state, ppid, pgid] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ').trimEnd();
    return `${pid} ${ppid} ${pgid} ${state} ${command}`;
  } catch {
    return '';
  }
}

function query(log: Logger, name: string, program: string, args: string[]): string {
  const { error, status, stdout } = spawnSync(program, args, {
    encoding: 'utf8',
    timeout: QUERY_LIMIT_MS,
    maxBuffer: QUERY_LIMIT_BYTES,
    windowsHide: true,
    // In another locale "ps" prints question marks for the Chinese characters of a path.
    env: { ...process.env, LC_ALL: 'en_US.UTF-8' },
  });
  if (error) log.warn(`[SidecarRegistry] ${name} failed: ${messageOf(error)}`);
  return status === 0 ? stdout : '';
}
