import { randomInt } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { until } from '../../shared/testing/until.ts';

/** A user's home folder for one test. Its name contains a blank on purpose, because real paths do. */
export class TestHome {
  readonly folder = realpathSync(mkdtempSync(join(tmpdir(), 'velmor home-')));
  readonly userData = join(this.folder, '.config', 'Velmor');
  readonly defaultWorkspace = join(this.folder, 'velmor-workspaces', 'defaultTask');
  /** Parallel programs must not take each other's port during a restart. This range lies below the ephemeral ports. */
  private readonly agentPort = randomInt(20_000, 32_000);

  /** The environment of this user's programs: the machine's settings, but no folder, display or bus of another user. */
  environment(): NodeJS.ProcessEnv {
    const inherited = Object.entries(process.env).filter(
      ([name]) => !/^(XDG_|DISPLAY$|WAYLAND_DISPLAY$|DBUS_|NODE_ENV$|VELMOR_(?!CHROMIUM))/.test(name),
    );
    return { ...Object.fromEntries(inherited), HOME: this.folder, VELMOR_AGENT_PORT: String(this.agentPort) };
  }

  /** Makes a folder in the home. */
  makeFolder(...names: string[]): string {
    const path = join(this.folder, ...names);
    mkdirSync(path, { recursive: true });
    return path;
  }

  /** Everything that the host has written to its log so far. */
  log(): string {
    const folder = join(this.userData, 'logs');
    if (!existsSync(folder)) return '';
    const files = readdirSync(folder).filter((name) => name.endsWith('.log'));
    return files.map((name) => readFileSync(join(folder, name), 'utf8')).join('');
  }

  /**
   * Waits until the host has registered the workspaces with its newest agent server. Until then it may repair or replace
   * their configuration.
   */
  async registrationDone(): Promise<void> {
    await until('the registration of the workspaces', () => {
      const log = this.log();
      return log.lastIndexOf('Workspace registration complete') > log.lastIndexOf('[HaldenService] Starting:');
    });
  }

  /** The files of the home folder that contain a text unencrypted, in either encoding that a browser stores. */
  filesHolding(text: string): string[] {
    const forms = [Buffer.from(text), Buffer.from(text, 'utf16le')];
    return readdirSync(this.folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
      .filter((path) => {
        const content = contentOf(path);
        return forms.some((form) => content.includes(form));
      });
  }

  /** The running processes that were started for this user, whatever their parent is now. */
  processes(): { pid: number; command: string }[] {
    return readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .map((pid) => ({ pid: Number(pid), command: contentOf(`/proc/${pid}/cmdline`).toString().replaceAll('\0', ' ') }))
      .filter(
        ({ pid, command }) => command.includes(this.folder) || contentOf(`/proc/${pid}/environ`).includes(this.folder),
      );
  }

  /** The ids of this user's agent servers. */
  servers(): number[] {
    const pids = this.processes()
      .filter(({ command }) => command.includes('/resouces/halden-server'))
      .map(({ pid }) => pid);
    // A program that a server starts has the server's command line until it runs its own.
    return pids.filter((pid) => !pids.includes(parentOf(pid)));
  }

  /** The server that the host has recorded for its next start. */
  recordedServer(): number | undefined {
    const file = contentOf(join(this.userData, 'sidecar-pids.json'));
    return file.length > 0 ? JSON.parse(file.toString()).records['halden-server']?.pid : undefined;
  }

  /** Ends all processes of this user and deletes the home folder. */
  async remove(): Promise<void> {
    await until('the processes of the home to end', () => {
      const left = this.processes();
      for (const { pid } of left) kill(pid);
      return left.length === 0;
    });
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

function parentOf(pid: number): number {
  // The name of the program, in brackets, may contain blanks.
  return Number(contentOf(`/proc/${pid}/stat`).toString().split(') ').at(-1)?.split(' ')[1]);
}

/** The content of a file; empty if it no longer exists, because processes and files may disappear while we read. */
export function contentOf(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch {
    return Buffer.alloc(0);
  }
}

/** Kills a process that may have ended by itself meanwhile. */
export function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // Gone already.
  }
}
