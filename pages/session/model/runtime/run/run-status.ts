import { isTransientSessionError, sessionErrorMessage } from '@velmor/shared/agent-server/passing-failure';
import { fieldsOf } from '@velmor/shared/is-record';
import { dispatchWindowEvent } from '../../../../shell/base/window-events.ts';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import { isRunningStatus, type MessagePart, type SessionStatus } from '../message-model.ts';
import { ageOfLastTurn, dropErrorParts, lastTurnError, putErrorCard, putStopCard } from '../messages/message-cards.ts';
import { isCard, isRenderablePart } from '../messages/part-rules.ts';
import type { TurnResults } from '../results/turn-results.ts';
import { BUSY, IDLE } from '../runtime-state.ts';
import type { SessionStore } from '../session-store.ts';
import { ActivityReport } from './activity-report.ts';
import { EmptyRunCheck } from './empty-run-check.ts';
import { RunClock } from './run-clock.ts';
import type { RunTimingTracker } from './run-timing.ts';
import { classifySessionError } from './session-errors.ts';
import { TransientRetry } from './transient-retry.ts';

/** Every change of the session's status: by the user's send and stop, by the server's events, and by a snapshot. */
export class RunStatus {
  readonly emptyRuns: EmptyRunCheck;
  private readonly clock: RunClock;
  private readonly retry: TransientRetry;
  private readonly activity: ActivityReport;

  /** The server's last word. A run is "ending" between its idle status and "session.idle". */
  private server: 'idle' | 'running' | 'ending' = 'idle';
  /** Whether the status has moved since the snapshot in flight was requested. */
  private newerThanSnapshot = false;
  /** From a stop until the stopped run has ended, or until the next send. */
  private abortRequested = false;
  /** A prompt was sent before the last events of the previous run arrived; they must not end the new run. */
  private superseded = false;

  constructor(
    private readonly store: SessionStore,
    private readonly results: TurnResults,
    timings: RunTimingTracker,
    /** This page has just sent the session's first prompt. Its run began, and may have failed, without a subscription. */
    private firstRunUnseen = false,
  ) {
    this.emptyRuns = new EmptyRunCheck(store);
    this.clock = new RunClock(store, timings);
    this.retry = new TransientRetry(store, (error) => this.showErrorCard(error));
    this.activity = new ActivityReport(store);
  }

  /** No event of a run is to be expected. The page is idle earlier than this when it has stopped the run. */
  get isOver(): boolean {
    const { status, loading } = this.store.state;
    // While a snapshot loads, "idle" may only mean that the status is not known yet.
    return status.type === 'idle' && !loading && this.server !== 'running';
  }

  onSendStarted(): void {
    this.retry.cancel();
    this.superseded = this.server !== 'idle';
    this.abortRequested = false;
    this.results.onSend();
    this.emptyRuns.watch();
    this.clock.begin();
    this.store.update({ error: null, streamingMessageId: null });
    this.store.setStatus({ type: 'preparing' });
  }

  onSendFailed(): void {
    this.superseded = false;
    this.emptyRuns.reset();
    if (this.store.state.status.type === 'aborting') return;
    // A run may still have started: the server was busy, or only its answer was lost.
    if (this.server !== 'running') this.clock.finish();
    this.store.setStatus(this.server === 'running' ? BUSY : IDLE);
  }

  onStopStarted(): void {
    this.retry.cancel();
    this.emptyRuns.reset();
    this.abortRequested = true;
    this.clock.finish();
    this.store.setStatus({ type: 'aborting' });
    this.showStopCard();
  }

  onStopEnded(): void {
    this.store.closeOpenTodos('cancelled');
    this.end();
  }

  onStatus({ type }: { type: string }): void {
    const running = isRunningStatus({ type });
    this.newerThanSnapshot = true;
    this.activity.onServerStatus(running);
    if (running) {
      this.emptyRuns.note('sawRunStatus');
      this.retry.onServerAttempt();
      this.onRunning(type, this.retry.runningAttempt !== null);
      return;
    }
    if (this.server === 'running') this.server = 'ending';
    if (this.superseded) return;
    this.store.flush();
    this.store.setStatus((this.retry.isPlanned && this.retry.status) || IDLE);
    // Not only on "session.idle": a queued prompt may begin the next turn before that event arrives.
    if (!this.retry.isPlanned) this.results.onRunEnded();
  }

  onIdle(outcome: unknown): void {
    const { store, retry } = this;
    this.server = 'idle';
    this.newerThanSnapshot = true;
    if (retry.isPlanned) {
      store.update({ streamingMessageId: null });
      store.setStatus(retry.status ?? IDLE);
      return;
    }
    const cutShort = this.abortRequested || outcome === 'failed' || outcome === 'interrupted';
    store.closeOpenTodos(cutShort ? 'cancelled' : 'completed');
    if (this.superseded) this.superseded = false;
    else this.completeRun();
    dispatchWindowEvent('session:idle', { workspaceId: store.workspaceId, sessionId: store.sessionId });
  }

  /** @param nextAttempt From our agent server: the attempt that will follow, or null when none will. */
  onError(error: unknown, nextAttempt?: unknown): void {
    this.emptyRuns.note('sawError');
    log.error(
      '[ZarnEvent session.error]',
      fieldsOf(error).name,
      sessionErrorMessage(error),
      JSON.stringify(error, null, 2),
    );
    const aborted = classifySessionError(error).kind === 'aborted';
    if (aborted && (this.abortRequested || this.superseded)) return;
    this.showErrorCard(error);
    const mayPass = nextAttempt !== null && isTransientSessionError(error);
    if (mayPass && !this.abortRequested) {
      this.retry.onTransientError(error, typeof nextAttempt === 'number' ? nextAttempt : undefined);
    }
    // Otherwise the end of a retried run would count as its success and take the card away.
    else this.retry.cancel();
  }

