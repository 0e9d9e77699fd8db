import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { APP_ORIGIN, EMPTY_DOCUMENT } from '../channel/page-server.ts';
import { reportFailure } from '../report-failure.ts';
import { type PageTarget, scriptValue } from './page-target.ts';
import { waitForLastBrowser } from './profile.ts';

const DATABASE = join('Default', 'Local Storage', 'leveldb');
/** It is created with the database and stays as long as that. */
const DATABASE_LOCK = join(DATABASE, 'LOCK');
const COPY = 'local-storage-copy.json';
const INTERVAL_MS = 2000;
const MEMORY = '/dev/shm';
/** A starting browser writes some megabytes, and so does the rest of the program. */
const ENOUGH_BYTES = 64 * 1024 * 1024;

/**
 * Gives the folder for the browser's profile in this run. A browser that finds the disk full when it opens the pages'
 * local storage deletes it at once. With little room left, it therefore gets a profile in memory with a copy of the
 * database. This one stays until a start finds room again, and then takes the place of the one on the disk.
 */
export async function profileForRun(lastingProfile: string): Promise<string> {
  const inMemory = profileInMemory(lastingProfile);
  try {
    const isFull = !hasRoom(dirname(lastingProfile));
    if (isOwnFolder(inMemory)) {
      await waitForLastBrowser(inMemory);
      // The database in memory is newer.
      rmSync(join(lastingProfile, COPY), { force: true });
      if (!isFull) {
        copyDatabase(inMemory, lastingProfile);
        rmSync(inMemory, { recursive: true });
      }
    } else if (isFull && hasRoom(MEMORY)) {
      await waitForLastBrowser(lastingProfile);
      mkdirSync(lastingProfile, { recursive: true, mode: 0o700 });
      const unfinished = `${inMemory}-new`;
      rmSync(unfinished, { recursive: true, force: true });
      mkdirSync(unfinished, { mode: 0o700 });
      copyDatabase(lastingProfile, unfinished);
      renameSync(unfinished, inMemory);
    }
  } catch (error) {
    reportFailure('The pages’ stored data could not be moved between disk and memory', error);
  }
  return isOwnFolder(inMemory) ? inMemory : lastingProfile;
}

export function profileInMemory(lastingProfile: string): string {
  const id = createHash('sha256').update(lastingProfile).digest('hex').slice(0, 16);
  return join(MEMORY, `velmor-${id}-${basename(lastingProfile)}`);
}

function copyDatabase(fromProfile: string, toProfile: string): void {
  const [from, to] = [join(fromProfile, DATABASE), join(toProfile, DATABASE)];
  if (!existsSync(from)) return;
  rmSync(`${to}-new`, { recursive: true, force: true });
  cpSync(from, `${to}-new`, { recursive: true });
  rmSync(to, { recursive: true, force: true });
  renameSync(`${to}-new`, to);
}

/**
 * When the browser has failed to write the pages' local storage several times, as on a full disk, it deletes the
 * database. The pages still see their data, but nothing more is stored until the browser ends. From then on, this keeps
 * a copy of the data in the profile on the disk, and the next start restores it. While the profile is in memory, it does
 * the same, because a restart of the machine deletes that one.
 */
export class StorageCopy {
  private readonly file: string;
  private readonly pages = new Set<PageTarget>();
  private hasRestored = false;
  /** What identifies the database, once there is one. */
  private database: string | undefined;
  private copied = '';

  constructor(
    private readonly profileFolder: string,
    private readonly lastingProfile: string,
  ) {
    this.file = join(lastingProfile, COPY);
  }

  /** Takes every window's page before it loads a document. The first one gets the data of an earlier copy. */
  add(page: PageTarget): void {
    this.pages.add(page);
    page.session.onEnd(() => this.pages.delete(page));
    if (!this.hasRestored) this.restore(page);
    this.hasRestored = true;
  }

  /** Returns a function that ends it. */
  start(): () => void {
    this.database = this.databaseNow();
    const timer = setInterval(() => void this.check(), INTERVAL_MS).unref();
    return () => clearInterval(timer);
  }

  private async check(): Promise<void> {
    const database = this.databaseNow();
    this.database ??= database;
    const [page] = this.pages;
    if ((this.database === database && !this.isInMemory) || !page) return;
    const temporary = `${this.file}.tmp`;
    try {
      // The first document loads before an earlier copy is restored.
      const isReady = `location.origin === '${APP_ORIGIN}' && location.href !== '${EMPTY_DOCUMENT}'`;
      const expression = `${isReady} ? JSON.stringify(localStorage) : ''`;
      const data = String(scriptValue(await page.session.send('Runtime.evaluate', { expression })));
      if (data === '' || data === this.copied) return;
      writeFileSync(temporary, data, { mode: 0o600 });
      renameSync(temporary, this.file);
      this.copied = data;
    } catch {
      // The disk is still full, or the page is being closed. The next check tries again.
      rmSync(temporary, { force: true });
    }
  }

  private get isInMemory(): boolean {
    return this.profileFolder !== this.lastingProfile;
  }

  private databaseNow(): string | undefined {
    try {
      const { ino, mtimeMs } = statSync(join(this.profileFolder, DATABASE_LOCK));
      return `${ino} ${mtimeMs}`;
    } catch {
      return undefined;
    }
  }

  private restore(page: PageTarget): void {
    let data: string;
    try {
      data = readFileSync(this.file, 'utf8');
    } catch {
      return;
    }
    // The session storage lasts as long as the window: a reload must not bring back what was deleted since.
    const source = `if (location.origin === '${APP_ORIGIN}' && !sessionStorage.getItem('${COPY}')) {
      sessionStorage.setItem('${COPY}', 'restored');
      localStorage.clear();
      for (const [key, value] of Object.entries(${data})) localStorage.setItem(key, value);
    }`;
    page.session.send('Page.addScriptToEvaluateOnNewDocument', { source }).then(
      // What is in memory must be on the disk too, and there may be no room for another copy.
      () => this.isInMemory || rmSync(this.file, { force: true }),
      (error) => reportFailure('The pages’ stored data could not be restored', error),
    );
  }
}

/** In `MEMORY`, every user of the machine can make folders. */
function isOwnFolder(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false });
  return found?.isDirectory() === true && found.uid === process.getuid?.();
}

function hasRoom(folder: string): boolean {
  const { bavail, bsize } = statfsSync(folder);
  return bavail * bsize > ENOUGH_BYTES;
}
