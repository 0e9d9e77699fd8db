import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { homedir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { reportFailure } from '../report-failure.ts';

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

/** Ends a profile's browser and deletes the profile with its caches. Blocks: only for the last moment of the process. */
export function deleteProfile(folder: string): void {
  const deadline = Date.now() + LEAVE_TIMEOUT_MS;
  const clock = new Int32Array(new SharedArrayBuffer(4));
  for (const processId of processIds()) {
    // A browser that is only asked to end first writes out its storage.
    while (commandLineOn(folder, processId) && Date.now() < deadline) {
      kill(processId);
      Atomics.wait(clock, 0, 0, LOOK_INTERVAL_MS);
    }
  }
  for (const path of [folder, cacheFolderOf(folder)]) {
    try {
      rmSync(path, { recursive: true, force: true, maxRetries: 3 });
    } catch (error) {
      reportFailure(`"${path}" could not be deleted`, error);
    }
  }
}

/**
 * Empties the page cache of the windows' browser once. The agent server's answers used to be stored there, and those of
 * deleted conversations stayed.
 */
export function dropStoredAnswers(folder: string): void {
  const mark = join(folder, 'no-answers-in-cache');
  if (existsSync(mark)) return;
  try {
    rmSync(join(cacheFolderOf(folder), 'Default', 'Cache'), { recursive: true, force: true });
    writeFileSync(mark, '');
  } catch (error) {
    // No reason not to start. The next start tries again.
    reportFailure("The windows' page cache could not be emptied", error);
  }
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
export async function waitForLastBrowser(folder: string): Promise<void> {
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
  return commandLineOn(folder, processId)?.includes(' --type=') === false;
}

/** The command line of a process, if it is the profile's browser or one of its helper processes. */
function commandLineOn(folder: string, processId: number): string | null {
  try {
    // The browser rewrites its command line with spaces as separators.
    const commandLine = `${readFileSync(`/proc/${processId}/cmdline`, 'utf8').replaceAll('\0', ' ')} `;
    return commandLine.includes(` --user-data-dir=${folder} `) ? commandLine : null;
  } catch {
    return null;
  }
}

/** On Linux, the caches of a profile below the folder for configurations lie below the one for caches. */
function cacheFolderOf(profileFolder: string): string {
  const { XDG_CONFIG_HOME, XDG_CACHE_HOME } = process.env;
  const way = relative(XDG_CONFIG_HOME || join(homedir(), '.config'), profileFolder);
  if (process.platform !== 'linux' || way.startsWith('..')) return profileFolder;
  return join(XDG_CACHE_HOME || join(homedir(), '.cache'), way);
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
