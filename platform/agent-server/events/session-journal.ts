import type { GlobalEventEnvelope, SessionEventProperties } from '@velmor/shared/agent-server/event';
import type { AgentError } from '@velmor/shared/agent-server/message';
import type { PermissionRule } from '@velmor/shared/agent-server/permission';
import type { AgentSession, ModelChoice, RunOutcome } from '@velmor/shared/agent-server/session';
import { isDatabaseDamaged } from '@velmor/shared/database-faults';
import type { ServerLog } from '../log/server-log.ts';
import { forkSession } from '../store/fork-session.ts';
import type { SessionAddress, SessionStore } from '../store/session-store.ts';
import type { EventHub, SentEvent } from './event-hub.ts';

/** Deltas of one part go out at most this often: more would only cost the pages time. */
const TEXT_INTERVAL_MS = 30;
/** The pause after text could not be stored, as on a full disk. */
const TEXT_RETRY_MS = 1000;

/** How long a reader that connects late is still told that a run has ended. */
const RECENTLY_IDLE_MS = 3000;

export interface SessionDraft {
  workspace: { id: string; directory: string };
  /** The folder that the agent works in. */
  directory: string;
  title?: string;
  source?: string;
  model?: ModelChoice;
  permission?: PermissionRule[];
  /** The session whose run starts this one as a sub-agent. */
  parentID?: string;
}

/** The events that a run publishes itself. The others follow from the journal's own operations. */
export type PublishedEventType = Exclude<
  keyof SessionEventProperties,
  'session.created' | 'session.updated' | 'session.deleted' | 'session.status' | 'session.idle'
>;

type Published = {
  [Type in PublishedEventType]: { type: Type; properties: SessionEventProperties[Type] };
}[PublishedEventType];

interface WaitingText {
  sessionID: string;
  messageID: string;
  partID: string;
  delta: string;
}

/**
 * The only way to change a session. Each change is first written to the store and then sent to the listeners, so the
 * store always contains what a listener has received, even if the process is killed. Calls are synchronous, and events
 * are sent in the order of the calls.
 */
export class SessionJournal {
  private readonly outbox: SentEvent[] = [];
  private depth = 0;
  private sending = false;

  /** Text that waits for its turn, by part. */
  private waitingTexts = new Map<string, WaitingText>();
  private textTimer: NodeJS.Timeout | undefined;

  /** The last "session.idle" of sessions that went idle within `RECENTLY_IDLE_MS`, oldest first. */
  private readonly recentlyIdle = new Map<string, { event: SentEvent; at: number }>();

  private readonly store: SessionStore;
  private readonly hub: EventHub;
  private readonly log: ServerLog;

  constructor(store: SessionStore, hub: EventHub, log: ServerLog) {
    this.store = store;
    this.hub = hub;
    this.log = log;
  }

  /**
   * Stores the event and sends it, `sessionID` and `directory` added. "message.updated" and "message.part.updated"
   * write the whole record, whether new or known.
   *
   * "message.part.delta" adds to the text of a part that was published before. Deltas are joined to at most one per
   * part in 30 ms; whatever else happens in the session sends the waiting ones first. Put the first text of a part
   * into its "message.part.updated", which goes out at once.
   */
  publish<Type extends PublishedEventType>(
    sessionID: string,
    type: Type,
    properties: SessionEventProperties[Type],
  ): void {
    const event = { type, properties } as Published;
    if (event.type === 'message.part.delta') {
      this.addText({ sessionID, ...event.properties });
      return;
    }
    this.together(() => {
      this.sendWaitingTexts(sessionID);
      this.write(sessionID, event);
      this.post(sessionID, type, properties);
    });
  }

  /**
   * Everything published inside is stored together or not at all, and sent when it is stored. An error inside must be
   * let through to the outermost call.
   */
  together<Result>(work: () => Result): Result {
    const posted = this.outbox.length;
    this.depth += 1;
    let result: Result;
    try {
      result = this.store.transaction(work);
    } catch (error) {
      this.outbox.length = posted;
      throw error;
    } finally {
      this.depth -= 1;
    }
    if (this.depth === 0) this.send();
    return result;
  }

