import { statSync, unlinkSync } from 'node:fs';
import { type FileHandle, open, unlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fieldsOf } from '@velmor/shared/is-record';
import { BoardServiceError, boardNotFound } from './board-errors.ts';
import { shortened } from './board-file.ts';

const LOCK_ENDING = '.lock';
const DEFAULT_WAIT_MS = 350;
const RETRY_STEP_MS = 25;
const RETRY_AFTER_MS = 300;
/** A lock of this age was left by a writer that crashed. */
const STALE_AFTER_MS = 15_000;

/** For people who look into the file. Only its modification time decides whether it is stale. */
interface BoardLockRecord {
  pid: number;
  createdAt: number;
}

/**
 * Runs the action while no other writer, in this process or another, changes the board. Creates no folder: an editor
 * goes on saving after its board's folder was renamed, and must not make the old one anew.
 */
export async function withBoardLock<Result>(
  path: string,
  action: () => Promise<Result>,
  waitMs = DEFAULT_WAIT_MS,
): Promise<Result> {
  const lockPath = join(dirname(path), `${shortened(basename(path), LOCK_ENDING.length)}${LOCK_ENDING}`);
  const lock = await acquire(lockPath, Date.now() + waitMs).catch((error) => {
    throw fieldsOf(error).code === 'ENOENT' ? boardNotFound(path) : error;
  });
  try {
    await lock.writeFile(JSON.stringify({ pid: process.pid, createdAt: Date.now() } satisfies BoardLockRecord));
    return await action();
  } finally {
    // The action's outcome stands either way, and a lock that stays behind goes stale.
    await lock.close().catch(() => {});
    await unlink(lockPath).catch(() => {});
  }
}

async function acquire(lockPath: string, deadline: number): Promise<FileHandle> {
  while (true) {
    try {
      return await open(lockPath, 'wx', 0o600);
    } catch (error) {
      if (fieldsOf(error).code !== 'EEXIST') throw error;
    }
    if (removeIfStale(lockPath)) continue;
    if (Date.now() > deadline) {
      throw new BoardServiceError('BOARD_BUSY', 'board is busy', { retryable: true, retryAfterMs: RETRY_AFTER_MS });
    }
    await sleep(RETRY_STEP_MS);
  }
}

/** Synchronous: with a pause between the two calls, a waiter could delete the lock that another has just taken. */
function removeIfStale(lockPath: string): boolean {
  try {
    if (Date.now() - statSync(lockPath).mtimeMs <= STALE_AFTER_MS) return false;
    unlinkSync(lockPath);
    return true;
  } catch {
    // The other writer has probably just released the lock. The next attempt will show it.
    return false;
  }
}
