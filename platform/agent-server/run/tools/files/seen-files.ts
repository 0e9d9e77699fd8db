import { statSync } from 'node:fs';

/** The oldest entries are forgotten, and such a file has to be read again. */
const MAX_ENTRIES = 5000;

/** Lines that were read completely, from 1 on. `next` is the first one after them, infinite at the end of the file. */
export interface ReadLines {
  first: number;
  next: number;
}

interface Entry {
  state: string;
  pages: ReadLines[];
}

const ALL_LINES: ReadLines = { first: 1, next: Number.POSITIVE_INFINITY };

/**
 * The state in which each session has last read or written a file. An agent that replaces a whole text without knowing it
 * would delete what the user has written there, what was added since the agent's reading, or the pages that it has not
 * read. After a restart of the server, every file counts as unknown.
 */
export class SeenFiles {
  private readonly entries = new Map<string, Entry>();

  /** The session knows the whole text of the file as it is now. */
  note(sessionID: string, path: string): void {
    this.reading(sessionID, path)(ALL_LINES);
  }

  /**
   * Call this before the content is read, because a change during the reading counts as unseen. The returned function
   * notes the lines that were read.
   */
  reading(sessionID: string, path: string): (lines: ReadLines) => void {
    const state = stateOf(path);
    return (lines) => {
      const key = keyOf(sessionID, path);
      const known = this.entries.get(key);
      const pages = known?.state === state ? known.pages : [];
      const others = pages.filter(({ first, next }) => first < lines.first || next > lines.next);
      this.entries.delete(key);
      this.entries.set(key, { state, pages: [...others, lines] });
      for (const oldest of this.entries.keys()) {
        if (this.entries.size <= MAX_ENTRIES) break;
        this.entries.delete(oldest);
      }
    };
  }

  /** Whether the session has read all pages of the file as it is now, in any order, or has written it. */
  knows(sessionID: string, path: string): boolean {
    const entry = this.entries.get(keyOf(sessionID, path));
    if (entry?.state !== stateOf(path)) return false;
    let next = 1;
    for (const page of entry.pages.toSorted((a, b) => a.first - b.first)) {
      if (page.first <= next) next = Math.max(next, page.next);
    }
    return next === ALL_LINES.next;
  }
}

const keyOf = (sessionID: string, path: string) => `${sessionID} ${path}`;

function stateOf(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats ? `${stats.size} ${stats.mtimeMs} ${stats.ino}` : 'none';
}
