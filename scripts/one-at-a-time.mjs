// Keeps commands that run at the same time from doing the same work into the same files.
import { once } from 'node:events';
import { createServer } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

const RETRY_MS = 100;

/**
 * Does the work once no other process does work of this name. A process that is killed leaves nothing behind, because
 * the lock is a local address, which the system frees.
 * @template Result
 * @param {string} name @param {() => Result | Promise<Result>} work
 */
export async function oneAtATime(name, work) {
  const lock = createServer().unref();
  while (!(await takes(lock, name))) await pause(RETRY_MS);
  try {
    return await work();
  } finally {
    lock.close();
  }
}

/** @param {import('node:net').Server} lock @param {string} name */
async function takes(lock, name) {
  try {
    await once(lock.listen(process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`), 'listening');
    return true;
  } catch (error) {
    // A system without such addresses has no lock.
    return /** @type {NodeJS.ErrnoException} */ (error).code !== 'EADDRINUSE';
  }
}
