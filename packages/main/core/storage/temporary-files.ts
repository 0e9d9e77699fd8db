import { createHash } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';

const HASH_DIGITS = 16;

/**
 * Files that the program needs only for a while, such as pasted pictures. They lie in the user's own data: in the
 * system's temporary folder, other users of the machine could read them, or create a folder with the same name first.
 */
export class TemporaryFiles {
  constructor(private readonly folder: string) {}

  /** Writes a new file and returns its path. Fails with EEXIST when the name is taken. */
  create(name: string, content: Uint8Array): string {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    const path = join(this.folder, name);
    try {
      writeFileSync(path, content, { flag: 'wx', mode: 0o600 });
    } catch (error) {
      // On a full disk, a part of the content may have been written.
      if (fieldsOf(error).code !== 'EEXIST') rmSync(path, { force: true });
      throw error;
    }
    return path;
  }

  /** Returns a file with this content, which is written only once. `extension` begins with its dot. */
  fileOf(content: Uint8Array, extension: string): string {
    const name = createHash('sha1').update(content).digest('hex').slice(0, HASH_DIGITS) + extension;
    try {
      return this.create(name, content);
    } catch (error) {
      if (fieldsOf(error).code !== 'EEXIST') throw error;
      return join(this.folder, name);
    }
  }

  /** Deletes a file that is no longer needed. Any file that is not one of these stays. */
  delete(path: string): void {
    if (dirname(path) === this.folder) rmSync(path, { force: true });
  }

  /** Deletes all of them. */
  clear(): void {
    try {
      rmSync(this.folder, { recursive: true, force: true });
    } catch {
      // Another program may hold a file. The next start tries again.
    }
  }
}
