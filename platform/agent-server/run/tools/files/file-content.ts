/*
 * Checks and loads files for the tools, judging content by its bytes instead of its name. Stats
 * are examined before content is loaded, so a folder, a pipe or an oversized file is refused
 * without being read. Errors name the path of the place, while the disk is accessed by its real
 * path.
 */
import { isUtf8 } from 'node:buffer';
import { readFileSync, type Stats, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { MAX_IMAGE_BYTES } from '@velmor/shared/agent-server/prompt';
import { wayInside } from '../../../files/confinement.ts';
import type { Image } from '../../../store/session-records.ts';
import type { Place } from '../../permissions/places.ts';
import type { RunScope } from '../../run-scope.ts';

/** By their first bytes: a provider refuses the whole request for one picture that is not what its name says. */
const IMAGE_KINDS = [
  { mime: 'image/png', begins: /^\x89PNG\r\n/ },
  { mime: 'image/jpeg', begins: /^\xFF\xD8\xFF/ },
  { mime: 'image/gif', begins: /^GIF8[79]a/ },
  { mime: 'image/webp', begins: /^RIFF.{4}WEBP/s },
];

export function imageMimeOf(bytes: Buffer): string | undefined {
  // Latin-1 turns each byte into one character, so the patterns can match bytes. Twelve cover the
  // longest, WebP: RIFF, four bytes of any value, WEBP.
  const beginning = bytes.toString('latin1', 0, 12);
  return IMAGE_KINDS.find(({ begins }) => begins.test(beginning))?.mime;
}

export function imageOf(bytes: Buffer): Image | undefined {
  const mime = imageMimeOf(bytes);
  // The limit applies to the raw bytes; base64 makes them about a third longer.
  return mime && bytes.length <= MAX_IMAGE_BYTES ? { mime, base64: bytes.toString('base64') } : undefined;
}

export function seesImages({ endpoint }: RunScope): boolean {
  return endpoint.model.inputs.includes('image');
}

/**
 * A zero byte is valid UTF-8, so it needs its own check. An empty file counts as text.
 */
export function isText(bytes: Buffer): boolean {
  return !bytes.includes(0) && isUtf8(bytes);
}

/** Reading a pipe or a device would never end. */
export function statsOfPlainFile({ path, real }: Place): Stats {
  // Only a missing entry gives undefined; other failures, such as a circle of links, still throw.
  const stats = statSync(real, { throwIfNoEntry: false });
  if (!stats) throw new Error(`The file does not exist: ${path}`);
  if (stats.isDirectory()) throw new Error(`${path} is a folder; the list tool shows what is in it`);
  if (!stats.isFile()) throw new Error(`${path} is not a regular file`);
  return stats;
}

export function readPlainFile(place: Place, maxBytes: number): Buffer {
  const { size } = statsOfPlainFile(place);
  if (size > maxBytes) throw new Error(`${place.path} is too large for this: ${size} bytes, the limit is ${maxBytes}`);
  return readFileSync(place.real);
}

export async function firstBytesOf(path: string, count: number): Promise<Buffer> {
  const file = await open(path);
  // A file shorter than count fills only the start of the buffer, so the zeros behind it are cut
  // off. The handle is closed on failure too.
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(count) }).finally(() => file.close());
  return buffer.subarray(0, bytesRead);
}

/** Relative inside the run's folder, absolute elsewhere. */
export function shortPath({ folder }: RunScope, path: string): string {
  return wayInside(folder.run, path) ?? path;
}
