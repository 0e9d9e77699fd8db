/*
 * Builds messages, message parts and artifacts from short drafts, filling in the ids and defaults
 * that a caller leaves out. message numbers its parts and ties them to SESSION_ID, and partsOf
 * returns such parts alone.
 */
import type { SessionArtifact } from '../../session/model/artifacts/session-artifact.ts';
import type { MessageInfo, MessagePart, SessionMessage, ToolState } from '../../session/model/runtime/message-model.ts';

/**
 * The conditional type handles each member of the union separately. A plain Omit on the union
 * would keep just the keys that the members share.
 */
type WithoutIds<Part> = Part extends unknown ? Omit<Part, 'id' | 'messageID' | 'sessionID'> : never;
export type PartDraft = WithoutIds<MessagePart>;

export const SESSION_ID = 'ses_1';

/** A string is a text part. The parts get the ids "<message id>.<index>". */
export function message(
  role: MessageInfo['role'],
  id: string,
  parts: (string | PartDraft)[],
  info: Partial<MessageInfo> = {},
): SessionMessage {
  // The part ids are set after the draft is spread, so a draft cannot replace them; info is spread
  // last and can replace the message's own.
  return {
    info: { id, role, sessionID: SESSION_ID, ...info },
    parts: parts.map((part, index) => ({
      ...(typeof part === 'string' ? { type: 'text' as const, text: part } : part),
      id: `${id}.${index}`,
      messageID: id,
      sessionID: SESSION_ID,
    })),
  };
}

export const partsOf = (...parts: (string | PartDraft)[]) => message('assistant', 'm', parts).parts;
export const reasoning = (text: string): PartDraft => ({ type: 'reasoning', text });
export const tool = (name: string, state: ToolState = {}): PartDraft => ({ type: 'tool', tool: name, state });
export const file = (url: string, mime?: string): PartDraft => ({ type: 'file', url, mime });

/** A presented document of the first round. */
export function artifact(path: string, fields: Partial<SessionArtifact> = {}): SessionArtifact {
  const origin = { kind: 'document', source: 'present-files', delivery: true, primary: false } as const;
  const content = { mime: '', size: 0, content: '', truncated: false, contentAvailable: false };
  const counts = { additions: 0, deletions: 0, roundNumber: 1, createdAt: 0, updatedAt: 0 };
  // The given fields come last, so a caller's values win over the defaults.
  return { path, ...origin, ...content, ...counts, ...fields };
}
