import { lstatSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { AGENT_FOLDER } from '../../agent-config/files/agent-folder.ts';

/** A changed job is noticed within half a minute. */
const INTERVAL_MS = 20_000;

/**
 * Reports the workspaces whose job files have changed since the last look, whoever has changed them. It compares their
 * times: the system's own notification misses changes on network drives, and keeps a drive from being removed.
 */
export class JobFileWatch {
  private seen = new Map<string, string>();
  private timer: NodeJS.Timeout | undefined;
  private isStopped = false;

  constructor(
    private readonly workspaces: () => { id: string; path: string }[],
    private readonly onChange: (workspaceId: string) => void,
    private readonly intervalMs = INTERVAL_MS,
  ) {}

  start(): void {
    if (!this.isStopped) this.timer ??= setTimeout(() => void this.look(), this.intervalMs);
  }

  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  private async look(): Promise<void> {
    const before = this.seen;
    this.seen = new Map();
    // One after the other: a network drive without its server then blocks only one of the few threads for files.
    for (const { id, path } of this.workspaces()) {
      const state = await stateOfFiles(join(path, AGENT_FOLDER, 'scheduler', 'jobs'));
      if (this.isStopped) return;
      this.seen.set(id, state);
      if (state !== before.get(id)) this.onChange(id);
    }
    this.timer = undefined;
    this.start();
  }
}

/** Nothing for a folder that is missing or cannot be examined. */
async function stateOfFiles(folder: string): Promise<string> {
  try {
    const names = await readdir(folder);
    // Synchronous calls take a fraction of the processor time, and the drive has just answered.
    const files = names.map((name) => ({ name, found: lstatSync(join(folder, name), { throwIfNoEntry: false }) }));
    return files.map(({ name, found }) => `${name} ${found?.ctimeMs} ${found?.size}`).join('\n');
  } catch {
    return '';
  }
}
