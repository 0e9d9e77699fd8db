import type { Database } from './database.ts';

/** Deletions often come in series. */
const DELAY_MS = 1000;
/** Moving this many pages takes some milliseconds. Requests are answered between two steps. */
const PAGES_PER_STEP = 250;
const PAUSE_MS = 20;
/** Rewriting a file blocks the server, for about a second with this much content. */
const MAX_REWRITE_BYTES = 128 * 1024 * 1024;
/** How long the rewriting waits when it finds the agent at work. */
const BUSY_DELAY_MS = 60_000;

/** Gives the space of deleted records back to the disk, and removes them from the write-ahead log. */
export class FreedSpace {
  private timer: NodeJS.Timeout | undefined;

  /** Begins soon, because the last process may have ended before it was done. */
  constructor(
    private readonly database: Database,
    private readonly isIdle: () => boolean,
  ) {
    this.releaseSoon();
  }

  releaseSoon(): void {
    this.schedule(DELAY_MS);
  }

  stop(): void {
    clearTimeout(this.timer);
  }

  private schedule(delayMs: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.release(), delayMs).unref();
  }

  private release(): void {
    try {
      const hasFreePages = this.setting('freelist_count') > 0;
      if (hasFreePages && this.setting('auto_vacuum') !== 0) {
        this.database.execute(`PRAGMA incremental_vacuum(${PAGES_PER_STEP})`);
        this.schedule(PAUSE_MS);
        return;
      }
      if (hasFreePages) this.rewriteOldFile();
      this.database.execute('PRAGMA wal_checkpoint(TRUNCATE)');
    } catch {
      // The disk may be full. The next deletion or start tries again.
    }
  }

  /**
   * Files of earlier versions cannot shrink until they are rewritten once. While one has too much content for that, its
   * free pages are only used again.
   */
  private rewriteOldFile(): void {
    const usedPages = this.setting('page_count') - this.setting('freelist_count');
    if (usedPages * this.setting('page_size') > MAX_REWRITE_BYTES) return;
    if (this.isIdle()) {
      // The copy that this makes would otherwise be a file in the system's temporary folder.
      this.database.execute('PRAGMA temp_store = MEMORY');
      this.database.execute('VACUUM');
    } else this.schedule(BUSY_DELAY_MS);
  }

  private setting(name: 'freelist_count' | 'auto_vacuum' | 'page_count' | 'page_size'): number {
    return Number(this.database.prepare(`PRAGMA ${name}`).get()?.[name] ?? 0);
  }
}
