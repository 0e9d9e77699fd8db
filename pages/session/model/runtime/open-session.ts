/*
 * Runs one selected session by joining an event stream, a snapshot loader and a prompt sender
 * around a shared store. Events go to the reducer, and a refresh goes to the loader; both are
 * built with the same status and results, so live events and reloads work on one state. Connecting
 * can be repeated and first ends the connection before it. Closing also stops the hint timer,
 * which could otherwise still write to the store.
 */
import { i18n } from '../../../shell/base/translation.ts';
import { rendererLogger as log } from '../../../shell/host/page-logger.ts';
import { SessionEventReducer } from './events/session-event-reducer.ts';
import { runSessionEventStream } from './events/session-event-stream.ts';
import { isPageMadeMessage } from './messages/message-cards.ts';
import { removeMessage } from './messages/message-operations.ts';
import type { PendingRequestHandler } from './requests/pending-requests.ts';
import { TurnResults } from './results/turn-results.ts';
import { pollWorkItem } from './run/employee-follow-up.ts';
import { PromptSender } from './run/prompt-sender.ts';
import { RunStatus } from './run/run-status.ts';
import type { RunTimingTracker } from './run/run-timing.ts';
import type { SessionStore } from './session-store.ts';
import { SnapshotLoader } from './snapshot-loader.ts';

const COMPACTED_HINT_MS = 8000;

/** What the runtime keeps from one selection to the next. */
export interface RuntimeServices {
  requests: PendingRequestHandler;
  timings: RunTimingTracker;
  /** The sessions whose stop request is in flight. */
  aborting: Set<string>;
  /** The session whose first prompt this page has sent, until it is opened. */
  firstPromptSessionId: string | null;
}

/** Everything that runs for one session while it is selected. */
export class OpenSession {
  readonly sender: PromptSender;
  private readonly startedHere: boolean;
  private readonly status: RunStatus;
  private readonly loader: SnapshotLoader;
  private readonly reducer: SessionEventReducer;
  private connection: AbortController | null = null;
  private hintTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly store: SessionStore,
    services: RuntimeServices,
  ) {
    const { requests, timings, aborting, firstPromptSessionId } = services;
    // The mark is used up by the first session opened after it was set, whichever that is. It was
    // read above, so `startedHere` still sees the old value, while opening the same session again
    // later does not count as started here.
    services.firstPromptSessionId = null;
    this.startedHere = firstPromptSessionId === store.sessionId;
    const results = new TurnResults(store);
    const status = new RunStatus(store, results, timings, this.startedHere);
    this.status = status;
    this.sender = new PromptSender(store, status, aborting);
    this.loader = new SnapshotLoader(store, status, results);
    this.reducer = new SessionEventReducer({ store, status, results, requests, onCompacted: () => this.onCompacted() });
    void pollWorkItem(store);
  }

  /** Subscribes and loads the snapshot; again for every new client, since a new server knows no subscription. */
  connect(): void {
    // Ends the earlier stream and load first, so that two streams never feed the same reducer.
    this.disconnect();
    this.connection = new AbortController();
    // The stream gets the method detached from its object, so it has to be bound to keep its
    // `this`.
    const reader = {
      handleSessionEvent: this.reducer.handleSessionEvent.bind(this.reducer),
      refresh: () => this.refresh(),
    };
    this.store.update({ loading: true, error: null, startedHere: this.startedHere });
    void runSessionEventStream(this.store, reader, this.connection.signal);
  }

  refresh(): Promise<void> {
    return this.loader.refresh();
  }

  async deleteMessage(messageId: string): Promise<void> {
    const { store } = this;
    const message = store.conversation.map.get(messageId);
    if (!message) return;
    // The message goes from the page before the server answers. `message` keeps the record for
    // putting it back.
    store.change(({ conversation }) => removeMessage(conversation.map, messageId));
    if (isPageMadeMessage(messageId)) return;
    try {
      await store.client?.deleteMessage(store.workspaceId, store.sessionId, messageId);
    } catch (error) {
      log.warn('[useSessionRuntime] message could not be deleted', { messageID: messageId, error: String(error) });
      // Looks the map up afresh, since the conversation may have been replaced during the wait. A
      // message that has come back under this id meanwhile is newer than the kept record and
      // stays.
      store.change(({ conversation: { map } }) => map.get(messageId) ?? map.set(message));
    }
  }

  close(): void {
    this.store.close();
    this.disconnect();
    clearTimeout(this.hintTimer);
  }

  private disconnect(): void {
    this.connection?.abort();
    this.loader.cancel();
    this.status.onDisconnected();
  }

  private onCompacted(): void {
    this.store.update({ compactedHint: i18n.t('session.contextLimitHint') });
    // A second compaction restarts the time: with compactions at 0 and 5 seconds, the hint goes at
    // 13 seconds, not at 8.
    clearTimeout(this.hintTimer);
    this.hintTimer = setTimeout(() => this.store.update({ compactedHint: null }), COMPACTED_HINT_MS);
    // Set before the refresh starts, so that the load can already see it.
    this.loader.compacted = true;
    void this.refresh();
  }
}
