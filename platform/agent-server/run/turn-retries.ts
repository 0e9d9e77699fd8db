import type { AgentError } from '@velmor/shared/agent-server/message';
import { isTransientSessionError, transientRetryDelays } from '@velmor/shared/agent-server/passing-failure';

/** What ends a pause: the next attempt, a new prompt in place of this turn, or a stop. */
type PauseEnd = 'attempt' | 'prompt' | 'stop';

/** Counts the attempts at a turn that fails for a passing reason, and keeps the pauses before them. */
export class TurnRetries {
  /** The further attempts since the turn last made progress. */
  private made = 0;
  /** Set during a pause. */
  private endPause: ((end: PauseEnd) => void) | undefined;

  /** The number of the attempt that ends the current pause; undefined when there is no pause. */
  get nextAttempt(): number | undefined {
    return this.endPause && this.made + 1;
  }

  /** The number of the attempt that will follow this failure, from 1 on; null when none will. */
  attemptAfter(error: AgentError): number | null {
    return this.made < transientRetryDelays.length && isTransientSessionError(error) ? this.made + 1 : null;
  }

  /**
   * Call it for every complete step. An answer that began and then broke off is none: if that happened each time, the
   * attempts would never end, and perhaps nobody is there to stop them.
   */
  onProgress(): void {
    this.made = 0;
  }

  pause(signal: AbortSignal): Promise<PauseEnd> {
    return new Promise((resolve) => {
      const end = (reason: PauseEnd) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', stop);
        this.endPause = undefined;
        this.made += 1;
        resolve(reason);
      };
      const stop = () => end('stop');
      const timer = setTimeout(end, transientRetryDelays[this.made], 'attempt');
      signal.addEventListener('abort', stop);
      this.endPause = end;
    });
  }

  /**
   * Makes the next attempt at once. A page that shows the session counts down to it, too, and names it: its request may
   * arrive when that attempt has been made, and must not start a further one.
   */
  attemptNow(attempt = this.nextAttempt): boolean {
    if (!this.endPause || attempt !== this.nextAttempt) return false;
    this.endPause('attempt');
    return true;
  }

  /** Ends the pause and the turn, without any event, because a new prompt goes on in the session. */
  giveWay(): void {
    this.endPause?.('prompt');
  }
}