  createSession(draft: SessionDraft): AgentSession {
    return this.together(() => {
      const session = this.store.create({ ...draft, title: draft.title ?? '', permission: draft.permission ?? [] });
      this.post(session.id, 'session.created', { info: session });
      return session;
    });
  }

  /** Copies a session with the messages before the given one, or with all of them. */
  forkSession(original: AgentSession, beforeMessageID?: string): AgentSession {
    return this.together(() => {
      const fork = forkSession(this.store, original, beforeMessageID);
      this.post(fork.id, 'session.created', { info: this.infoOf(fork) });
      return fork;
    });
  }

  changeSession(session: AgentSession, change: { title?: string; permission?: PermissionRule[] }): AgentSession {
    return this.together(() => {
      if (change.title !== undefined) this.store.rename(session.id, change.title);
      if (change.permission) this.store.setPermission(session.id, change.permission);
      this.postSession(session.id);
      return this.store.session(session.id) ?? session;
    });
  }

  /** Deletes a session with the sub-agent sessions below it. None of them may be busy. */
  deleteSession(sessionID: string): void {
    try {
      this.announceDeletion(sessionID, () => this.store.delete(sessionID));
    } catch (error) {
      if (!isDatabaseDamaged(error)) throw error;
      this.announceDeletion(sessionID, () => this.store.deleteWithoutContent(sessionID));
    }
  }

  /** Starts a run and marks the session as busy. Must be called before the run publishes anything else. */
  beginRun(sessionID: string, choice: { agent: string; model?: ModelChoice }): void {
    this.together(() => {
      this.store.openRun(sessionID, choice);
      this.recentlyIdle.delete(sessionID);
      this.post(sessionID, 'session.status', { status: { type: 'busy' } });
      this.postSession(sessionID);
    });
  }

  /**
   * Closes a run: "session.updated", "session.status", "session.idle". Nothing of the run may come after it. Answer the
   * open requests, settle the open tool parts and publish "session.error" before.
   */
  endRun(sessionID: string, end: { outcome: RunOutcome; error?: AgentError }): void {
    const { outcome, error } = end;
    try {
      this.together(() => {
        this.sendWaitingTexts(sessionID);
        this.store.closeRun(sessionID, outcome, error?.data.message);
        this.postIdle(sessionID, outcome);
      });
    } catch (failure) {
      // The run is over even when the disk is full; without these events it would look busy until the next restart.
      this.store.closeRunInMemory(sessionID, outcome, error?.data.message);
      this.postIdle(sessionID, outcome);
      this.send();
      throw failure;
    }
  }

  /** A time for a new message of this session: now, but always later than that of its last message. */
  nextMessageTime(sessionID: string): number {
    return this.store.nextMessageTime(sessionID);
  }

  /** The "session.idle" events of sessions of a workspace whose run has just ended. */
  recentlyEnded(workspaceID: string): GlobalEventEnvelope[] {
    this.forgetOldIdle();
    return [...this.recentlyIdle.values()]
      .filter(({ event }) => event.workspaceID === workspaceID)
      .map(({ event }) => event.envelope);
  }

  /** Writes and sends what waits, and leaves no timer behind. */
  close(): void {
    clearTimeout(this.textTimer);
    this.together(() => this.sendWaitingTexts());
  }

  private write(sessionID: string, event: Published): void {
    const { type, properties } = event;
    if (type === 'message.updated') this.store.putMessage(sessionID, properties.info);
    else if (type === 'message.removed') this.store.removeMessage(sessionID, properties.messageID);
    else if (type === 'message.part.updated') this.store.putPart(sessionID, properties.part);
    else if (type === 'message.part.removed') this.store.removePart(sessionID, properties.partID);
    else if (type === 'todo.updated') this.store.setTodos(sessionID, properties.todos);
  }

  private postIdle(sessionID: string, outcome: RunOutcome): void {
    this.postSession(sessionID);
    this.post(sessionID, 'session.status', { status: { type: 'idle' }, outcome });
    const idle = this.post(sessionID, 'session.idle', { outcome });
    this.forgetOldIdle();
    this.recentlyIdle.set(sessionID, { event: idle, at: Date.now() });
  }

