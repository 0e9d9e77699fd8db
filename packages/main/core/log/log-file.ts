import { appendFileSync, createReadStream, createWriteStream, mkdirSync, renameSync, statSync } from 'node:fs';
import { readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import type { AppInfo } from '../base/app-info.ts';
import { serializeLogValue } from '../base/host-logger.ts';

/** One line of the log. */
export interface LogEntry {
  timestamp: string;
  level: string;
  category?: string;
  message?: string | null;
  source?: string;
  extra?: unknown;
  app?: AppInfo;
}

const KEPT_LEVELS = new Set(['error', 'warn', 'info']);
const OWN_FILE = /^velmor-\d{4}-\d{2}-\d{2}(\.\d+)?\.log(\.gz)?$/;

export interface LogFileLimits {
  maxBytes: number;
  maxFiles: number;
}

/**
 * The log folder: the newest lines always stand in "velmor-<date>.log", one JSON object a line. A full file is renamed
 * with a number, older files are compressed, and the oldest are deleted.
 */
export class LogFile {
  private name = '';
  private size = 0;
  private lastNumber = 0;
  private tidying = Promise.resolve();
  private closed = false;

  constructor(
    readonly folder: string,
    private readonly limits: LogFileLimits = { maxBytes: 10 * 1024 * 1024, maxFiles: 14 },
    private readonly now: () => Date = () => new Date(),
  ) {}

  /** Appends the entries at once, so that they survive a crash in the next moment. */
  write(...entries: LogEntry[]): void {
    const lines = entries.filter(({ level }) => KEPT_LEVELS.has(level)).map(lineOf);
    if (this.closed || lines.length === 0) return;
    try {
      this.chooseFile();
      const text = lines.join('');
      appendFileSync(join(this.folder, this.name), text);
      this.size += Buffer.byteLength(text);
    } catch {
      // The disk is full, or the folder is gone or cannot be created. The failure cannot be reported anywhere, and the
      // program must continue. The next write looks for the folder again.
      this.name = '';
    }
  }

  close(): void {
    this.closed = true;
  }

  /** Resolves when no file waits to be packed or deleted. */
  settled(): Promise<void> {
    return this.tidying;
  }

  private chooseFile(): void {
    const today = `velmor-${localDate(this.now())}.log`;
    if (this.name === today && this.size < this.limits.maxBytes) return;
    mkdirSync(this.folder, { recursive: true });
    const path = join(this.folder, today);
    const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    const isFull = size >= this.limits.maxBytes;
    if (isFull) renameSync(path, join(this.folder, `${today.slice(0, -'.log'.length)}.${this.nextNumber()}.log`));
    this.name = today;
    this.size = isFull ? 0 : size;
    this.tidying = this.tidying
      .then(() => this.tidy(today))
      .catch(() => {
        // Compression only saves space; the next rotation tries again.
      });
  }

  /** The time in milliseconds, so that names sort by age across all runs of the program. */
  private nextNumber(): number {
    this.lastNumber = Math.max(this.now().getTime(), this.lastNumber + 1);
    return this.lastNumber;
  }

  private async tidy(current: string): Promise<void> {
    const leftBehind = (await this.ownFiles()).filter((name) => name !== current && name.endsWith('.log'));
    for (const name of leftBehind) await pack(join(this.folder, name));
    const others = (await this.ownFiles()).filter((name) => name !== current);
    const surplus = others.slice(0, Math.max(0, others.length + 1 - this.limits.maxFiles));
    for (const name of surplus) await rm(join(this.folder, name), { force: true });
  }

  /** Sorted from the oldest to the newest. */
  private async ownFiles(): Promise<string[]> {
    const names = await readdir(this.folder);
    return names.filter((name) => OWN_FILE.test(name)).sort();
  }
}

/** Writes under a temporary name, because the program may exit before the archive is complete. */
async function pack(path: string): Promise<void> {
  const unfinished = `${path}.packing`;
  await pipeline(createReadStream(path), createGzip(), createWriteStream(unfinished));
  await rename(unfinished, `${path}.gz`);
  await rm(path);
}

function lineOf({ timestamp, level, category, message, source, extra, app }: LogEntry): string {
  const entry = {
    timestamp,
    level,
    category: category || undefined,
    message: message ?? undefined,
    source: source || undefined,
    extra,
    app,
  };
  try {
    return `${JSON.stringify(entry)}\n`;
  } catch {
    return `${JSON.stringify({ ...entry, extra: serializeLogValue(extra) })}\n`;
  }
}

export function localDate(time: Date): string {
  const two = (part: number) => String(part).padStart(2, '0');
  return `${String(time.getFullYear()).padStart(4, '0')}-${two(time.getMonth() + 1)}-${two(time.getDate())}`;
}
