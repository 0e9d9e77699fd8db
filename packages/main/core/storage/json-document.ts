import { existsSync, readFileSync } from 'node:fs';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../base/error-message.ts';
import type { Logger } from '../base/host-logger.ts';
import { replaceFile } from './atomic-write.ts';

export interface JsonDocumentOptions<Content> {
  /**
   * Turns the parsed text into the document, or gives null when it is none. `leaveOut` says that the document lacks a
   * part of the text, which is then copied aside like an unreadable one.
   */
  accept: (value: unknown, leaveOut: (part: string) => void) => Content | null;
  log: Logger;
  mode?: number;
}

/** A JSON file that is written atomically. An unreadable one is copied aside before it is replaced. */
export class JsonDocument<Content> {
  private unreadable = false;
  /** Where the last unreadable file was kept. */
  keptCopy: string | null = null;

  constructor(
    readonly path: string,
    private readonly options: JsonDocumentOptions<Content>,
  ) {}

  /** Gives null when there is no file or none that can be read. */
  read(): Content | null {
    const wasUnreadable = this.unreadable;
    this.unreadable = false;
    const complain = (reason: string) => {
      this.unreadable = true;
      if (!wasUnreadable) this.options.log.error(`[JsonDocument] Cannot read ${this.path}:`, reason);
    };
    try {
      // A user who repairs the file by hand may have an editor that adds a byte order mark.
      const text = readFileSync(this.path, 'utf8').replace(/^\uFEFF/, '');
      const content = this.options.accept(JSON.parse(text), complain);
      if (content !== null) return content;
      throw new Error('unexpected content');
    } catch (error) {
      if (!isMissing(error)) complain(reasonOf(error));
      return null;
    }
  }

  /** Throws when the file cannot be written. The old file then remains unchanged. */
  write(content: Content): void {
    if (this.unreadable && existsSync(this.path)) this.keepUnreadableFile();
    this.unreadable = false;
    const text = JSON.stringify(content, null, 2);
    // A write costs two fsync calls, and start-up saves several files unchanged.
    if (!this.holds(text)) replaceFile(this.path, text, this.options.mode);
  }

  private holds(text: string): boolean {
    try {
      return readFileSync(this.path, 'utf8') === text;
    } catch {
      return false;
    }
  }

  /** Keeps a copy, so that the user can still repair the file by hand. */
  private keepUnreadableFile(): void {
    const copy = `${this.path}.unreadable-${Date.now()}.bak`;
    replaceFile(copy, readFileSync(this.path), this.options.mode);
    this.keptCopy = copy;
    this.options.log.warn(`[JsonDocument] Kept the unreadable file as ${copy}`);
  }
}

/** For a file that is only a hint, a stamp or a cache: one that is missing or damaged has no fields. */
export function readFieldsOrNone(path: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(readFileSync(path, 'utf8')));
  } catch {
    return {};
  }
}

export function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}

/** The parser quotes the text that it stumbles over, and some of our files hold secrets. */
function reasonOf(error: unknown): string {
  return error instanceof SyntaxError ? 'not valid JSON' : messageOf(error);
}
