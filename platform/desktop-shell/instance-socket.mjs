// How a later start reaches the program that runs already. Plain JavaScript on built-in modules alone, because `npm start`
// asks before it has installed or built anything.
import { closeSync, existsSync, openSync } from 'node:fs';
import { connect } from 'node:net';
import { isAbsolute, join } from 'node:path';

export const SOCKET_NAME = 'instance.sock';
/** The system cuts the path of a socket off a little beyond this. */
const MAX_SOCKET_PATH_BYTES = 100;
export const TAKEN = 'taken';
/** The answer of a process that is about to end. Its connection stays open until then. */
export const ENDING = 'ending';
/** If the first process is busy for longer, it reads the command line later. */
const ANSWER_TIMEOUT_MS = 5000;

/**
 * The folder that holds a folder for each program.
 * @param {string} home
 */
export function applicationDataFolder(home) {
  if (process.platform === 'darwin') return join(home, 'Library', 'Application Support');
  if (process.platform === 'win32') return process.env.APPDATA ?? join(home, 'AppData', 'Roaming');
  const chosen = process.env.XDG_CONFIG_HOME;
  // The XDG rules say that a relative path counts as none.
  return chosen && isAbsolute(chosen) ? chosen : join(home, '.config');
}

/**
 * The address on which the owner of an existing folder listens. It holds until `release`.
 * @param {string} folder
 * @returns {{ path: string, release(): void }}
 */
export function socketOf(folder) {
  if (process.platform === 'win32') return { path: join('\\\\?\\pipe', folder, SOCKET_NAME), release() {} };
  const path = join(folder, SOCKET_NAME);
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH_BYTES || process.platform !== 'linux') return { path, release() {} };
  const handle = openSync(folder, 'r');
  return { path: `/proc/self/fd/${handle}/${SOCKET_NAME}`, release: () => closeSync(handle) };
}

/**
 * False when no process listens, or when it has ended without taking the command line.
 * @param {string} path @param {string[]} argv
 * @returns {Promise<boolean>}
 */
export function handOver(path, argv) {
  return new Promise((resolve) => {
    const socket = connect(path, () => socket.end(argv.join('\0')));
    /** @param {boolean} taken */
    const end = (taken) => {
      socket.destroy();
      resolve(taken);
    };
    socket.setTimeout(ANSWER_TIMEOUT_MS, () => end(true));
    socket.on('data', (answer) => {
      if (answer.toString() === ENDING) socket.setTimeout(0);
      else end(true);
    });
    socket.on('error', () => end(false));
    socket.on('close', () => end(false));
  });
}

/**
 * Gives the command line to the program that uses this folder, which then shows its window. False when none runs.
 * @param {string} folder @param {string[]} argv
 */
export async function showRunningProgram(folder, argv) {
  if (!existsSync(folder)) return false;
  const { path, release } = socketOf(folder);
  try {
    return await handOver(path, argv);
  } finally {
    release();
  }
}
