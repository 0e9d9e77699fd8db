import { statSync } from 'node:fs';
import type { RunScope } from '../../run-scope.ts';

type Turn = Pick<RunScope, 'store' | 'sessionID' | 'userMessageID'>;

/**
 * Notes that the session knows the file as it is now. The user may edit a file between the agent's reading and its replacing
 * the whole text, which would undo the user's edits. Days may lie between the two, and the session may have been forked, so
 * this is stored with the session.
 */
export function noteSeenFile({ store, sessionID, userMessageID }: Turn, path: string): void {
  store.recordSeenFile(sessionID, { userMessageID, file: path, state: stateOf(path) });
}

/** False for a file that the session has never seen. */
export function hasChangedSinceSeen({ store, sessionID }: Turn, path: string): boolean {
  const seen = store.seenFileState(sessionID, path);
  return seen !== undefined && seen !== stateOf(path);
}

/**
 * Whether only other sessions have worked with the file. All tasks without a project share one folder, where a new report
 * easily gets the name of an earlier one.
 */
export function isOfOtherSessions({ store, sessionID }: Turn, path: string): boolean {
  return store.seenFileState(sessionID, path) === undefined && store.isSeenFile(path);
}

function stateOf(path: string): string {
  const stats = statSync(path, { throwIfNoEntry: false });
  return stats ? `${stats.size} ${stats.mtimeMs} ${stats.ino}` : 'none';
}
