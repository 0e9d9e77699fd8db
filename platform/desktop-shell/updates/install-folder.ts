import { spawn } from 'node:child_process';
import { constants, lstatSync, readlinkSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { access, mkdtemp, open, readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { fieldsOf } from '@velmor/shared/is-record';
import { VERSION_PATTERN } from './feed.ts';
import { UpdateFailure } from './update-failure.ts';

const PROGRAM = 'velmor';
const VERSIONS = 'versions';
const CURRENT = 'current';
const STAGING_PREFIX = '.incoming-';
/** The file system combines parallel flushes, which is much faster. One of Node's four file threads stays free. */
const PARALLEL_FLUSHES = 3;

/**
 * The folder that a packed archive unpacks to:
 *
 *     velmor -> current/velmor
 *     current -> versions/1.2.0
 *     versions/1.2.0/
 *
 * A version gets its name only when it is complete, and `current` is replaced by one rename. So the program can be
 * killed at any moment, and `velmor` still starts a whole version.
 */
export class InstallFolder {
  private readonly versions: string;

  private constructor(
    private readonly root: string,
    private readonly running: string,
  ) {
    this.versions = join(root, VERSIONS);
  }

  /** Null for a checkout. */
  static around(versionFolder: string): InstallFolder | null {
    const versions = dirname(versionFolder);
    const root = dirname(versions);
    const link = lstatSync(join(root, CURRENT), { throwIfNoEntry: false });
    const installed = basename(versions) === VERSIONS && link?.isSymbolicLink();
    return installed ? new InstallFolder(root, basename(versionFolder)) : null;
  }

  /** The version that the next start runs. */
  currentVersion(): string {
    return basename(readlinkSync(join(this.root, CURRENT)));
  }

  /**
   * Puts a version beside the running one, in place of earlier versions and of what a killed run has left.
   * @param fetchArchive Writes the verified archive to this path.
   */
  async add(version: string, fetchArchive: (path: string) => Promise<void>): Promise<void> {
    await this.removeUnused();
    const staging = await mkdtemp(join(this.versions, STAGING_PREFIX));
    try {
      const archive = join(staging, 'package.tar.gz');
      await fetchArchive(archive);
      const { unpackArchive } = await import('./unpack-archive.ts');
      await unpackArchive(archive, staging);
      const unpacked = join(staging, PROGRAM, VERSIONS, version);
      if (!(await holdsVersion(unpacked, version))) throw new UpdateFailure('wrongContent');
      await flushTree(unpacked);
      await rename(unpacked, join(this.versions, version));
      await flush(this.versions);
    } finally {
      await rm(staging, { recursive: true, force: true, maxRetries: 3 });
    }
  }

  /** Synchronous, because it runs while the process exits. */
  switchTo(version: string): void {
    const next = join(this.root, `${CURRENT}.next`);
    rmSync(next, { force: true });
    symlinkSync(join(VERSIONS, version), next);
    renameSync(next, join(this.root, CURRENT));
  }

  startCurrent(): void {
    spawn(join(this.root, CURRENT, PROGRAM), { detached: true, stdio: 'ignore' }).unref();
  }

  private async removeUnused(): Promise<void> {
    const used = [this.running, this.currentVersion()];
    for (const name of await readdir(this.versions)) {
      const ours = name.startsWith(STAGING_PREFIX) || VERSION_PATTERN.test(name);
      if (ours && !used.includes(name)) await rm(join(this.versions, name), { recursive: true, force: true });
    }
  }
}

/** The signature does not cover the system, so a package for another one passes it. */
async function holdsVersion(folder: string, wanted: string): Promise<boolean> {
  try {
    await access(join(folder, PROGRAM), constants.X_OK);
    const { version, target } = fieldsOf(JSON.parse(await readFile(join(folder, 'package.json'), 'utf8')));
    return version === wanted && target === `${process.platform}-${process.arch}`;
  } catch {
    return false;
  }
}

/** Else a power failure soon after the switch could leave `current` with empty files. */
async function flushTree(folder: string): Promise<void> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const stored = entries.filter((entry) => entry.isFile() || entry.isDirectory());
  const paths = [folder, ...stored.map(({ parentPath, name }) => join(parentPath, name))];
  const flushRest = async () => {
    for (let path = paths.pop(); path !== undefined; path = paths.pop()) await flush(path);
  };
  await Promise.all(Array.from({ length: PARALLEL_FLUSHES }, flushRest));
}

async function flush(path: string): Promise<void> {
  const handle = await open(path, 'r');
  await handle.sync().finally(() => handle.close());
}
