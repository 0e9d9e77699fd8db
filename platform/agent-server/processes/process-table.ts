import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { uptime } from 'node:os';

/** The unit of a process's start time in Linux. It is the same on every machine. */
const CLOCK_TICK_MS = 10;

/** A living process. Its id is given out again after its end; id and `started` together are not. */
export interface ProcessEntry {
  pid: number;
  parent: number;
  group: number;
  /** Milliseconds on the clock of `processClock`. */
  started: number;
}

/** All living processes. One that has ended and only waits for its parent to notice is not among them. */
export function listProcesses(): ProcessEntry[] {
  if (process.platform !== 'linux') return askPs(['-A']);
  return readdirSync('/proc').flatMap((name) => (/^\d+$/.test(name) ? (findProcess(Number(name)) ?? []) : []));
}

export function findProcess(pid: number): ProcessEntry | undefined {
  if (process.platform !== 'linux') return askPs(['-p', String(pid)])[0];
  let line: string;
  try {
    line = readFileSync(`/proc/${pid}/stat`, 'latin1');
  } catch {
    return undefined;
  }
  // The program's name comes first, in brackets, and may itself hold blanks and brackets.
  const fields = line.slice(line.lastIndexOf(')') + 2).split(' ');
  if (fields[0] === 'Z' || fields[0] === 'X') return undefined;
  return { pid, parent: Number(fields[1]), group: Number(fields[2]), started: Number(fields[19]) * CLOCK_TICK_MS };
}

/** The time on the clock that `started` is read from. Times of different epochs do not compare. */
export function processClock(): { epoch: string; now: number } {
  if (process.platform !== 'linux') return { epoch: 'calendar', now: Date.now() };
  return { epoch: readFileSync('/proc/sys/kernel/random/boot_id', 'latin1').trim(), now: uptime() * 1000 };
}

/** The members of a process group and all their descendants, also those that have moved to another group. */
function treeOfGroup(group: number, processes: readonly ProcessEntry[] = listProcesses()): ProcessEntry[] {
  const tree = processes.filter((entry) => entry.group === group);
  for (const { pid } of tree) tree.push(...processes.filter((entry) => entry.parent === pid && entry.group !== group));
  return tree;
}

/** Signals a process group and the groups that its descendants have opened. */
export function signalTree(group: number, signal: NodeJS.Signals, processes?: readonly ProcessEntry[]): void {
  for (const target of new Set([group, ...treeOfGroup(group, processes).map((entry) => entry.group)])) {
    // To the system, 0 and 1 would mean this server's own group and every process there is.
    if (target <= 1) continue;
    try {
      process.kill(-target, signal);
    } catch {
      // The process has ended, or its id now belongs to another user.
    }
  }
}

function askPs(selection: string[]): ProcessEntry[] {
  let output: string;
  try {
    output = execFileSync('ps', [...selection, '-o', 'pid=,ppid=,pgid=,stat=,lstart='], {
      encoding: 'utf8',
      env: { PATH: process.env.PATH, LC_ALL: 'C' },
      stdio: ['ignore', 'pipe', 'ignore'],
    });
  } catch {
    // That is how it says that nothing matches.
    return [];
  }
  return [...output.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+[^Z\s]\S*\s+(.+)$/gm)].map(
    ([, pid, parent, group, date]) => ({
      pid: Number(pid),
      parent: Number(parent),
      group: Number(group),
      started: Date.parse(date ?? ''),
    }),
  );
}
