import { readFileSync, type Stats, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';

/** More than any text that the host reads from a project. The agent server has the same limit. */
const MAX_TEXT_BYTES = 8 * 1024 * 1024;

/** What stands at the path is a pipe, a device or a folder, or is too large to be read whole. */
export class UnsuitableFile extends Error {}

/**
 * Reads a file of a folder that others may have filled, such as a project or a folder above it. Every synchronous read
 * from there goes through here: one of a pipe or a device never ends, and the whole host waits for it.
 */
export function readRegularFile(path: string, maxBytes = MAX_TEXT_BYTES): Buffer {
  check(path, statSync(path), maxBytes);
  return readFileSync(path);
}

/** The same as text, without the byte order mark that some editors put in front and no parser accepts. */
export function readRegularText(path: string): string {
  return new TextDecoder().decode(readRegularFile(path));
}

/**
 * To be called before a file from such a folder is read or copied in the background: each read that never ends takes one
 * of the few threads that all file operations share.
 */
export async function requireRegularFile(path: string, maxBytes = Number.POSITIVE_INFINITY): Promise<void> {
  check(path, await stat(path), maxBytes);
}

/** Follows links. False for anything that cannot be examined, such as a missing file or a link loop. */
export function isRegularFile(path: string): Promise<boolean> {
  return stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );
}

function check(path: string, stats: Stats, maxBytes: number): void {
  if (!stats.isFile()) throw new UnsuitableFile(`${path} is not a regular file`);
  if (stats.size > maxBytes) throw new UnsuitableFile(`${path} is too large: more than ${maxBytes} bytes`);
}
