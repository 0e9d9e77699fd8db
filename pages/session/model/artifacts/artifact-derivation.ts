/*
 * Derives the artifacts of a conversation from its messages, without touching the disk. Messages
 * are first grouped into turns, and each turn remembers its last valid presentation. A turn with a
 * presentation yields only the presented files, and one without yields the files its answers
 * changed, so the two exported functions never report the same turn. Both must get the same
 * `roundBase` and `root` for their rounds and paths to fit together.
 */
import { fieldsOf } from '@velmor/shared/is-record';
import { type MessagePart, type SessionMessage, type ToolPart, toolPartState } from '../runtime/message-model.ts';
import { classifyArtifactKind, mimeTypeOf } from './artifact-kinds.ts';
import { artifactDedupeKey, workspaceRelativePath } from './artifact-paths.ts';
import type { DerivedArtifact } from './session-artifact.ts';
import {
  extractAnnouncedPaths,
  type PresentFilesResult,
  parsePresentFilesResult,
  writeToolFilePath,
} from './tool-results.ts';

interface ArtifactTurn {
  /** The id of the user message that opened the turn. */
  turnID: string;
  roundNumber: number;
  assistants: SessionMessage[];
  /** The turn's last successful call of the present-files tool. */
  presentation?: { messageID: string; part: ToolPart; result: PresentFilesResult };
}

type FileChange = Pick<DerivedArtifact, 'path'> &
  Partial<Pick<DerivedArtifact, 'content' | 'truncated' | 'additions' | 'deletions' | 'contentAvailable'>>;

type Origin = Pick<DerivedArtifact, 'messageID' | 'partID' | 'turnID' | 'roundNumber'>;

/**
 * Spread first, so that known values replace these. A key that is present but undefined would
 * replace them too.
 */
const NO_CONTENT = { size: 0, content: '', truncated: false, contentAvailable: false, additions: 0, deletions: 0 };

/** The files that the agent handed to the user. */
export function presentedArtifacts(messages: readonly SessionMessage[], roundBase = 0, root = ''): DerivedArtifact[] {
  return groupMessagesIntoTurns(messages, roundBase).flatMap(({ turnID, roundNumber, presentation }) => {
    if (!presentation) return [];
    const { messageID, part, result } = presentation;
    // The first file is the primary one, because the parser refuses a result that names another.
    return result.files.map((file, presentationIndex) => {
      const path = workspaceRelativePath(file, root);
      return {
        ...NO_CONTENT,
        path,
        kind: classifyArtifactKind(path),
        mime: mimeTypeOf(path),
        source: 'present-files',
        delivery: true,
        primary: presentationIndex === 0,
        messageID,
        partID: part.id,
        turnID,
        roundNumber,
        presentationID: part.callID || part.id,
        presentationIndex,
      };
    });
  });
}

/** The files that were written in turns that presented none. Within a turn, the last change of a file counts. */
export function fileChangeArtifacts(messages: readonly SessionMessage[], roundBase = 0, root = ''): DerivedArtifact[] {
  return groupMessagesIntoTurns(messages, roundBase).flatMap(({ turnID, roundNumber, assistants, presentation }) => {
    if (presentation) return [];
    // Keyed by a normalized path, so "/work/a.ts" and "./a.ts" share an entry under the root
    // "/work". A later change replaces the value, but a Map keeps the key's first position.
    const byPath = new Map<string, DerivedArtifact>();
    for (const { info, parts } of assistants) {
      for (const part of parts) {
        const origin = { messageID: info.id, partID: part.id, turnID, roundNumber };
        for (const change of fileChangesOf(part, root)) {
          byPath.set(artifactDedupeKey(change.path, root), fallbackArtifact(change, origin));
        }
      }
    }
    return [...byPath.values()];
  });
}

/** Rounds count from `roundBase` + 1. An answer whose user message is not in the list opens a turn of its own. */
function groupMessagesIntoTurns(messages: readonly SessionMessage[], roundBase: number): ArtifactTurn[] {
  const turns = new Map<string, ArtifactTurn>();
  const turnOf = (turnID: string) => {
    // The size is read before the new turn is added: with a `roundBase` of 10 and two turns so
    // far, the next is round 13. Setting a known turn again changes neither its number nor its
    // place.
    const turn = turns.get(turnID) ?? { turnID, roundNumber: roundBase + turns.size + 1, assistants: [] };
    turns.set(turnID, turn);
    return turn;
  };

  let lastUserId = '';
  for (const message of messages) {
    const { id, role, parentID = '' } = message.info;
    if (role === 'user') lastUserId = turnOf(id).turnID;
    if (role !== 'assistant') continue;
    // An answer joins its parent's turn even if a newer user message came in between. With an
    // unknown parent it joins the latest user message, and before any user message it opens a turn
    // under its parent's id or, lacking that, its own.
    const turn = turnOf(turns.has(parentID) ? parentID : lastUserId || parentID || id);
    turn.assistants.push(message);
    for (const part of message.parts.filter((each) => each.type === 'tool')) {
      const result = parsePresentFilesResult(part);
      // Later calls overwrite earlier ones across all answers of the turn. A call that cannot be
      // read leaves the earlier presentation in place.
      if (result) turn.presentation = { messageID: id, part, result };
    }
  }
  return [...turns.values()];
}

function fileChangesOf(part: MessagePart, root: string): FileChange[] {
  if (part.type === 'session-diff') {
    // A truncated text is still passed on, but marked as not available, so it is not taken for the
    // whole file.
    return part.diffs.flatMap(({ deleted, path, after, truncated, additions, deletions }) =>
      deleted ? [] : { path, content: after, truncated, additions, deletions, contentAvailable: !truncated },
    );
  }
  // A call that failed or still runs does not count as a change.
  if (part.type !== 'tool' || toolPartState(part) !== 'done') return [];
  const written = writeToolFilePath(part);
  // Tools without a known target file, such as a shell, are searched for paths that their output
  // announces. Only the path is known then.
  if (!written) return extractAnnouncedPaths(part).map((path) => ({ path: workspaceRelativePath(path, root) }));
  const path = workspaceRelativePath(written, root);
  const { content } = fieldsOf(part.state?.input);
  // Without text, the key is left out so that the defaults of NO_CONTENT stay. An empty string is
  // real content: the file was written empty.
  return [typeof content === 'string' ? { path, content, contentAvailable: true } : { path }];
}

function fallbackArtifact(change: FileChange, origin: Origin): DerivedArtifact {
  return {
    ...NO_CONTENT,
    ...change,
    ...origin,
    kind: classifyArtifactKind(change.path, change.content),
    mime: mimeTypeOf(change.path),
    source: 'file-change-fallback',
    delivery: false,
    primary: false,
  };
}
