/*
 * Converts untyped diff data from the server into bounded entries with paths relative to the root,
 * then wraps them in a synthetic message part. Bad fields fall back to empty or zero values, so
 * one of them does not spoil the list.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { relativeToRoot } from '../../../../shell/base/local-paths.ts';
import { firstText } from '../events/session-event.ts';
import type { MessageInfo, SessionDiffEntry, SessionDiffPart } from '../message-model.ts';

const MAX_DIFF_CHARACTERS = 65_536;

/** Reads the server's file changes. Those outside the root are left out. */
export function buildSessionDiffEntries(rawDiffs: unknown, root: string): SessionDiffEntry[] {
  if (!Array.isArray(rawDiffs)) return [];
  return rawDiffs.map(fieldsOf).flatMap((raw) => {
    const path = relativeToRoot(firstText(raw.file, raw.path) ?? '', root);
    // The root itself and an entry without a path end here too.
    if (!path) return [];
    const [patch = '', before = '', after = ''] = [raw.patch, raw.before, raw.after].map((each) => firstText(each));
    // Measured before the cut: a patch of 70,000 characters is stored as its first 65,536, and
    // both full texts are then blanked.
    const truncated = raw.more === true || [patch, before, after].some(({ length }) => length > MAX_DIFF_CHARACTERS);
    return {
      path,
      ...(typeof raw.patch === 'string' && { patch: patch.slice(0, MAX_DIFF_CHARACTERS) }),
      deleted: raw.deleted === true || raw.status === 'deleted' || raw.type === 'delete' || raw.after === null,
      additions: countOf(raw.additions),
      deletions: countOf(raw.deletions),
      before: truncated ? '' : before,
      after: truncated ? '' : after,
      truncated,
    };
  });
}

export function sessionDiffPart({ id, sessionID }: MessageInfo, diffs: SessionDiffEntry[]): SessionDiffPart {
  // Built from the message id alone, so a second diff for the same message gets the same part id.
  const head = { id: `${id}:session-diff`, messageID: id, sessionID };
  return { ...head, type: 'session-diff', synthetic: true, diffs, receivedAt: Date.now() };
}

function countOf(value: unknown): number {
  // NaN and Infinity are numbers to typeof, hence the second test.
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
