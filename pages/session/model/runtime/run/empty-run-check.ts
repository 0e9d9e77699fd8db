import { rendererLogger as log } from '../../../../shell/host/page-logger.ts';
import type { CorruptedRecovery } from '../runtime-state.ts';
import type { SessionStore } from '../session-store.ts';

const EMPTY_RUN_MS = 1000;
const EMPTY_RUNS_UNTIL_OFFER = 3;

/** Notices a session whose runs end at once with neither output nor error, and offers to restart the engine. */
export class EmptyRunCheck {
  /** The prompt as its caller gave it, so that sending it again adds nothing twice. */
  lastPromptPayload: CorruptedRecovery['payload'] | null = null;
  /** What the run of the last send has shown so far; null once it has ended. */
  private watched: { runStartedAt: number; sawRunStatus: boolean; sawChunk: boolean; sawError: boolean } | null = null;
  private emptyRunCount = 0;

  constructor(private readonly store: SessionStore) {}

  watch(): void {
    this.watched = { runStartedAt: Date.now(), sawRunStatus: false, sawChunk: false, sawError: false };
  }

  note(sign: 'sawRunStatus' | 'sawChunk' | 'sawError'): void {
    if (this.watched) this.watched[sign] = true;
    if (sign === 'sawError') this.emptyRunCount = 0;
  }

  reset(): void {
    this.watched = null;
    this.emptyRunCount = 0;
  }

  onIdle(): void {
    const { runStartedAt, sawRunStatus = false, sawChunk = false, sawError = false } = this.watched ?? {};
    this.watched = null;
    const startedAt = runStartedAt !== undefined;
    const elapsed = startedAt ? Date.now() - runStartedAt : -1;
    const hitSign = sawRunStatus && !sawChunk && !sawError && elapsed < EMPTY_RUN_MS;
    const fields = { startedAt, elapsed, sawRunStatus, sawChunk, sawError, hitSign };
    log.info('[useSessionRuntime] session.idle sign check', fields);
    this.emptyRunCount = hitSign ? this.emptyRunCount + 1 : 0;
    if (this.emptyRunCount >= EMPTY_RUNS_UNTIL_OFFER && !this.store.state.corruptedRecovery) this.offerRecovery();
  }

  private offerRecovery(): void {
    const { workspaceId, sessionId } = this.store;
    const payload = this.lastPromptPayload;
    const fields = { count: this.emptyRunCount, hasPayload: payload !== null, wsId: workspaceId, sid: sessionId };
    log.warn('[useSessionRuntime] corrupted recovery triggered', fields);
    this.emptyRunCount = 0;
    if (payload) this.store.update({ corruptedRecovery: { payload, workspaceId, sessionId } });
  }
}
