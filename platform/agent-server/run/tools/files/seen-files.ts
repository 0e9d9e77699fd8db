import { statSync } from 'node:fs';

/** Only the oldest entries are forgotten, and such a file may be replaced without being read again. */
const MAX_ENTRIES = 5000;

/**
 * The state in which each session has last read or written a file. The user may edit a file between the agent's reading
 * and its replacing the whole text, which would undo the user's edits.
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

  /** False for a file that the session has never seen. */
  hasChanged(sessionID: string, path: string): boolean {
    const seen = this.states.get(keyOf(sessionID, path));
    return seen !== undefined && seen !== stateOf(path);
  }
}

const keyOf = (sessionID: string, path: string) => `${sessionID} ${path}`;

function stateOf(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats ? `${stats.size} ${stats.mtimeMs} ${stats.ino}` : 'none';
}
