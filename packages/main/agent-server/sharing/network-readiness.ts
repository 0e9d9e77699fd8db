import { setTimeout as sleep } from 'node:timers/promises';
import { messageOf } from '../../core/base/error-message.ts';

const TRIES = 3;
const PAUSE_MS = 1000;
const PROBE_LIMIT_MS = 2000;
const VALID_MS = 5000;

/** Checks whether a service can be reached before a connection to it is opened. */
export class NetworkReadiness {
  private readonly probes = new Map<string, Promise<void>>();
  private readonly readyUntil = new Map<string, number>();

  /** Rejects when the service has not answered three times. Calls during a check share its result. */
  waitForNetwork(address: string): Promise<void> {
    const { origin, hostname } = new URL(address.replace(/^ws/, 'http'));
    if ((this.readyUntil.get(origin) ?? 0) > Date.now()) return Promise.resolve();
    const probe = this.probes.get(origin) ?? this.probe(origin, hostname).finally(() => this.probes.delete(origin));
    this.probes.set(origin, probe);
    return probe;
  }

  /** Call it when the network has changed. */
  forget(): void {
    this.readyUntil.clear();
  }

  private async probe(origin: string, hostname: string): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await ask(origin);
        this.readyUntil.set(origin, Date.now() + VALID_MS);
        return;
      } catch (error) {
        if (attempt === TRIES) throw new Error(`Network unavailable for ${hostname}: ${reasonOf(error)}`);
        await sleep(PAUSE_MS);
      }
    }
  }
}

/** Any answer counts, whatever its status. */
async function ask(origin: string): Promise<void> {
  await fetch(origin, { method: 'HEAD', redirect: 'manual', signal: AbortSignal.timeout(PROBE_LIMIT_MS) });
}

function reasonOf(error: unknown): string {
  if (error instanceof Error && error.name === 'TimeoutError') return `HTTPS probe timeout after ${PROBE_LIMIT_MS}ms`;
  // The HTTP client gives the system's error only as the cause of a "fetch failed".
  return messageOf(error instanceof Error && error.cause ? error.cause : error);
}
