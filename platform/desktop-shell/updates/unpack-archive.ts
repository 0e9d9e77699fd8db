import { createReadStream } from 'node:fs';
import { isAbsolute } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { type ReadEntry, Unpack } from 'tar';
import { UpdateFailure } from './update-failure.ts';

const ALLOWED_TYPES = new Set(['File', 'Directory', 'SymbolicLink', 'Link']);

/** Unpacks a ".tar.gz" into an existing folder. After a failure the folder may hold a part of it. */
export async function unpackArchive(archive: string, folder: string): Promise<void> {
  let unsafe = false;
  const unpack = new Unpack({
    cwd: folder,
    strict: true,
    preserveOwner: false,
    filter: (_, entry) => {
      // The type is different only while an archive is packed.
      unsafe ||= !isSafe(entry as ReadEntry);
      return !unsafe;
    },
  });
  // The library would inflate on the main thread, and a whole chunk at once however large it becomes.
  await pipeline(createReadStream(archive), createGunzip(), unpack);
  if (unsafe) throw new UpdateFailure('unsafeArchive');
}

/** A link may only point to a path below its own folder, so that a chain of links cannot leave the archive either. */
function isSafe({ type, path, linkpath = '' }: ReadEntry): boolean {
  const staysInside = (each: string) => !isAbsolute(each) && !each.split('/').includes('..');
  return ALLOWED_TYPES.has(type) && staysInside(path) && staysInside(linkpath);
}
