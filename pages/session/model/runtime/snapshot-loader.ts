/*
 * Fetches the stored snapshot of a session and puts it into the SessionStore without losing what
 * happens during the request. Each attempt makes the store record changes, and applying the
 * snapshot repeats them on the new content. One abort signal covers a whole refresh, from the
 * request and its retry to the turn results and earlier messages that are loaded afterwards, so a
 * newer refresh ends all of it.
 */
import type { SessionSnapshot } from '@velmor/shared/agent-server/session';
import { fieldsOf } from '@velmor/shared/is-record';
import { messageOf } from '../../../shell/base/error-message.ts';
import { rendererLogger as log } from '../../../shell/host/page-logger.ts';
import { isCut, loadEarlierMessages, PAGE_SIZE } from './earlier-messages.ts';
import { isRunningStatus, type SessionMessage } from './message-model.ts';
import { Conversation } from './messages/conversation.ts';
import { addSnapshotErrorPart, compactionMarker } from './messages/message-cards.ts';
import { isCard } from './messages/part-rules.ts';
import { pause } from './pause.ts';
import type { TurnResults } from './results/turn-results.ts';
import type { RunStatus } from './run/run-status.ts';
import { IDLE } from './runtime-state.ts';
import type { SessionStore } from './session-store.ts';

const RETRY_DELAY_MS = 300;

/** Loads what the server has stored of the session. What is shown stays until the snapshot is there, or if it fails. */
export class SnapshotLoader {
  /** Whether the next snapshot gets the compaction marker. */
  compacted = false;
  /**
   * Kept after the snapshot has been applied, because the follow-up loads still depend on its
   * signal.
   */
  private request: AbortController | null = null;

  constructor(
    private readonly store: SessionStore,
    private readonly status: RunStatus,
    private readonly results: TurnResults,
  ) {}

  /** Replaces a load in progress. Never rejects. */
  async refresh(): Promise<void> {
    const { store } = this;
    this.cancel();
    this.request = new AbortController();
    // Taken once, since the field may belong to a newer refresh by the time this one continues.
    const { signal } = this.request;
    const startedAt = performance.now();
    const logFields = () => ({ ...store.logFields, elapsedMs: Math.round(performance.now() - startedAt) });
    store.update({ loading: true, error: null });
    log.info('[useSessionRuntime] snapshot start', store.logFields);
    try {
      const snapshot = await this.fetchTwice(signal);
      // An answer can still arrive after the abort. Without this check it would replace newer
      // content.
      signal.throwIfAborted();
      this.apply(snapshot);
      const fields = { ...logFields(), messageCount: store.state.messages.length, status: snapshot.status.type };
      log.info('[useSessionRuntime] snapshot applied', fields);
      void this.results.restore(signal);
      if (isCut(snapshot.messages)) void this.loadEarlier(snapshot.messages, signal);
    } catch (error) {
      // The loading flag and the recording may already belong to a newer refresh, so a cancelled
      // one leaves both alone.
      if (signal.aborted) return;
      log.error('[useSessionRuntime] snapshot failed', { ...logFields(), error: messageOf(error) });
      this.fail(error);
    }
  }

  cancel(): void {
    this.request?.abort();
    this.store.stopRecording();
  }

  private async fetchTwice(signal: AbortSignal): Promise<SessionSnapshot> {
    try {
      return await this.fetch(signal);
    } catch (error) {
      if (signal.aborted || isNotFound(error)) throw error;
      const fields = { sessionID: this.store.sessionId, attempt: 1, nextAttempt: 2, error: messageOf(error) };
      log.warn('[useSessionRuntime] snapshot failed, retrying', fields);
      await pause(RETRY_DELAY_MS, signal);
      // Going on after a cancellation would restart the recording and drop the changes that a
      // newer load has collected.
      signal.throwIfAborted();
      return this.fetch(signal);
    }
  }

  private async fetch(signal: AbortSignal): Promise<SessionSnapshot> {
    const { client, workspaceId, sessionId } = this.store;
    // Has to come before the request: a change made while it is under way may be absent from the
    // answer.
    this.store.startRecording();
    this.status.onSnapshotRequested();
    const answer = await client?.getSessionSnapshot(workspaceId, sessionId, { limit: PAGE_SIZE, signal });
    if (!answer) throw new Error('Session snapshot unavailable');
    // The snapshot may come wrapped in "item" or bare. Messages without an id are dropped below,
    // and missing lists become empty.
    const { session, status, messages, todos } = 'item' in answer ? answer.item : answer;
    return {
      session,
      status: status ?? IDLE,
      messages: listOf(messages).flatMap(({ info, parts }) => (info?.id ? { info, parts: listOf(parts) } : [])),
      todos: listOf(todos),
    };
  }

  private apply({ session, status, messages, todos }: SessionSnapshot): void {
    const { store } = this;
    const previous = store.conversation;
    const conversation = new Conversation(messages, previous);
    const { map } = conversation;
    // The page does not reach back to the start, so messages loaded before are kept until the
    // earlier pages are fetched again.
    if (isCut(messages)) conversation.keepEarlier(previous);
    // A prompt that is still on its way to the server.
    for (const message of previous.map.values()) {
      if (message.info._optimistic && !map.get(message.info.id)) map.set(message);
    }
    // Comes after the pending prompts are put back, so that a failure before such a prompt is not
    // taken for one of the last turn.
    if (!isRunningStatus(status)) addSnapshotErrorPart(map, store.sessionId);
    if (this.compacted) map.set(compactionMarker(store.sessionId));
    this.compacted = false;

    store.replaceContent({ conversation, session: session ?? null, todos });
    // Replacing the content publishes nothing by itself. The messages go out before the loading
    // flag falls, so views do not see an empty session as loaded.
    store.flush();
    this.status.onSnapshot(status);
    store.update({ loading: false });
  }

  private async loadEarlier(newest: readonly SessionMessage[], signal: AbortSignal): Promise<void> {
    const { store, results } = this;
    await loadEarlierMessages(store, newest, signal);
    if (signal.aborted) return;
    log.info('[useSessionRuntime] earlier messages loaded', store.logFields);
    // The last turn may have begun before the snapshot's messages. Its card could not be placed then.
    const hasCard = store.conversation.map.values().some(({ parts }) => parts.some(isCard));
    // For example, a turn of 699 answers starts far before the newest 300, so its error finds its
    // place only now.
    if (store.state.status.type === 'idle' && !hasCard) {
      store.change(({ conversation: { map } }) => addSnapshotErrorPart(map, store.sessionId));
    }
    await results.restore(signal);
  }

  private fail(error: unknown): void {
    const { store } = this;
    // No snapshot will take over the recorded changes, and they are already in the content that
    // stays.
    store.stopRecording();
    store.update({ loading: false, error: messageOf(error) });
    if (!isNotFound(error)) return;
    const inputs = store.inputs();
    inputs.setSelectedSessionId(null);
    void inputs.refreshWorkspaceSessions(store.workspaceId);
  }
}

function isNotFound(error: unknown): boolean {
  return fieldsOf(error).status === 404;
}

function listOf<Item>(value: Item[] | undefined): Item[] {
  return Array.isArray(value) ? value : [];
}
