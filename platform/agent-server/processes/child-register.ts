import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerLog } from '../log/server-log.ts';
import type { ChildProcesses } from './child-processes.ts';
import { findProcess, listProcesses, type ProcessEntry, processClock, signalTree } from './process-table.ts';

/** While it has children, a server notes this often that it is still there. */
const SIGN_OF_LIFE_MS = 10_000;

type Identity = Pick<ProcessEntry, 'pid' | 'started'>;

/** The file of one server process. */
interface Register {
  epoch: string;
  owner: Identity;
  written: number;
  children: Identity[];
}

/** Keeps the list of running children in a file, which exists only while there are any. */
export class ChildRegister implements ChildProcesses {
  private readonly children = new Set<Identity>();
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly folder: string,
    private readonly log: ServerLog,
  ) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }

  remember(pid: number): () => void {
    const child = identityOf(pid);
    this.children.add(child);
    this.save();
    return () => {
      if (this.children.delete(child)) this.save();
    };
  }

  /** Ends what killed servers left running, and answers how many programs that were. */
  endOrphans(): number {
    const names = readdirSync(this.folder);
    if (names.length === 0) return 0;
    const processes = listProcesses();
    let ended = 0;
    for (const name of names) {
      const path = join(this.folder, name);
      const register = readRegister(path);
      if (register?.epoch === processClock().epoch) {
        if (processes.some((entry) => isSame(entry, register.owner))) continue;
        const orphans = register.children.filter((child) => stillRuns(child, register, processes));
        for (const { pid } of orphans) signalTree(pid, 'SIGKILL', processes);
        ended += orphans.length;
      }
      rmSync(path, { force: true });
    }
    return ended;
  }

  /** The last word before the exit: kills whatever is still remembered. */
  endAll(): void {
    if (this.children.size === 0) return;
    const processes = listProcesses();
    const register = this.current();
    for (const child of register.children) {
      if (stillRuns(child, register, processes)) signalTree(child.pid, 'SIGKILL', processes);
    }
    this.children.clear();
    this.save();
  }

  private current(): Register {
    const { epoch, now } = processClock();
    return { epoch, owner: identityOf(process.pid), written: now, children: [...this.children] };
  }

  private save(): void {
    clearTimeout(this.timer);
    const path = join(this.folder, `${process.pid}.json`);
    try {
      if (this.children.size === 0) {
        rmSync(path, { force: true });
        return;
      }
      this.timer = setTimeout(() => this.save(), SIGN_OF_LIFE_MS).unref();
      // No wait for the disk: a power cut ends the children too.
      writeFileSync(`${path}.tmp`, JSON.stringify(this.current()));
      renameSync(`${path}.tmp`, path);
    } catch (error) {
      // On a full disk the command that frees space must still run.
      this.log.warn('processes', `The list of running programs could not be written: ${error}`);
    }
  }
}

/** Remember the program even if it has already ended, because it may have left others in its group. */
function identityOf(pid: number): Identity {
  return { pid, started: findProcess(pid)?.started ?? processClock().now };
}

function isSame(one: Identity, other: Identity): boolean {
  return one.pid === other.pid && one.started === other.started;
}

/** Whether the process group with a child's id is still the child's. The system may have given the id to another. */
function stillRuns(child: Identity, register: Register, processes: readonly ProcessEntry[]): boolean {
  const leader = processes.find(({ pid }) => pid === child.pid);
  if (leader) return isSame(leader, child);
  // An id is not given out again while its group has members, so one from the server's lifetime vouches for the rest.
  return processes.some(({ group, started }) => group === child.pid && started <= register.written + SIGN_OF_LIFE_MS);
}

function readRegister(path: string): Register | undefined {
  try {
    // Only this code writes these files.
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    // Half written when the power went: its processes went with it.
    return undefined;
  }
}
