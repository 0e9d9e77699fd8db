import { createStore } from 'zustand/vanilla';
import { normalizeArtifactPath } from './artifact-paths.ts';
import { rememberRename } from './renamed-artifacts.ts';
import {
  type ArtifactSource,
  comparePresentationIndex,
  type DerivedArtifact,
  type SessionArtifact,
} from './session-artifact.ts';

type BySession = Readonly<Record<string, readonly SessionArtifact[] | undefined>>;

interface ArtifactState {
  /** One entry for each normalised path. */
  sessions: BySession;
  /** One entry for each message and normalised path. */
  messageArtifacts: BySession;
}

const SOURCE_PRIORITY: Record<ArtifactSource, number> = {
  'present-files': 3,
  'user-created': 2,
  'file-change-fallback': 1,
};

const { getState, getInitialState, setState, subscribe } = createStore<ArtifactState>(() => ({
  sessions: {},
  messageArtifacts: {},
}));

/** The artifacts of the page's sessions, in memory only. Views read it with `useStore(artifactStore, selector)`. */
export const artifactStore = {
  getState,
  getInitialState,
  subscribe,

  upsert(sessionId: string, items: readonly Omit<DerivedArtifact, 'roundNumber'>[], roundNumber: number): void {
    const now = Date.now();
    const { sessions, messageArtifacts } = getState();
    const byPath = new Map(sessions[sessionId]?.map((each) => [each.path, each]));
    const byMessage = new Map(messageArtifacts[sessionId]?.map((each) => [messageKey(each), each]));
    for (const item of items) {
      const path = normalizeArtifactPath(item.path);
      if (path === '') continue;
      const incoming = { ...item, path, roundNumber, createdAt: now, updatedAt: now };
      if (incoming.messageID) {
        const known = byMessage.get(messageKey(incoming));
        byMessage.set(messageKey(incoming), { ...known, ...incoming, createdAt: known?.createdAt ?? now });
      }
      const stored = byPath.get(path);
      byPath.set(path, stored ? mergeArtifacts(stored, incoming) : incoming);
    }
    replaceLists(sessionId, [...byPath.values()], [...byMessage.values()]);
  },

  /** In display order. */
  getBySession(sessionId: string): SessionArtifact[] {
    return getState().sessions[sessionId]?.toSorted(compareStoredArtifacts) ?? [];
  },

  /** In display order. */
  getByMessage(sessionId: string, messageIds: readonly string[], partIds: readonly string[] = []): SessionArtifact[] {
    return (getState().messageArtifacts[sessionId] ?? [])
      .filter(({ messageID = '', partID = '' }) => messageIds.includes(messageID) || partIds.includes(partID))
      .sort(compareStoredArtifacts);
  },

  /** Does not change the lists by message. */
  removeByPath(sessionId: string, path: string): void {
    const { sessions } = getState();
    const list = sessions[sessionId] ?? [];
    const rest = list.filter((each) => each.path !== normalizeArtifactPath(path));
    if (rest.length < list.length) setState({ sessions: withList(sessions, sessionId, rest) });
  },

  /** Lists a renamed file under its new path, also when its messages are read again. */
  rename(sessionId: string, path: string, newPath: string): void {
    const [from, to] = [normalizeArtifactPath(path), normalizeArtifactPath(newPath)];
    const { sessions, messageArtifacts } = getState();
    const renamed = (list: readonly SessionArtifact[] = []) =>
      list.map((each) => (each.path === from ? { ...each, path: to } : each));
    const byMessage = messageArtifacts[sessionId];
    for (const each of byMessage ?? []) {
      if (each.path === from && each.messageID) rememberRename(each.messageID, from, to);
    }
    // An entry of a deleted file may still have the new path.
    replaceLists(sessionId, renamed(sessions[sessionId]?.filter((each) => each.path !== to)), renamed(byMessage));
  },

  /** Drops what can be derived from the messages again. What the user created is in no message, so it stays. */
  clear(sessionId: string): void {
    const { sessions, messageArtifacts } = getState();
    if (!sessions[sessionId] && !messageArtifacts[sessionId]) return;
    replaceLists(sessionId, sessions[sessionId]?.filter(({ source }) => source === 'user-created') ?? [], []);
  },
};

/** The display order: the newest round first, a presentation in its own order, otherwise the newest first. */
export function compareStoredArtifacts(a: SessionArtifact, b: SessionArtifact): number {
  if (a.roundNumber !== b.roundNumber) return b.roundNumber - a.roundNumber;
  if (a.presentationID && a.presentationID === b.presentationID) return comparePresentationIndex(a, b);
  return b.updatedAt - a.updatedAt;
}

/** The origin comes from the stronger of the two, the content from the newer one that has any. */
function mergeArtifacts(stored: SessionArtifact, incoming: SessionArtifact): SessionArtifact {
  const origin = artifactWinsOver(stored, incoming) ? incoming : stored;
  const hasContent = incoming.contentAvailable || incoming.content !== '' || incoming.size !== 0 || incoming.truncated;
  const { content, size, mime } = hasContent ? incoming : stored;
  const { kind, truncated, contentAvailable, additions, deletions, updatedAt } = incoming;
  const latest = { kind, truncated, contentAvailable, additions, deletions, updatedAt };
  return { ...origin, ...latest, content, size, mime, createdAt: stored.createdAt };
}

function artifactWinsOver(stored: SessionArtifact, incoming: SessionArtifact): boolean {
  const lead = SOURCE_PRIORITY[incoming.source] - SOURCE_PRIORITY[stored.source];
  if (lead !== 0) return lead > 0;
  if (Boolean(incoming.messageID) !== Boolean(stored.messageID)) return Boolean(incoming.messageID);
  return incoming.roundNumber >= stored.roundNumber;
}

function messageKey({ messageID, path }: SessionArtifact): string {
  return `${messageID}:${path}`;
}

function replaceLists(sessionId: string, byPath: SessionArtifact[], byMessage: SessionArtifact[]): void {
  setState(({ sessions, messageArtifacts }) => ({
    sessions: withList(sessions, sessionId, byPath),
    messageArtifacts: withList(messageArtifacts, sessionId, byMessage),
  }));
}

/** A session without artifacts has no entry, so that visiting sessions does not grow the store. */
function withList(lists: BySession, sessionId: string, list: SessionArtifact[]): BySession {
  const { [sessionId]: _replaced, ...others } = lists;
  return list.length > 0 ? { ...others, [sessionId]: list } : others;
}
