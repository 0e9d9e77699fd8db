import { setTimeout as sleep } from 'node:timers/promises';
import type { ServiceInfo } from '@velmor/shared/actions/halden';
import { messageOf } from '../../core/base/error-message.ts';
import type { Logger } from '../../core/base/host-logger.ts';
import { hasActiveSessions } from './active-sessions.ts';
import type { HaldenService } from './halden-service.ts';

/** A queued prompt follows the end of a run at once, so the restart must not be quicker. */
const SETTLE_MS = 1000;
/** The event that ends a run may be lost with the event stream. */
const RECHECK_MS = 30_000;
/** A server that leaves so many questions in a row unanswered hangs, and its runs with it. */
const MAX_UNANSWERED = 3;

export interface EnvironmentRefreshNeeds {
  service: Pick<HaldenService, 'waitForReady' | 'getServiceInfo' | 'restartZarnForEnvRefresh'>;
  /** Tells that a session has begun or ended a run. */
  activity: Record<'once' | 'off', (event: 'change', listener: () => void) => unknown>;
  log: Logger;
}

export interface RequestedRefresh {
  /** Some session runs or waits for the user, and the restart follows its end. */
  postponed: boolean;
  /** Whether the server was restarted. Never rejects. */
  restarted: Promise<boolean>;
}

/**
 * Gives the running agent server the current keys and tokens. This takes a restart, which ends every run, so it waits
 * until none is left.
 */
export class EnvironmentRefresh {
  private waiting: { restarted: Promise<boolean>; hurry: AbortController } | null = null;

  constructor(private readonly needs: EnvironmentRefreshNeeds) {}

  /** Resolves when the restart has begun or was put off. Never rejects. */
  async request(): Promise<RequestedRefresh> {
    const { service } = this.needs;
    const server = await service.waitForReady().catch(() => null);
    if (!server) return { postponed: false, restarted: Promise.resolve(false) };
    const isIdle = (await this.hasRuns(server)) === false;
    if (isIdle && !this.waiting) return { postponed: false, restarted: service.restartZarnForEnvRefresh() };
    if (!this.waiting) {
      const hurry = new AbortController();
      this.waiting = { restarted: this.restartWhenIdle(server, hurry.signal), hurry };
    }
    return { postponed: true, restarted: this.waiting.restarted };
  }

  /** Like `request`, but waits for a restart that was not put off. False when it failed or no server runs. */
  async restartOrPutOff(): Promise<boolean> {
    const { postponed, restarted } = await this.request();
    return postponed || restarted;
  }

  isPutOff(): boolean {
    return this.waiting !== null;
  }

  /** Does a restart that was put off at once, which ends every run. */
  async restartNow(): Promise<void> {
    this.waiting?.hurry.abort();
    await this.waiting?.restarted;
  }

  /** Whether a restart now could end a run. */
  async mustWait(): Promise<boolean> {
    const server = this.needs.service.getServiceInfo();
    return server !== null && (await this.hasRuns(server)) !== false;
  }

  private async restartWhenIdle(server: ServiceInfo, hurry: AbortSignal): Promise<boolean> {
    const { service, log } = this.needs;
    log.info('[HaldenService] Restart for new keys put off until no session is active');
    const isCurrent = () => service.getServiceInfo()?.token === server.token;
    let unanswered = 0;
    while (unanswered < MAX_UNANSWERED && !hurry.aborted) {
      const hasRuns = await this.hasRuns(server);
      if (hasRuns === false || !isCurrent() || hurry.aborted) break;
      unanswered = hasRuns ? 0 : unanswered + 1;
      await (hasRuns ? this.nextChange(hurry) : sleep(SETTLE_MS));
    }
    // From here on a request needs a restart of its own: this one may have read the keys already.
    this.waiting = null;
    // A server that was started meanwhile began with the current keys.
    return isCurrent() && service.restartZarnForEnvRefresh();
  }

  /** Null when the server does not answer. */
  private async hasRuns(server: ServiceInfo): Promise<boolean | null> {
    try {
      return await hasActiveSessions(server);
    } catch (error) {
      this.needs.log.warn('[HaldenService] Active sessions could not be read:', messageOf(error));
      return null;
    }
  }

  private async nextChange(hurry: AbortSignal): Promise<void> {
    const { activity } = this.needs;
    await new Promise<void>((resolve) => {
      const done = () => {
        activity.off('change', done);
        hurry.removeEventListener('abort', done);
        clearTimeout(timer);
        resolve();
      };
      const timer = setTimeout(done, RECHECK_MS);
      activity.once('change', done);
      hurry.addEventListener('abort', done);
    });
    await sleep(SETTLE_MS);
  }
}
