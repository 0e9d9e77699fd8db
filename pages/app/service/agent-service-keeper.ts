import type { ServiceConnectionInfo } from '@velmor/shared/actions/halden';
import { callHost, SILENT } from '../../shell/host/page-bridge.ts';

const RETRY_DELAYS_MS = [0, 1000, 2000, 4000, 8000, 16_000];
/** A server that dies within this time after its start counts as a failed attempt. */
const STEADY_AFTER_MS = 30_000;

interface KeeperListener {
  connected(info: ServiceConnectionInfo): void;
  /** The server has died, and the keeper asks for a new one. */
  reconnecting(): void;
  /** The keeper has given up. The error has no message when the host gave no reason. */
  failed(error: unknown): void;
}

/**
 * Asks the host for the agent server, and again when it dies: the host restarts nothing by itself. The pauses between
 * the attempts grow. A refused first start is not repeated, since the user may have cancelled it.
 */
export class AgentServiceKeeper {
  private phase: 'stopped' | 'asking' | 'running' | 'waiting' = 'stopped';
  private retries = 0;
  private lostWhileAsking = false;
  /** While waiting, the next attempt. While running, the moment at which the server counts as steady. */
  private timer: number | undefined;
  /** Grows with every change of phase, so that the answer to an earlier request is recognised and dropped. */
  private turn = 0;

  constructor(private readonly listener: KeeperListener) {}

  start(): Promise<void> {
    this.retries = 0;
    return this.ask((error) => this.fail(error));
  }

  stop(): void {
    this.enter('stopped');
  }

  /** Makes the running attempt the last one. */
  stopRetrying(): void {
    if (this.phase === 'asking') this.retries = RETRY_DELAYS_MS.length;
  }

  serverLost(): void {
    // A start that fails is reported twice, by this message and by its answer, and counts once.
    if (this.phase === 'asking') this.lostWhileAsking = true;
    else if (this.phase === 'running') this.backOff(new Error());
  }

  /** The host has announced a running server, whoever has requested it. */
  serverAnnounced(): void {
    this.lostWhileAsking = false;
    if (this.phase === 'stopped') this.retries = 0;
    if (this.phase === 'stopped' || this.phase === 'waiting') this.watch();
  }

  private async ask(onRefusal: (error: unknown) => void): Promise<void> {
    const turn = this.enter('asking');
    this.lostWhileAsking = false;
    const { info, error } = await requestServer().then(
      (answer) => ({ info: answer, error: new Error() }),
      (failure: unknown) => ({ info: null, error: failure }),
    );
    if (turn !== this.turn) return;
    if (!info?.baseUrl) return onRefusal(error);
    if (this.lostWhileAsking) return this.backOff(error);
    this.watch();
    this.listener.connected(info);
  }

  private watch(): void {
    this.enter('running');
    this.timer = window.setTimeout(() => (this.retries = 0), STEADY_AFTER_MS);
  }

  private backOff(error: unknown): void {
    const delay = RETRY_DELAYS_MS[this.retries++];
    if (delay === undefined) {
      this.fail(error);
      return;
    }
    this.enter('waiting');
    this.timer = window.setTimeout(() => void this.ask((refusal) => this.backOff(refusal)), delay);
    this.listener.reconnecting();
  }

  private fail(error: unknown): void {
    this.stop();
    this.listener.failed(error);
  }

  private enter(phase: typeof this.phase): number {
    window.clearTimeout(this.timer);
    this.phase = phase;
    return ++this.turn;
  }
}

/** Shows no toast: it would be gone before the user has read why the server does not start. */
async function requestServer(): Promise<ServiceConnectionInfo | null> {
  const { code, data, msg } = await callHost('halden:ensureStarted', {}, SILENT);
  if (code !== 0) throw new Error(msg);
  return data;
}