  private postSession(sessionID: string): void {
    const session = this.store.session(sessionID);
    if (session) this.post(sessionID, 'session.updated', { info: this.infoOf(session) });
  }

  /** A fork's events hide its parent: the host would show the fork's requests in the original conversation. */
  private infoOf(session: AgentSession): AgentSession {
    if (session.parentID === undefined || !session.isFork) return session;
    const { parentID: _, ...info } = session;
    return info;
  }

  /** Queues an event. It is sent when the surrounding transaction has committed. */
  private post<Type extends keyof SessionEventProperties>(
    sessionID: string,
    type: Type,
    properties: SessionEventProperties[Type],
  ): SentEvent {
    const address = this.store.addressOf(sessionID);
    if (!address) throw new Error(`Event for the unknown session ${sessionID}`);
    const event = sentEvent(address, sessionID, type, properties);
    this.outbox.push(event);
    return event;
  }

  private send(): void {
    // A listener may publish events itself. They are sent after the current ones.
    if (this.sending) return;
    this.sending = true;
    try {
      for (let event = this.outbox.shift(); event; event = this.outbox.shift()) this.hub.send(event);
    } finally {
      this.sending = false;
    }
  }

  private addText(text: WaitingText): void {
    const waiting = this.waitingTexts.get(text.partID);
    if (waiting) waiting.delta += text.delta;
    else this.waitingTexts.set(text.partID, { ...text });
    if (!this.textTimer) this.sendTextsInTurn();
  }

  /** One timer and one commit serve all sessions, however many stream at once. */
  private sendTextsInTurn(): void {
    this.textTimer = undefined;
    if (this.waitingTexts.size === 0) return;
    this.textTimer = setTimeout(() => this.sendTextsInTurn(), TEXT_INTERVAL_MS);
    const waitingTexts = new Map(this.waitingTexts);
    try {
      this.together(() => this.sendWaitingTexts());
    } catch (error) {
      // No caller waits for this write. The run notices a full disk when it writes the whole part, and then ends. Until
      // then the text stays for the next attempt: later text that can be stored would leave a gap before it.
      this.waitingTexts = waitingTexts;
      clearTimeout(this.textTimer);
      this.textTimer = setTimeout(() => this.sendTextsInTurn(), TEXT_RETRY_MS);
      this.log.error('store', `Text could not be stored: ${error instanceof Error ? error.message : error}`);
    }
  }

  private announceDeletion(sessionID: string, deleteIt: () => void): void {
    this.together(() => {
      this.sendWaitingTexts(sessionID);
      // The address is gone with the session, so the events are made before they are true. They leave after.
      for (const session of this.store.withSubAgents(sessionID)) {
        this.post(session.id, 'session.deleted', { info: this.infoOf(session) });
        this.recentlyIdle.delete(session.id);
      }
      deleteIt();
    });
  }

  private sendWaitingTexts(sessionID?: string): void {
    for (const [partID, text] of this.waitingTexts) {
      if (sessionID !== undefined && text.sessionID !== sessionID) continue;
      this.waitingTexts.delete(partID);
      const { messageID, delta } = text;
      // The part may have been removed before the rest of its text arrived.
      if (!this.store.addText(text.sessionID, partID, delta)) continue;
      this.post(text.sessionID, 'message.part.delta', { messageID, partID, field: 'text', delta });
    }
  }

  private forgetOldIdle(): void {
    const limit = Date.now() - RECENTLY_IDLE_MS;
    for (const [sessionID, { at }] of this.recentlyIdle) {
      if (at >= limit) return;
      this.recentlyIdle.delete(sessionID);
    }
  }
}

function sentEvent(address: SessionAddress, sessionID: string, type: string, properties: object): SentEvent {
  // Two folders on purpose: the envelope names the session's own one, the event the workspace folder as registered.
  const payload = { type, properties: { ...properties, sessionID, directory: address.workspaceFolder } };
  return {
    workspaceID: address.workspaceID,
    envelope: { directory: address.folder, payload: payload as GlobalEventEnvelope['payload'] },
  };
}
