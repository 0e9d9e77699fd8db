import type { AgentSession } from '@velmor/shared/agent-server/session';
import { fieldsOf } from '@velmor/shared/is-record';
import { dispatchWindowEvent } from '../../../../shell/base/window-events.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { Conversation } from '../messages/conversation.ts';
import type { PendingRequestHandler } from '../requests/pending-requests.ts';
import type { TurnResults } from '../results/turn-results.ts';
import type { RunStatus } from '../run/run-status.ts';
import type { SessionStore } from '../session-store.ts';
import { MessageEvents } from './message-events.ts';
import { type EventProperties, type SessionEvent, sessionIdOf } from './session-event.ts';
import { handleTodoEvent } from './todo-events.ts';
import { handleFileEvent } from './workspace-file-events.ts';

interface EventTargets {
  store: SessionStore;
  status: RunStatus;
  results: TurnResults;
  requests: PendingRequestHandler;
  onCompacted(): void;
}

/**
 * The whole event is passed as well for handlers that need its type, as handleFileEvent does to
 * tell a deletion from a write.
 */
type Handler = (properties: EventProperties, event: SessionEvent) => void;

/** Hands each event of the open session to the object that it concerns. */
export class SessionEventReducer {
  private readonly store: SessionStore;
  private readonly handlers: Map<string, Handler>;
  /**
   * Numbers the logged events from 1, including those that are then ignored.
   */
  private count = 0;
  private lastEventAt: number | undefined;

  constructor({ store, status, results, requests, onCompacted }: EventTargets) {
    this.store = store;
    const messages = new MessageEvents(store, status);
    // Workspace and root are read from the store at each event, so a value that is set after
    // construction is used.
    const onFile: Handler = (_, event) => handleFileEvent(event, store.workspaceId, store.root);
    const handlers: Record<string, Handler> = {
      'message.updated': (properties) => messages.onMessageUpdated(properties),
      'message.removed': (properties) => messages.onMessageRemoved(properties),
      'message.part.updated': (properties) => messages.onPartUpdated(properties),
      'message.part.delta': (properties) => messages.onPartDelta(properties),
      'message.part.removed': (properties) => messages.onPartRemoved(properties),
      'session.status': (properties) => {
        const { type } = fieldsOf(properties.status);
        if (typeof type === 'string') status.onStatus({ type });
      },
      'session.idle': ({ outcome }) => status.onIdle(outcome),
      'session.error': ({ error, nextAttempt }) => status.onError(error, nextAttempt),
      'session.diff': (properties) => results.onDiffEvent(properties),
      'session.compacted': onCompacted,
      'session.created': ({ info }) => {
        const session = this.updateSession(info);
        if (session) dispatchWindowEvent('session:list-changed', session);
      },
      'session.updated': ({ info }) => this.updateSession(info),
      'session.deleted': (properties) => this.onSessionDeleted(properties),
      'todo.updated': (properties) => handleTodoEvent(store, status, properties),
      'file.edited': onFile,
      'file.watcher.updated': onFile,
      'permission.asked': (properties) => requests.onPermissionAsked(properties),
      'permission.replied': (properties) => requests.onPermissionReplied(properties),
      question: (properties) => requests.onQuestionAsked(properties),
      'question.asked': (properties) => requests.onQuestionAsked(properties),
      'question.replied': (_, event) => requests.onQuestionClosed(event),
      'question.rejected': (_, event) => requests.onQuestionClosed(event),
    };
    // A Map finds only the listed types. In a plain object, a type such as "constructor" would
    // find an inherited member and call it.
    this.handlers = new Map(Object.entries(handlers));
  }

  /** Events of other sessions are ignored, except those about questions. */
  handleSessionEvent(event: SessionEvent): void {
    const { type, properties } = event;
    const sessionId = sessionIdOf(properties);
    this.logEvent(event, sessionId);
    // An event that names no session passes. That includes a session record with only an `id`,
    // which sessionIdOf does not read, so updateSession compares that id itself.
    if (sessionId && sessionId !== this.store.sessionId && !type.startsWith('question')) return;
    this.handlers.get(type)?.(properties, event);
  }

  /**
   * Returns the record even if it is of another session, so that "session.created" can announce
   * it, but changes the store only for the open one. Without a text as `id` the result is null and
   * nothing happens.
   */
  private updateSession(info: unknown): AgentSession | null {
    if (typeof fieldsOf(info).id !== 'string') return null;
    // The agent server's record, taken as it comes.
    const session = info as AgentSession;
    if (session.id === this.store.sessionId) {
      this.store.change((content) => {
        // Merged over the known record because an update may be partial: `{ id, title }` keeps the
        // directory. While the session is still null, the spread adds nothing.
        content.session = { ...content.session, ...session };
      });
    }
    return session;
  }

  /**
   * Only the deletion of the open session empties the store and the selection; the list is told in
   * either case.
   */
  private onSessionDeleted(properties: EventProperties): void {
    if (sessionIdOf(properties) === this.store.sessionId) {
      // Messages and session go in one change, so that no view gets messages whose session is
      // already null.
      this.store.change((content) => {
        content.conversation = new Conversation();
        content.session = null;
      });
      // It may have been deleted from a phone or as part of its parent, so no view here has closed it.
      this.store.inputs().setSelectedSessionId(null);
    }
    dispatchWindowEvent('session:list-changed');
  }

  /**
   * Records ids and lengths but not the text itself. Deltas go to the debug level because a single
   * answer brings a great many of them.
   */
  private logEvent({ type, properties }: SessionEvent, eventSessionID: string | undefined): void {
    const { messageID, partID, field, delta, info } = properties;
    const part = fieldsOf(properties.part);
    // The same reading serves the gap and the next start, so no time is lost between two gaps. The
    // first event has no gap, and undefined is logged.
    const now = Date.now();
    log[type === 'message.part.delta' ? 'debug' : 'info']('[useSessionRuntime] event received', {
      seq: ++this.count,
      eventType: type,
      eventSessionID,
      currentSessionID: this.store.sessionId,
      messageID: messageID ?? fieldsOf(info).id,
      partID: partID ?? part.id,
      field,
      deltaLength: lengthOf(delta),
      partType: part.type,
      partTextLength: lengthOf(part.text),
      gapMs: this.lastEventAt && now - this.lastEventAt,
    });
    this.lastEventAt = now;
  }
}

/**
 * Gives undefined for a missing text, so that the log tells it from an empty one, which has length
 * 0.
 */
function lengthOf(text: unknown): number | undefined {
  return typeof text === 'string' ? text.length : undefined;
}
