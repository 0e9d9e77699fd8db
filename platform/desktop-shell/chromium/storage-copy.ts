import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { APP_ORIGIN } from '../channel/page-server.ts';
import { reportFailure } from '../report-failure.ts';
import { type PageTarget, scriptValue } from './page-target.ts';

/** It is created with the database and stays as long as that. */
const DATABASE_LOCK = join('Default', 'Local Storage', 'leveldb', 'LOCK');
const COPY = 'local-storage-copy.json';
const INTERVAL_MS = 2000;

/**
 * When the browser has failed to write the pages' local storage several times, as on a full disk, it deletes the
 * database. The pages still see their data, but nothing more is stored until the browser ends. From then on, this keeps
 * a copy of the data in the profile, and the next start restores it.
 */
export class StorageCopy {
  private readonly file: string;
  private readonly pages = new Set<PageTarget>();
  private hasRestored = false;
  /** What identifies the database, once there is one. */
  private database: string | undefined;
  private copied = '';

  constructor(private readonly profileFolder: string) {
    this.file = join(profileFolder, COPY);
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
    if (this.database === database || !page) return;
    const temporary = `${this.file}.tmp`;
    try {
      const expression = `location.origin === '${APP_ORIGIN}' ? JSON.stringify(localStorage) : ''`;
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
      for (const [key, value] of Object.entries(${data})) localStorage.setItem(key, value);
    }`;
    page.session.send('Page.addScriptToEvaluateOnNewDocument', { source }).then(
      () => rmSync(this.file, { force: true }),
      (error) => reportFailure('The pages’ stored data could not be restored', error),
    );
  }
}
