import { eventHub } from '../host/event-hub.ts';
import { callHost, SILENT } from '../host/page-bridge.ts';

const RETRY_DELAYS_MS = [0, 1000, 2000, 4000, 8000, 16_000];
/** A server that dies sooner than this after its start has not really come back. */
const STEADY_AFTER_MS = 30_000;

export interface ServiceFailure {
  /** The host's reason; "" for a server that starts well and then dies. */
  message: string;
}

/**
 * Sees to it that the agent server runs, since the host starts none by itself after a death. It tries again after longer
 * and longer pauses, and tells of a failure only when it has given up.
 */
export class AgentServiceKeeper {
  private phase: 'stopped' | 'asking' | 'running' | 'waiting' | 'failed' = 'stopped';
  private retries = 0;
  private lostWhileAsking = false;
  /** Of the next try while waiting, of the end of the trial while running. */
  private timer: number | undefined;
  /** Grows with every change of phase, so that the answer to an earlier request is known as old. */
  private turn = 0;

  constructor(private readonly showFailure: (failure: ServiceFailure | null) => void) {}

  start(): void {
    eventHub.on('haldenServiceLost', this.onLost);
    eventHub.on('haldenServiceUpdated', this.onUpdated);
    this.retry();
  }

  /** Begins anew, with all of its patience. */
  retry(): void {
    this.retries = 0;
    this.showFailure(null);
    void this.ask();
  }

  stop(): void {
    eventHub.off('haldenServiceLost', this.onLost);
    eventHub.off('haldenServiceUpdated', this.onUpdated);
    this.enter('stopped');
  }

  private readonly onLost = () => {
    // A start that fails is told twice, by this message and by its answer, and counts once.
    if (this.phase === 'asking') this.lostWhileAsking = true;
    else if (this.phase === 'running') this.backOff('');
  };

  private readonly onUpdated = () => {
    this.lostWhileAsking = false;
    if (this.phase === 'failed') {
      this.retries = 0;
      this.showFailure(null);
    }
    if (this.phase === 'failed' || this.phase === 'waiting') this.watch();
  };

  private async ask(): Promise<void> {
    const turn = this.enter('asking');
    this.lostWhileAsking = false;
    const { code, msg } = await callHost('halden:ensureStarted', {}, SILENT).catch((error: Error) => ({
      code: -1,
      msg: error.message,
    }));
    if (turn !== this.turn) return;
    if (code !== 0) this.backOff(msg);
    else if (this.lostWhileAsking) this.backOff('');
    else this.watch();
  }

  private watch(): void {
    this.enter('running');
    this.timer = window.setTimeout(() => (this.retries = 0), STEADY_AFTER_MS);
  }

  private backOff(message: string): void {
    const delay = RETRY_DELAYS_MS[this.retries++];
    this.enter(delay === undefined ? 'failed' : 'waiting');
    if (delay === undefined) this.showFailure({ message });
    else this.timer = window.setTimeout(() => void this.ask(), delay);
  }

  private enter(phase: typeof this.phase): number {
    window.clearTimeout(this.timer);
    this.phase = phase;
    return ++this.turn;
  }
}
