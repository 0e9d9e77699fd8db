import { mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

/** The browser of the last run needs a moment to write out its storage. One that takes longer than this hangs. */
const LEAVE_TIMEOUT_MS = 3000;
const LOOK_INTERVAL_MS = 10;
const MARKS_OF_A_RUN = ['SingletonLock', 'SingletonSocket', 'SingletonCookie', 'DevToolsActivePort'];

/**
 * Readies a profile folder for a new browser, with exactly these preferences. Only for the process that owns the
 * user's data: whatever still holds the profile then is left from an earlier run.
 */
export async function prepareProfile(folder: string, preferences: object): Promise<void> {
  await waitForLastBrowser(folder);
  for (const name of MARKS_OF_A_RUN) rmSync(join(folder, name), { force: true });
  const file = join(folder, 'Default', 'Preferences');
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(preferences));
}

/**
 * Gives the browser that runs on a profile another command line. This is what a second start of the browser does and
 * all that it does, after a third of a second. False where the browser keeps no socket for it.
 */
export function passCommandLine(folder: string, switches: string[]): Promise<boolean> {
  const path = linkTarget(join(folder, 'SingletonSocket'));
  if (path === null) return Promise.resolve(false);
  return new Promise((resolve) => {
    const socket = connect(path, () => socket.end(['START', folder, 'chromium', ...switches].join('\0')));
    socket.on('data', (answer) => resolve(answer.toString() === 'ACK'));
    socket.on('error', () => resolve(false));
    socket.on('close', () => resolve(false));
  });
}

/** The profile's lock is not enough: a browser whose host was killed during the start may not have created it yet. */
async function waitForLastBrowser(folder: string): Promise<void> {
  const deadline = Date.now() + LEAVE_TIMEOUT_MS;
  for (const processId of processIds()) {
    while (runsOnProfile(processId, folder)) {
      if (Date.now() > deadline) {
        kill(processId);
        break;
      }
      await pause(LOOK_INTERVAL_MS);
    }
  }
}

/** Empty on a system without "/proc". */
function processIds(): number[] {
  try {
    return readdirSync('/proc').map(Number).filter(Number.isInteger);
  } catch {
    return [];
  }
}

/** True only for the browser's main process. Its helper processes end with it. */
function runsOnProfile(processId: number, folder: string): boolean {
  try {
    // The browser rewrites its command line with spaces as separators.
    const commandLine = `${readFileSync(`/proc/${processId}/cmdline`, 'utf8').replaceAll('\0', ' ')} `;
    return commandLine.includes(` --user-data-dir=${folder} `) && !commandLine.includes(' --type=');
  } catch {
    return false;
  }
}

function kill(processId: number): void {
  try {
    process.kill(processId, 'SIGKILL');
  } catch {
    // The process has ended meanwhile.
  }
}

function linkTarget(path: string): string | null {
  try {
    return readlinkSync(path);
  } catch {
    return null;
  }
}
