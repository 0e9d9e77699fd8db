import { accessSync, constants, existsSync, rmSync } from 'node:fs';
import { requireFolder } from '../../../files/confinement.ts';
import { rewriteFile } from '../../../files/replace-file.ts';
import type { Place } from '../../permissions/places.ts';
import type { RunScope } from '../../run-scope.ts';
import type { ToolCall } from '../tool-call.ts';
import { isText, readPlainFile } from './file-content.ts';

/** Both versions of a changed file are kept for the diff. */
const MAX_EDITED_BYTES = 8 * 1024 * 1024;
const BYTE_ORDER_MARK = '\uFEFF';

/** Null means that there is no file. */
export interface Change {
  place: Place;
  before: string | null;
  after: string | null;
}

/**
 * The text of a file that is about to change, null when there is none. Await nothing between this and `applyChange`:
 * another session may be changing the same file.
 */
export function textBeforeChange(place: Place): string | null {
  if (!existsSync(place.real)) return null;
  const bytes = readPlainFile(place, MAX_EDITED_BYTES);
  // Decoded and written back, it would be ruined; and the diff could not give it back.
  if (!isText(bytes))
    throw new Error(
      `${place.path} is binary or not in UTF-8, and is left as it is. Change a GBK or UTF-16 file with a script that keeps its encoding`,
    );
  // Replacing a file would get past its write protection.
  accessSync(place.real, constants.W_OK);
  return bytes.toString();
}

export function applyChange(scope: RunScope, call: ToolCall, { place, before, after }: Change): void {
  scope.workspaces.requireFolder(scope.workspace.id);
  requireFolder(scope.folder.run);
  // A change of one place says nothing about the rest of the text.
  const isKnown = !before || scope.seenFiles.knows(scope.sessionID, place.real);
  if (after === null) rmSync(place.real);
  else rewriteFile(place.real, after);
  if (isKnown) scope.seenFiles.note(scope.sessionID, place.real);

  const file = place.path;
  for (const { sessionID, userMessageID } of scope.parent ? [scope, scope.parent] : [scope]) {
    scope.store.recordFileChange(sessionID, { userMessageID, file, before, after });
  }
  if (after !== null) call.publishAfterwards('file.edited', { file });
  const event = after === null ? 'unlink' : before === null ? 'add' : 'change';
  call.publishAfterwards('file.watcher.updated', { file, event });
}

/** Models never see carriage returns, so what they write gets the line ends of a file that has them throughout. */
export function withLineEndsOf(file: string, text: string): string {
  return file.includes('\r\n') && !/(?<!\r)\n/.test(file) ? text.replace(/\r?\n/g, '\r\n') : text;
}

/** Models don't see the byte order mark either. Excel shows Chinese in a CSV file correctly only if it has one. */
export function inFormatOf(file: string, text: string): string {
  const lacksMark = file.startsWith(BYTE_ORDER_MARK) && text !== '' && !text.startsWith(BYTE_ORDER_MARK);
  return (lacksMark ? BYTE_ORDER_MARK : '') + withLineEndsOf(file, text);
}
