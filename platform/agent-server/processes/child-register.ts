import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ServerLog } from '../log/server-log.ts';
import type { ChildProcesses } from './child-processes.ts';
import {
  findProcess,
  hasMembers,
  listProcesses,
  type ProcessEntry,
  processClock,
  signalTree,
} from './process-table.ts';

/** While it has children, a server notes this often that it is still there. */
const SIGN_OF_LIFE_MS = 10_000;
const INHERITED_CHECK_MS = 1000;

type Identity = Pick<ProcessEntry, 'pid' | 'started'>;

/** The file of one server process. */
interface Register {
  epoch: string;
  owner: Identity;
  written: number;
  children: Identity[];
  /** The host whose next server gets these children. Without it, they are to be ended. */
  leftTo?: Identity;
}

/** Keeps the list of running children in a file, which exists only while there are any. */
export class ChildRegister implements ChildProcesses {
  private readonly children = new Set<Identity>();
  /** The children that may outlive a restart. */
  private readonly outliving = new Map<number, () => void>();
  private timer: NodeJS.Timeout | undefined;
  private leftTo: Identity | undefined;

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
    return () => this.forget(child);
  }

  mayOutlive(pid: number, letGo: () => void): void {
    this.outliving.set(pid, letGo);
  }

  /** Call when the host restarts the server: the exit then spares the children that may outlive it. */
  prepareRestart(): void {
    this.leftTo = identityOf(process.ppid);
  }

  /**
   * Ends what killed servers left running, and answers how many programs that were. Those that a server of the same host
   * has spared at a restart are remembered instead.
   */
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
        if (register.leftTo && isSame(register.leftTo, identityOf(process.ppid))) {
          for (const child of orphans) this.inherit(child);
        } else {
          for (const { pid } of orphans) signalTree(pid, 'SIGKILL', processes);
          ended += orphans.length;
        }
      }
      rmSync(path, { force: true });
    }
    return ended;
  }

  /** The last word before the exit: kills whatever is still remembered, except what a restart spares. */
  endAll(): void {
    if (this.children.size === 0) return;
    const processes = listProcesses();
    const register = this.current();
    for (const child of register.children) {
      const letGo = this.leftTo && this.outliving.get(child.pid);
      if (letGo) {
        letGo();
        continue;
      }
      if (stillRuns(child, register, processes)) signalTree(child.pid, 'SIGKILL', processes);
      this.children.delete(child);
    }
    this.save(this.leftTo);
  }

  private inherit(child: Identity): void {
    this.children.add(child);
    this.mayOutlive(child.pid, () => undefined);
    const timer = setInterval(() => {
      if (hasMembers(child.pid)) return;
      clearInterval(timer);
      this.forget(child);
    }, INHERITED_CHECK_MS).unref();
  }

  private forget(child: Identity): void {
    if (!this.children.delete(child)) return;
    this.outliving.delete(child.pid);
    this.save();
  }

  private current(): Register {
    const { epoch, now } = processClock();
    return { epoch, owner: identityOf(process.pid), written: now, children: [...this.children] };
  }

  private save(leftTo?: Identity): void {
    clearTimeout(this.timer);
    const path = join(this.folder, `${process.pid}.json`);
    try {
      if (this.children.size === 0) {
        rmSync(path, { force: true });
        return;
      }
      this.timer = setTimeout(() => this.save(), SIGN_OF_LIFE_MS).unref();
      // No wait for the disk: a power cut ends the children too.
      writeFileSync(`${path}.tmp`, JSON.stringify({ ...this.current(), leftTo }));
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