  onAssistantMessage(messageId: string): void {
    this.retry.onRunStarted();
    if (!this.superseded) this.clock.markMessage(messageId);
  }

  /** Called for every part that an event has changed. */
  onPart(part: MessagePart): void {
    const { store } = this;
    const info = store.conversation.map.get(part.messageID)?.info;
    if (this.superseded || !isRenderablePart(part, store.sessionId, info)) return;
    this.emptyRuns.note('sawChunk');
    this.clock.markMessage(part.messageID);
    if (store.state.status.type !== 'idle') store.update({ streamingMessageId: part.messageID });
    if (part.type !== 'visual_widget') this.markRetryOutput();
  }

  onSnapshotRequested(): void {
    this.newerThanSnapshot = false;
  }

  /** Call when the snapshot's content is in place. Status events that came while it was on its way win over it. */
  onSnapshot({ type, nextAttempt }: { type: string; nextAttempt?: number }): void {
    const running = isRunningStatus({ type });
    if (!this.newerThanSnapshot) {
      if (running) this.onRunning(type === 'retry' ? 'busy' : type, true);
      else this.onFoundIdle();
    }
    // The run that is being stopped has stored no error yet from which its card could be made.
    const hasCard = this.store.conversation.map.values().some(({ parts }) => parts.some(isCard));
    if (running && this.abortRequested && !hasCard) this.showStopCard();
    this.catchUpOnError(this.newerThanSnapshot ? undefined : nextAttempt);
    this.activity.send(this.server === 'running');
  }

  /** The subscription to this server has ended. */
  onDisconnected(): void {
    this.retry.cancel();
  }

  /** @param inLastTurn The run belongs to the last turn that the page knows. The prompt of a new run comes later. */
  private onRunning(type: string, inLastTurn: boolean): void {
    this.server = 'running';
    this.superseded = false;
    this.retry.onRunStarted();
    this.results.onRunStarted();
    if (this.store.state.status.type === 'aborting') return;
    this.clock.beginUnlessActive(inLastTurn ? ageOfLastTurn(this.store.conversation.map) : 0);
    // The server's own retries are never shown.
    const shown: SessionStatus | null = type === 'preparing' ? { type } : type === 'retry' ? this.retry.status : null;
    this.store.setStatus(shown ?? BUSY);
  }

  /** A snapshot shows no run. What this page is about to do, the server cannot know yet. */
  private onFoundIdle(): void {
    const { store, retry } = this;
    const { type } = store.state.status;
    this.server = 'idle';
    this.superseded = false;
    const promptOnItsWay = type === 'preparing' && store.conversation.map.values().some(({ info }) => info._optimistic);
    if (promptOnItsWay || type === 'aborting' || retry.isPlanned) return;
    retry.cancel();
    this.clock.discardOpen();
    store.update({ streamingMessageId: null });
    store.setStatus(IDLE);
  }

  /**
   * Handles an error whose event came before the page subscribed, when another attempt follows: the server has planned
   * one, or this page has sent the session's first prompt and would have.
   */
  private catchUpOnError(nextAttempt: number | undefined): void {
    const mayPlan = this.firstRunUnseen && this.server === 'idle' && !this.retry.isPlanned;
    this.firstRunUnseen = false;
    const error = lastTurnError(this.store.conversation.map);
    if (!error || this.abortRequested || !(mayPlan || nextAttempt)) return;
    if (isTransientSessionError(error)) this.onError(error, nextAttempt);
  }

  private completeRun(): void {
    const completedAttempt = this.retry.runningAttempt;
    if (completedAttempt !== null) {
      const fields = { ...this.store.logFields, completedAttempt, nextTimeoutAttempt: 1, reason: 'session.idle' };
      log.info('[useSessionRuntime] retry completed, reset timeout retry count', fields);
      this.endRetry();
    }
    this.emptyRuns.onIdle();
    this.abortRequested = false;
    this.end();
    this.results.onRunEnded();
  }

  private markRetryOutput(): void {
    const attempt = this.retry.runningAttempt;
    if (attempt === null) return;
    log.info('[useSessionRuntime] retry produced output, reset retry progress', { ...this.store.logFields, attempt });
    this.endRetry();
    this.store.setStatus(BUSY);
  }

  private endRetry(): void {
    this.retry.cancel();
    this.store.change(({ conversation }) => dropErrorParts(conversation.map));
  }

  private showErrorCard(error: unknown): void {
    const { store } = this;
    const { streamingMessageId } = store.state;
    store.change(({ conversation }) => putErrorCard(conversation.map, store.sessionId, error, streamingMessageId));
    store.closeOpenTodos('cancelled');
    this.end();
  }

  private showStopCard(): void {
    const { store } = this;
    const targetMessageID = store.state.streamingMessageId;
    const errorMessageID = putStopCard(store.conversation.map, store.sessionId, targetMessageID);
    const fields = { hasStreaming: targetMessageID !== null, targetMessageID, errorMessageID };
    log.info('[useSessionRuntime] abort() append cancel card', fields);
    store.flush();
  }

  /** The last text is published first, so that no view sees an ended run with an unfinished answer. */
  private end(): void {
    this.store.flush();
    this.clock.finish();
    this.store.update({ streamingMessageId: null });
    this.store.setStatus(IDLE);
  }
}
