import { statSync } from 'node:fs';

/** The oldest entries are forgotten, and such a file has to be read again. */
const MAX_ENTRIES = 5000;

/**
 * The state in which each session has last read or written a file. An agent that replaces a whole text without knowing it
 * would delete what the user has written there, or has added since the agent's reading. After a restart of the server,
 * every file counts as unknown.
 */
export class SeenFiles {
  private readonly states = new Map<string, string>();

  note(sessionID: string, path: string): void {
    const key = keyOf(sessionID, path);
    this.states.delete(key);
    this.states.set(key, stateOf(path));
    for (const oldest of this.states.keys()) {
      if (this.states.size <= MAX_ENTRIES) break;
      this.states.delete(oldest);
    }
  }

  /** Whether the session has read or written the file as it is now. */
  knows(sessionID: string, path: string): boolean {
    return this.states.get(keyOf(sessionID, path)) === stateOf(path);
  }
}

const keyOf = (sessionID: string, path: string) => `${sessionID} ${path}`;

function stateOf(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats ? `${stats.size} ${stats.mtimeMs} ${stats.ino}` : 'none';
}
