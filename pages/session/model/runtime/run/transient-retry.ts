import { transientRetryDelays } from '@velmor/shared/agent-server/passing-failure';
import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import type { SessionStatus } from '../message-model.ts';
import type { SessionStore } from '../session-store.ts';
import { classifySessionError, isSessionBusyError } from './session-errors.ts';

interface TransientRetryState {
  attempt: number;
  timer: ReturnType<typeof setTimeout> | undefined;
  nextAt: number;
  /** The retry request has been sent. */
  awaitingResult: boolean;
  /** The server has shown that a run began after the request. */
  runStarted: boolean;
  error: unknown;
}

/**
 * Asks the agent server to run a failed turn again, after longer and longer pauses. The server also does it unasked, for
 * sessions that no page shows, and makes each attempt only once.
 */
export class TransientRetry {
  private record: TransientRetryState | null = null;

  constructor(
    private readonly store: SessionStore,
    private readonly showErrorCard: (error: unknown) => void,
  ) {}

  /** An attempt is planned and has not been made yet. */
  get isPlanned(): boolean {
    return this.record?.awaitingResult === false;
  }

  /** The attempt whose result is awaited. */
  get runningAttempt(): number | null {
    return this.record?.awaitingResult ? this.record.attempt : null;
  }

  get status(): SessionStatus | null {
    if (!this.record) return null;
    const { attempt, error, nextAt } = this.record;
    return { type: 'retry', attempt, message: classifySessionError(error).friendlyText, next: nextAt };
  }

  /**
   * A further error while an attempt is planned only replaces the kept one.
   * @param nextAttempt The attempt that the server itself has planned.
   */
  onTransientError(error: unknown, nextAttempt = this.isPlanned ? this.record?.attempt : undefined): void {
    if (this.record && this.isPlanned && this.record.attempt === nextAttempt) {
      this.record.error = error;
      const fields = { ...this.store.logFields, attempt: this.record.attempt };
      log.info('[useSessionRuntime] duplicate session error ignored while retry is scheduled', fields);
      this.showStatus();
    } else this.scheduleTransientRetry(error, nextAttempt);
  }

  /** The server has begun a run. If an attempt was planned here, this is it. */
  onServerAttempt(): void {
    if (!this.record || !this.isPlanned) return;
    clearTimeout(this.record.timer);
    this.record.awaitingResult = true;
  }

  onRunStarted(): void {
    if (this.record?.awaitingResult) this.record.runStarted = true;
  }

  cancel(): void {
    clearTimeout(this.record?.timer);
    this.record = null;
  }

  private scheduleTransientRetry(error: unknown, attempt = (this.record?.attempt ?? 0) + 1): void {
    const delay = transientRetryDelays[attempt - 1];
    this.cancel();
    if (delay === undefined) {
      this.showErrorCard(error);
      return;
    }
    const timer = setTimeout(() => void this.request(record), delay);
    const record: TransientRetryState = {
      attempt,
      timer,
      nextAt: Date.now() + delay,
      awaitingResult: false,
      runStarted: false,
      error,
    };
    this.record = record;
    this.showStatus();
  }

  private async request(record: TransientRetryState): Promise<void> {
    const { client, workspaceId, sessionId, logFields } = this.store;
    const fields = { ...logFields, attempt: record.attempt };
    record.nextAt = Date.now();
    record.awaitingResult = true;
    try {
      const answer = await client?.sessionRetry(workspaceId, sessionId, { attempt: record.attempt });
      if (answer?.result === 'nothing_to_retry') throw new Error('The agent server has nothing to retry');
      log.info('[useSessionRuntime] session retry accepted', fields);
    } catch (error) {
      if (this.record !== record) return;
      if (record.runStarted || isSessionBusyError(error)) {
        record.runStarted = true;
        log.info('[useSessionRuntime] session retry already running', { ...fields, reason: String(error) });
      } else {
        log.warn('[useSessionRuntime] session retry request failed', { ...fields, error: String(error) });
        this.scheduleTransientRetry(record.error);
      }
    }
  }

  private showStatus(): void {
    const { status } = this;
    if (status) this.store.setStatus(status);
  }
}
