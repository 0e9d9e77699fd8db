import { randomUUID } from 'node:crypto';
import { open, readFile, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import type { BoardDocument } from '@velmor/shared/board-document';
import { fieldsOf } from '@velmor/shared/is-record';
import { makeFolder } from '@velmor/shared/make-folder';
import { formerContents, mustWriteInPlace, writeInPlace } from '@velmor/shared/write-in-place';
import { readRegularFile, requireRegularFile } from '../../core/local-files/regular-file.ts';
import { validateBoard } from './board-document.ts';
import { BoardServiceError, boardNotFound, VboardFormatError } from './board-errors.ts';

const MAX_NAME_BYTES = 255;
/** What a temporary name adds at most. */
const TEMPORARY_BYTES = 53;
/** What the name of a recovery copy adds: ".recovery-" and the time. */
const RECOVERY_BYTES = 34;
/** Pages get a board in one message, and the browser ends at one of about 100 MB. */
export const MAX_BOARD_BYTES = 100_000_000;

export function assertBoardPath(path: string): void {
  if (extname(path).toLowerCase() === '.vboard') return;
  throw new BoardServiceError('INVALID_VBOARD', 'board path must use the .vboard extension');
}

/** Without a lock, the board can seem invalid while a file that cannot be replaced is being written. */
export async function readBoardFile(path: string): Promise<BoardDocument> {
  assertBoardPath(path);
  let text = '';
  try {
    await requireRegularFile(path, MAX_BOARD_BYTES);
    text = await readFile(path, 'utf8');
    return validateBoard(JSON.parse(text));
  } catch (error) {
    if (error instanceof VboardFormatError) throw new BoardServiceError(error.code, error.message);
    if (error instanceof SyntaxError) {
      const former = findFormerContent(path, text);
      const advice = former ? `. Its content from before the interrupted change is in ${former}` : '';
      throw new BoardServiceError('INVALID_VBOARD', `invalid JSON in board: ${path}${advice}`);
    }
    if (fieldsOf(error).code === 'ENOENT') throw boardNotFound(path);
    throw error;
  }
}

/** After a crash during a change in place. The file then begins with the new text, which has the board's id. */
function findFormerContent(path: string, damaged: string): string | undefined {
  return formerContents(dirname(path)).find((copy) => {
    try {
      return damaged.includes(validateBoard(JSON.parse(readRegularFile(copy, MAX_BOARD_BYTES).toString())).boardId);
    } catch {
      // It belongs to a file of another kind, or is gone.
      return false;
    }
  });
}

/**
 * Readers see the old content or the new, unless the file must keep another owner or group.
 * A new file is for its owner alone, one that exists keeps its mode. The temporary name is unique, because several
 * processes write here.
 */
export async function writeFileAtomic(path: string, text: string): Promise<void> {
  const present = await stat(path).catch(() => undefined);
  if (present && mustWriteInPlace(path)) {
    writeInPlace(path, text);
    return;
  }
  const temporary = join(
    dirname(path),
    `.${shortened(basename(path), TEMPORARY_BYTES)}.${process.pid}.${randomUUID()}.tmp`,
  );
  makeFolder(dirname(path));
  const file = await open(temporary, 'wx', 0o600);
  try {
    try {
      await file.writeFile(text);
      // Some drives refuse even to set the mode that a file has.
      if (present?.isFile() && (await file.stat()).mode !== present.mode) await file.chmod(present.mode);
      await file.sync();
    } finally {
      await file.close();
    }
    await rename(temporary, path);
  } catch (error) {
    // The caller needs the reason why the write failed, not why the clean-up did.
    await rm(temporary).catch(() => {});
    throw error;
  }
}

export function recoveryPathOf(path: string, time = new Date()): string {
  return `${recoveryStemOf(path)}${time.toISOString().replace(/[:.]/g, '-')}${extname(path)}`;
}

export function isRecoveryPathOf(path: string, candidate: string): boolean {
  const stem = recoveryStemOf(path);
  return (
    candidate.startsWith(stem) &&
    /^[\dTZ-]+$/.test(candidate.slice(stem.length, candidate.length - extname(path).length))
  );
}

function recoveryStemOf(path: string): string {
  const ending = extname(path);
  const stem = shortened(basename(path, ending), RECOVERY_BYTES + Buffer.byteLength(ending));
  return join(dirname(path), `${stem}.recovery-`);
}

/** The name, cut so that the system accepts it with this many bytes more. */
export function shortened(name: string, addedBytes: number): string {
  const kept = Buffer.from(name).subarray(0, MAX_NAME_BYTES - addedBytes);
  // As a stream, so that a character that the limit cuts in two is left out.
  return new TextDecoder().decode(kept, { stream: true });
}
